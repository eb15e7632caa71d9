/*
 * Lists the volumes of older messages in a dialog, grouped by the chat they came from, and opens
 * the one that is picked. The volumes and a possible listing error come from the app store.
 * chatsOf groups, titles and sorts them at each render, and HistoryDialog draws a foldable section
 * for each chat with a button for each volume.
 */
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { counted } from '../../ui/counted.ts'
import { ChevronRightIcon } from '../../ui/icons.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { EmptyList } from '../../ui/states/empty-state.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { historySpan } from '../transcript/transcript-dates.ts'
import { historyChatTitle } from './history-title.ts'

/** The read-only volumes of older messages, by the chat that they came from: the main chat first. */
function chatsOf(volumes: ConversationSummary[]) {
  // Volumes without a history share one group, under the key undefined. Within a group the order
  // of the store is kept.
  const groups = Map.groupBy(volumes, ({ history }) => history?.of)
  // A group exists only once it has a member, so there is a first volume to take the title from.
  const chats = [...groups.values()].map(volumes => ({ volumes, title: historyChatTitle(volumes[0]!) }))
  const isMain = ({ volumes }: (typeof chats)[number]) => volumes[0]!.history?.of === 'main'
  // When only b is the main chat the first difference is 1 - 0 = 1, which puts b ahead. Where it
  // is 0, the titles decide.
  return chats.sort((a, b) => Number(isMain(b)) - Number(isMain(a)) || a.title.localeCompare(b.title))
}

/**
 * An error replaces the note that there is no history, but volumes already in the store are still
 * listed below it.
 */
export function HistoryDialog({ onClose }: { onClose: () => void }) {
  const volumes = useAppStore(state => state.historyVolumes)
  const error = useAppStore(state => state.historyVolumesError)
  const openChat = useAppStore(state => state.openChat)
  // A single chat starts unfolded, as there is nothing to choose between; with two or more all
  // start folded.
  const chats = chatsOf(volumes)
  return (
    <Dialog
      open
      onClose={onClose}
      title="History"
      description="Older messages brought back from a backup, kept as they were. They're read-only; open one and use “Continue from here” to carry on in a new chat. Search in the sidebar looks through them too."
    >
      {error && <Failure className="pb-3">{`History couldn't be listed just now: ${error}`}</Failure>}
      {!error && volumes.length === 0 && <EmptyList>No history yet.</EmptyList>}
      {chats.map(({ title, volumes }) => (
        <details key={volumes[0]!.id} open={chats.length === 1} className="group border-line border-t py-1">
          <summary className="flex min-h-9 list-none items-center gap-2 rounded-control px-1.5 transition-colors hover:bg-hover">
            <ChevronRightIcon size={14} className="shrink-0 text-quiet transition-transform group-open:rotate-90" />
            <span className="min-w-0 truncate">{title}</span>
            <span className="shrink-0 text-quiet">· {counted(volumes.length, 'part')}</span>
          </summary>
          <div className="flex flex-col pb-1 pl-5">
            {volumes.map(volume => (
              <button
                key={volume.id}
                type="button"
                onClick={() => {
                  // The dialog lies over the chat, so it closes once the volume is asked for.
                  openChat(volume.id)
                  onClose()
                }}
                className="min-h-8 rounded-control px-2 text-left transition-colors hover:bg-hover"
              >
                {historySpan(volume)}
              </button>
            ))}
          </div>
        </details>
      ))}
    </Dialog>
  )
}
