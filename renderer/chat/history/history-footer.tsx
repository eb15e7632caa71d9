/*
 * Takes the composer's place under a read-only volume and offers to carry on in a new chat. On a
 * press, goOn picks a row, wordsOf extracts what was said in it, and the store's
 * continueFromHistory receives those words with a date.
 */
import { messageWords } from '../../../bridge/chat/message-markup.ts'
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import { wordsOfCall } from '../../../ground/marks/sent-words.ts'
import type { ShownRow } from '../../store/rows/rows.ts'
import { useStoreApi } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { focusedRow, openRows } from '../open-chat.ts'
import { historyChatTitle } from './history-title.ts'

/** What the companion sent or spoke stands in its calls. What the application wrote by itself nobody said. */
function wordsOf(row: ShownRow): string | null {
  // Null means that nobody's words are in the row; an empty text is possible too, and callers
  // treat both alike.
  if (row.kind === 'tool_call') return wordsOfCall(row.toolName, row.toolInput)
  if (row.kind === 'compaction') return null
  if (row.kind !== 'user') return row.text
  return row.source === 'controller' ? null : messageWords(row.text)
}

/** Stands in the composer's place under a read-only volume of older messages. */
export function HistoryFooter({ volume }: { volume: ConversationSummary }) {
  const store = useStoreApi()
  function goOn() {
    const state = store.getState()
    // A focused row wins, whatever its kind. Otherwise the search runs from the end and skips
    // reasoning and rows without words.
    const row = focusedRow(state) ?? openRows(state).findLast(row => row.kind !== 'reasoning' && wordsOf(row))
    // Empty words become null. The date is the row's, even if it had no words, and else the
    // volume's last one.
    state.continueFromHistory((row && wordsOf(row)) || null, row?.date ?? volume.history?.lastAt ?? null)
  }
  return (
    <div className="flex items-center gap-3 rounded-sheet border border-line bg-panel px-4 py-3 leading-normal">
      <p role="status" className="min-w-0 flex-1 text-quiet">
        Older messages from {historyChatTitle(volume)}, kept as they were. Nothing can be sent here.
      </p>
      <Button look="first" onClick={goOn}>
        Continue from here
      </Button>
    </div>
  )
}
