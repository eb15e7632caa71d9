// What the window can show. A line here is all that a new screen or dialog needs: the sidebar's way to it appears
// with it.
import type { ComponentType } from 'react'
import { NewAgentDialog } from '../companions/new-agent-dialog.tsx'
import { AgentSettingsDialog } from '../companions/settings/agent-settings-dialog.tsx'
import { FilesView } from '../files/files-view.tsx'
import { SettingsDialog } from '../settings/settings-dialog.tsx'
import type { View } from '../store/state.ts'

/** The main screens beside the chat. */
export const screens: Partial<Record<Exclude<View, 'chat'>, ComponentType>> = {
  files: FilesView,
}

type DialogName = 'settings' | 'newAgent' | 'welcome' | 'tour' | 'agentSettings'

/** Each decides by itself whether it shows. */
export const dialogs: Partial<Record<DialogName, ComponentType>> = {
  settings: SettingsDialog,
  newAgent: NewAgentDialog,
  agentSettings: AgentSettingsDialog,
}

/** Lists a companion's read-only history, for those that have some. */
export const HistoryDialog: ComponentType<{ onClose: () => void }> | undefined = undefined
