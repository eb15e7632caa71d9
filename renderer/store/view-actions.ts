import type { ViewActions } from './actions.ts'
import type { View } from './state.ts'
import type { StoreTools } from './store-tools.ts'
import { readChat } from './unread.ts'

export function viewActions({ set }: StoreTools): ViewActions {
  const show = (view: View) => () => set({ view })
  return {
    openPresence: show('presence'),
    openMemory: show('memory'),
    openSkills: show('skills'),
    openSchedules: show('schedules'),
    openChannels: show('channels'),
    openConnectors: show('connectors'),
    openCalendar: show('calendar'),
    openFiles: show('files'),
    openSettings: tab => set({ settingsOpen: true, settingsTab: tab }),
    setSettingsOpen: settingsOpen => set({ settingsOpen }),
    setAgentSettingsOpen: agentSettingsOpen => set({ agentSettingsOpen }),
    setNewAgentOpen: (newAgentOpen, newAgentStart = 'choose') => set({ newAgentOpen, newAgentStart }),
    setNotice: notice => set({ notice }),
    markChatRead: conversationId => set(state => readChat(state, conversationId)),
    dismissFinished: () => set({ finished: null }),
  }
}
