/*
 * Draws the fold of lesser-used entries and the two dialogs that open from it. The fold is open if
 * the person wants it so or if the window shows one of its screens, and only the person's wish is
 * remembered. The dialogs stand outside the folded part, so closing the fold does not hide them.
 */
import { useId, useState } from 'react'
import type { View } from '../../store/state.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { ArchiveIcon, ChevronRightIcon, HistoryIcon } from '../../ui/icons.tsx'
import { remember, remembered } from '../../ui/remembered.ts'
import { HistoryDialog } from '../screens.ts'
import { ArchivedChatsDialog } from './archived-chats.tsx'
import { ScreenEntry } from './screen-entry.tsx'
import { SidebarEntry } from './sidebar-entry.tsx'

const REMEMBERED = 'tallowmere.sidebarMore'
/**
 * Must name the screens whose entries stand in the fold below; one left out could be shown while
 * its entry is hidden.
 */
const SCREENS: View[] = ['channels', 'connectors', 'files']

/** What is needed less often, behind a fold that stays as the person left it. */
export function MoreEntries() {
  const agentId = useAppStore(state => state.agentId)
  const showsOne = useAppStore(({ view }) => SCREENS.includes(view))
  // Read once, on mounting; a value other than '1', or none, means closed.
  const [wanted, setWanted] = useState(() => remembered(REMEMBERED) === '1')
  // An error counts as well, so the entry can be reached when the volumes could not be listed.
  const hasHistory = useAppStore(state => state.historyVolumes.length > 0 || state.historyVolumesError !== null)
  const [dialog, setDialog] = useState<'archived' | 'history' | null>(null)
  const closeDialog = () => setDialog(null)
  const id = useId()
  const open = wanted || showsOne

  return (
    <>
      <SidebarEntry
        icon={<ChevronRightIcon className={`transition-transform ${open ? 'rotate-90' : ''}`} />}
        data-tour="more"
        aria-expanded={open}
        aria-controls={id}
        onClick={() => {
          // Turns round what is seen, not what was wanted. While one of the fold's screens is
          // shown, a click stores '0' but the fold stays open until another view comes.
          setWanted(!open)
          remember(REMEMBERED, open ? '0' : '1')
        }}
      >
        More
      </SidebarEntry>
      <div id={id} hidden={!open} className="pl-3">
        <ScreenEntry view="channels" />
        <ScreenEntry view="connectors" />
        <ScreenEntry view="files" />
        <SidebarEntry icon={<ArchiveIcon />} disabled={!agentId} onClick={() => setDialog('archived')}>
          Archived chats
        </SidebarEntry>
        {hasHistory && (
          <SidebarEntry icon={<HistoryIcon />} onClick={() => setDialog('history')}>
            History
          </SidebarEntry>
        )}
      </div>
      {dialog === 'archived' && agentId && <ArchivedChatsDialog agentId={agentId} onClose={closeDialog} />}
      {dialog === 'history' && <HistoryDialog onClose={closeDialog} />}
    </>
  )
}
