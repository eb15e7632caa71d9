// A companion's memory: as a globe of linked notes, and as files to read and edit.

import { Tabs } from '@base-ui/react/tabs'
import { useEffect, useState } from 'react'
import { ownerOf } from '../store/connection/backend-identity.ts'
import { isReady } from '../store/sending/queue-holds.ts'
import { useAppStore, useBridge, useStoreApi } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { SEGMENTS } from '../ui/forms/choice.tsx'
import { BackToChat } from '../ui/layout/back-to-chat.tsx'
import { ScreenHeader } from '../ui/layout/screen-header.tsx'
import { Dialog } from '../ui/overlays/dialog.tsx'
import { inOwnDirection } from '../ui/own-direction.ts'
import { ReadingState } from '../ui/states/reading-state.tsx'
import { useReading } from '../ui/use-reading.ts'
import { isWriting } from './files/file-mode.ts'
import { FilePane } from './files/file-pane.tsx'
import { ListColumn } from './files/list-column.tsx'
import { useFileSession } from './files/use-file-session.ts'
import { HistoryImportDialog } from './history-import/history-import-dialog.tsx'
import { MemoryReviewPanel } from './sync/memory-review-panel.tsx'
import { MemorySyncStatus, useRecheckOnReturn } from './sync/memory-sync-status.tsx'
import { MemoryWeb } from './web/memory-web.tsx'

/**
 * The keys are the tabs' values and the type `Tab`, and their order is the order on screen.
 */
const TABS = { web: 'Web', files: 'Files' }
type Tab = keyof typeof TABS

/**
 * Holds what must outlast a memory session: the chosen tab and whether the import dialog is open.
 * `key={owner}` throws the session away and builds a new one when the owner changes, so no file
 * state crosses over. The import dialog stands beside the session and isn't rebuilt with it.
 */
export function MemoryView() {
  const agentId = useAppStore(state => state.agentId)
  const owner = useAppStore(ownerOf)
  const name = useAppStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name)
  // The store may still hold another agent's memory, whose pause must not count for this one.
  const paused = useAppStore(({ memory }) => memory?.agentId === agentId && memory?.syncPaused === true)
  const [tab, setTab] = useState<Tab | null>(null)
  const [importOpen, setImportOpen] = useState(false)
  // Set during rendering, which React answers by rendering again at once; the check of
  // `importOpen` keeps that from looping. The pause already takes the dialog off the page, but
  // without this line `importOpen` would stay true and the dialog would return when the pause
  // ends.
  if (paused && importOpen) setImportOpen(false)
  return (
    <>
      <MemorySession key={owner} agentId={agentId} tab={tab} onTab={setTab} onImport={() => setImportOpen(true)} />
      {agentId && !paused && (
        <HistoryImportDialog
          agentId={agentId}
          agentName={name ?? 'Your agent'}
          open={importOpen}
          onOpenChange={setImportOpen}
        />
      )}
    </>
  )
}

interface MemorySessionProps {
  agentId: string | null
  /** Null until the person chooses one. */
  tab: Tab | null
  onTab: (tab: Tab) => void
  onImport: () => void
}

/**
 * Loads the agent's memory, keeps it fresh and spreads it over the two tabs. The store holds the
 * memory, and `session` holds what is open or being edited. Both tabs work on that one session, so
 * a file opened from the web is the one the file pane shows.
 */
