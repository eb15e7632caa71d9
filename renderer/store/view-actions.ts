/*
 * Builds the store actions that switch the main view and that open, close or lay aside the
 * dialogs. They work on one shared state through `set`. The aside fields link them: `giveWay`
 * closes the open dialogs and notes there which ones were open, and a later call of a dialog's own
 * action clears its note.
 */
import type { ViewActions } from './actions.ts'
import type { AppState, View } from './state.ts'
import type { StoreTools } from './store-tools.ts'
import { readChat } from './unread.ts'

export function viewActions({ set }: StoreTools): ViewActions {
  // The view is fixed when the actions are built; the action itself takes no argument.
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
    openSettings: tab =>
      set(state => ({
        // What lay aside would come up behind the others.
        ...(state.settingsAside && withDialogsAside(state)),
        settingsOpen: true,
        settingsAside: false,
        // Asked for as a whole, they are where the person left them.
        settingsTab: state.settingsAside && tab === 'general' ? state.settingsTab : tab,
      })),
    // `chatCalls` goes up each time, so a second call still changes the state when no dialog is
    // open.
    giveWay() {
      leaveSearch()
      set(state => ({ ...withDialogsAside(state), chatCalls: state.chatCalls + 1 }))
    },
    setSettingsOpen: settingsOpen => set({ settingsOpen, settingsAside: false }),
    // Only the current agent's note goes. With agent `a` and `['a', 'b']` aside, `['b']` stays.
    setAgentSettingsOpen: agentSettingsOpen =>
      set(({ agentId, agentSettingsAside }) => ({
        agentSettingsOpen,
        agentSettingsAside: agentSettingsAside.filter(id => id !== agentId),
      })),
    setNewAgentOpen: (newAgentOpen, newAgentStart = 'choose') =>
      set({ newAgentOpen, newAgentStart, newAgentAside: false }),
    setNotice: notice => set({ notice }),
    markChatRead: conversationId => set(state => readChat(state, conversationId)),
    dismissFinished: () => set({ finished: null }),
  }
}

/** Whoever calls for a chat writes there next. A dialog gives the keyboard back when it closes. */
function leaveSearch(): void {
  // A textarea keeps the focus, as does an input inside a dialog.
  const field = document.activeElement
  if (field instanceof HTMLInputElement && !field.closest('[role=dialog]')) field.blur()
}

/**
 * The old flags are kept with `||`, so a second call, which finds the dialogs closed, doesn't
 * forget what the first one laid aside.
 */
const withDialogsAside = (state: AppState): Partial<AppState> => ({
  settingsOpen: false,
  settingsAside: state.settingsAside || state.settingsOpen,
  newAgentOpen: false,
  newAgentAside: state.newAgentAside || state.newAgentOpen,
  agentSettingsOpen: false,
  ...(state.agentSettingsOpen && state.agentId && { agentSettingsAside: [...state.agentSettingsAside, state.agentId] }),
})
