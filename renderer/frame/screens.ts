// What the window can show: its main screens, and the dialogs that may lie over them.
import type { ComponentType } from 'react'
import { PresenceView } from '../presence/home/presence-view.tsx'
import type { View } from '../store/state.ts'
import { later, laterScreen } from './later.tsx'

/** Shown in the home's place until the companions are listed, and so loaded before anybody opens a chat. */
export const ChatView = laterScreen(async () => (await import('../chat/chat-view.tsx')).ChatView)

/** The main screens beside the chat. */
export const screens: Record<Exclude<View, 'chat'>, ComponentType> = {
  // The window opens on it.
  presence: PresenceView,
  schedules: laterScreen(async () => (await import('../presence/schedules/schedules-view.tsx')).SchedulesView),
  calendar: laterScreen(async () => (await import('../presence/calendar/calendar-view.tsx')).CalendarView),
  memory: laterScreen(async () => (await import('../memory/memory-view.tsx')).MemoryView),
  skills: laterScreen(async () => (await import('../skills/skills-view.tsx')).SkillsView),
  connectors: laterScreen(async () => (await import('../connectors/connectors-view.tsx')).ConnectorsView),
  channels: laterScreen(async () => (await import('../channels/channels-view.tsx')).ChannelsView),
  files: laterScreen(async () => (await import('../files/files-view.tsx')).FilesView),
}

/** Each decides by itself whether it shows. */
export const dialogs: Record<string, ComponentType> = {
  settings: later(async () => (await import('../settings/settings-dialog.tsx')).SettingsDialog),
  newAgent: later(async () => (await import('../companions/new-agent-dialog.tsx')).NewAgentDialog),
  welcome: later(async () => (await import('../welcome/welcome-guide.tsx')).WelcomeGuide),
  tour: later(async () => (await import('../welcome/guided-tour.tsx')).GuidedTour),
  agentSettings: later(
    async () => (await import('../companions/settings/agent-settings-dialog.tsx')).AgentSettingsDialog,
  ),
}

/** Lists a companion's read-only history, for those that have some. */
export const HistoryDialog = later<{ onClose: () => void }>(
  async () => (await import('../chat/history/history-dialog.tsx')).HistoryDialog,
)