function MemorySession({ agentId, tab, onTab, onImport }: MemorySessionProps) {
  const bridge = useBridge()
  const store = useStoreApi()
  const name = useAppStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name)
  // Another agent's memory is treated as none, and the web then shows as loading instead of
  // showing the wrong notes.
  const memory = useAppStore(({ memory }) => (memory?.agentId === agentId ? memory : null))
  const session = useFileSession(agentId, memory)
  // Decided once, when the session is mounted: if a file is being written at that moment, the
  // files come first so that the text is in sight. As state it stays fixed, so finishing the edit
  // doesn't flip the view to the web.
  const [firstTab] = useState<Tab>(isWriting(session.mode) ? 'files' : 'web')
  // State and not a ref, because the review panel needs a new rendering once the element exists.
  // It is null on the first one.
  const [headerPlace, setHeaderPlace] = useState<HTMLElement | null>(null)
  const { paused } = session

  useRecheckOnReturn(paused)
  // The effect returns what `onEvent` gives back, which ends the listening. The store is asked at
  // the time of the event, so the handler holds no old state.
  useEffect(
    () => bridge.onEvent(({ type }) => type === 'memory.updated' && store.getState().reloadMemory()),
    [bridge, store],
  )
  // The store keeps what is read, since others have it read again too.
  const reading = useReading(agentId, async () => {
    await store.getState().loadMemory()
    // Read again after the wait, since the state from before it wouldn't have the outcome.
    const { memory } = store.getState()
    // The store records a failed load as a field. Throwing it makes the reading fail too, so that
    // the failure can be shown.
    if (memory?.error) throw new Error(memory.error)
  })
  const ready = useAppStore(isReady)

  // A change of tab is handed to `session.leave` and not made directly, so the view stays put
  // while the person is asked about unsaved text. In the strip under the header, a pause outranks
  // the other notes on the sync, and a held sync outranks a pending one. The strip hides itself
  // when nothing in it renders.
  return (
    <Tabs.Root
      value={tab ?? firstTab}
      onValueChange={next => session.leave(() => onTab(next))}
      className="flex h-full min-h-0 min-w-0 flex-1 flex-col"
    >
      <ScreenHeader
        back={<BackToChat onNavigate={session.leave} />}
        title={name ? `${inOwnDirection(name)}'s memory` : 'Memory'}
      >
        <div ref={setHeaderPlace} />
        <Tabs.List aria-label="Memory view" className={SEGMENTS.row}>
          {Object.entries(TABS).map(([id, label]) => (
            <Tabs.Tab key={id} value={id} className={SEGMENTS.segment}>
              {label}
            </Tabs.Tab>
          ))}
        </Tabs.List>
      </ScreenHeader>

      {/* An open review needs the room; the notice alone leaves most of it to the memory. */}
      <div className="flex max-h-[40%] has-[[data-reviewing]]:max-h-[80%] shrink-0 flex-col gap-3 overflow-y-auto border-line border-b bg-panel px-5 py-3 empty:hidden">
        {!ready && <ReadingState reading={{ ...reading, value: memory }} />}
        {memory?.syncPaused ? (
          <MemorySyncStatus
            checking={memory.checking === true}
            loading={memory.loading}
            detail={memory.localStatus}
            check={() => void store.getState().recheckMemory()}
          />
        ) : (
          memory?.localSnapshot && (
            <p role="status" className="text-quiet text-sm">
              Showing verified local memory. Remote synchronization has not been verified by this view.
            </p>
          )
        )}
        {(memory?.syncHeld || memory?.syncPending) && !memory.syncPaused && (
          <p role="status" className="text-quiet text-sm">
            {memory.syncHeld
              ? 'A note was changed on this computer without being saved to the memory, and on another computer too. Until you save it with “Review and save changes”, nothing is exchanged with Ruror Oviva.'
              : 'Some changes are saved on this computer only. They are sent as soon as Ruror Oviva is reached again.'}
          </p>
        )}
        {agentId && <MemoryReviewPanel agentId={agentId} restsIn={paused ? null : headerPlace} />}
      </div>

      <Tabs.Panel value="web" tabIndex={-1} className="flex min-h-0 flex-1 outline-none">
        <MemoryWeb
          agentId={agentId ?? ''}
          files={session.files}
          loading={memory?.loading ?? true}
          error={memory?.error ?? null}
          syncPaused={paused}
          onOpenFile={path => {
            session.open(path)
            // The file is shown only on the other tab, so opening it from the web has to switch
            // there too.
            onTab('files')
          }}
        />
      </Tabs.Panel>
      <Tabs.Panel value="files" tabIndex={-1} className="flex min-h-0 flex-1 overflow-clip outline-none">
        <ListColumn session={session} onImport={onImport} />
        <FilePane session={session} />
      </Tabs.Panel>

      <Dialog
        open={session.asksToDiscard}
        onClose={session.keepEditing}
        title="Discard your changes?"
        width="small"
        actions={
          <>
            <Button look="plain" data-autofocus onClick={session.keepEditing}>
              Keep editing
            </Button>
            <Button look="danger" onClick={session.discard}>
              Discard
            </Button>
          </>
        }
      >
        <p className="text-quiet">What you typed has not been saved.</p>
      </Dialog>
    </Tabs.Root>
  )
}
