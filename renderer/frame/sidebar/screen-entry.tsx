/*
 * Draws the sidebar entry of one screen from a table that holds its label, its icon and the store
 * action that opens it. The entry marks itself as current when the store shows its view, and is
 * disabled while no agent is selected.
 */
import type { ReactNode } from 'react'
import type { ViewActions } from '../../store/actions.ts'
import type { View } from '../../store/state.ts'
import { useAppStore, useStoreApi } from '../../store/use-app-store.tsx'
import {
  CalendarIcon,
  ClockIcon,
  FolderIcon,
  MemoryIcon,
  PlugIcon,
  PresenceIcon,
  SendIcon,
  SkillsIcon,
} from '../../ui/icons.tsx'
import { SidebarEntry } from './sidebar-entry.tsx'

type ScreenView = Exclude<View, 'chat'>

/**
 * The `Record` type demands a line for each view but 'chat', so a new view does not compile until
 * its way is added here. Each `open` calls its action on the store object it is given.
 */
const WAYS: Record<ScreenView, { label: string; icon: ReactNode; open: (store: ViewActions) => void }> = {
  presence: { label: 'Presence', icon: <PresenceIcon />, open: store => store.openPresence() },
  memory: { label: 'Memory', icon: <MemoryIcon />, open: store => store.openMemory() },
  skills: { label: 'Skills', icon: <SkillsIcon />, open: store => store.openSkills() },
  schedules: { label: 'Schedules', icon: <ClockIcon />, open: store => store.openSchedules() },
  calendar: { label: 'Calendar', icon: <CalendarIcon />, open: store => store.openCalendar() },
  channels: { label: 'Channels', icon: <SendIcon />, open: store => store.openChannels() },
  connectors: { label: 'Connectors', icon: <PlugIcon />, open: store => store.openConnectors() },
  files: { label: 'Files', icon: <FolderIcon />, open: store => store.openFiles() },
}

/** The way to one of the selected companion's screens. */
export function ScreenEntry({ view }: { view: ScreenView }) {
  const store = useStoreApi()
  // Compared inside the selector, so a change of view alters the result only for the entry left
  // and the one entered.
  const current = useAppStore(state => state.view === view)
  const disabled = useAppStore(({ agentId }) => agentId === null)
  const { label, icon, open } = WAYS[view]
  return (
    <SidebarEntry
      icon={icon}
      current={current}
      disabled={disabled}
      data-tour={view}
      onClick={() => open(store.getState())}
    >
      {label}
    </SidebarEntry>
  )
}
