/*
 * Passes the typed words up through `onQuery` and, on Enter, has the bridge search the messages
 * for them. The parent owns the query, while the hits, the error and the number of the latest
 * search live here. Hits reach the list shortened by `fromFound`, and a click on one opens its
 * chat at that message. If the store's focus then marks the message as summarised, its whole text
 * is taken from the same hits and shown in a dialog. Each change of the words drops the hits and
 * outdates a search still under way.
 */
import { type KeyboardEvent, useMemo, useRef, useState } from 'react'
import type { MessageSearchResult } from '../../../bridge/requests/chat.ts'
import { cutText } from '../../../ground/cut-text.ts'
import { messageOf } from '../../../ground/message-of.ts'
import { matchFor } from '../../../ground/search-words.ts'
import { useAppStore, useBridge, useStoreApi } from '../../store/use-app-store.tsx'
import { announce } from '../../ui/keyboard/announce.ts'
import { arrowList } from '../../ui/keyboard/arrow-list.ts'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { dateAndTime } from '../../ui/relative-time.ts'
import { Failure } from '../../ui/states/failure.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'

/** Two lines of it are shown, and what was searched for may stand far down. */
const BEFORE_FOUND = 40

/**
 * A match at place 40 or before leaves the text whole, as does a negative place. Otherwise the
 * text begins after the first space in the stretch before the match: with a start of 60, a match
 * at 100 and a space 4 characters on, it begins at 65. Without a space there, `search` gives -1
 * and the sum is `start` itself. Spaces are sought only before the match, so this step cannot cut
 * into it.
 */
function fromFound(text: string, placeIn: (text: string) => number): string {
  const place = placeIn(text)
  if (place <= BEFORE_FOUND) return text
  const start = cutText(text, place - BEFORE_FOUND).length
  const space = text.slice(start, place).search(/\s/)
  return `…${text.slice(start + space + 1)}`
}

interface ChatSearchProps {
  query: string
  onQuery: (query: string) => void
  agentId: string
}

/** Typing filters the chats by title; Enter looks for messages in all of them. */
export function ChatSearch({ query, onQuery, agentId }: ChatSearchProps) {
  const bridge = useBridge()
  const store = useStoreApi()
  const openChat = useAppStore(state => state.openChat)
  const [hits, setHits] = useState<MessageSearchResult[] | null>(null)
  const focus = useAppStore(state => state.focus)
  // Begins with the focus found on mounting, so a message opened earlier brings up no dialog.
  // Closing the dialog stores the present focus here; the comparison is by identity, so a new
  // focus object can open it again.
  const [read, setRead] = useState(focus)
  // Looks in `hits` and not in `shown`, whose texts may have lost their beginnings.
  const summarised = focus?.summarised && focus !== read && hits?.find(({ messageId }) => messageId === focus.messageId)
  const shown = useMemo(() => {
    const { placeIn } = matchFor(query)
    // All chats may have been asked for instead.
    return query && hits?.map(hit => ({ ...hit, text: fromFound(hit.text, placeIn) }))
  }, [hits, query])
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  /** Rises with every word and search: what was asked before it no longer counts. */
  const latest = useRef(0)

  function change(words: string) {
    latest.current++
    // The outdated search will not clear this any more, as its number no longer matches.
    setBusy(false)
    setHits(null)
    onQuery(words)
  }

  async function search() {
    const search = ++latest.current
    const { backendEpoch } = store.getState()
    // An answer counts only if no word or search came after it and the backend epoch is still the
    // one it was asked in.
    const current = () => search === latest.current && store.getState().backendEpoch === backendEpoch
    setError(null)
    setBusy(true)
    try {
      const found = await bridge.searchMessages(agentId, query.trim())
      if (!current()) return
      setHits(found)
      // An empty result is left to the status paragraph in the list.
      if (found.length > 0) announce(`Messages found: ${found.length}`)
    } catch (failure) {
      if (current()) setError(messageOf(failure))
    } finally {
      // Checks the number alone: after a change of epoch the answer is dropped, but the spinner
      // must still stop. A newer search keeps its own.
      if (search === latest.current) setBusy(false)
    }
  }

  function onKeyDown(event: KeyboardEvent) {
    // While an input method composes, Enter and Escape belong to it; without this, confirming a
    // word would start a search.
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter' && query.trim()) void search()
    if (event.key === 'Escape') change('')
  }

  return (
    <div className="flex flex-col gap-1.5">
      <div className="relative">
        <input
          aria-label="Search chats"
          placeholder="Search chats (Enter searches messages)"
          value={query}
          onChange={event => change(event.target.value)}
          onKeyDown={onKeyDown}
          className="h-8 w-full text-ellipsis rounded-control border border-line-strong bg-card px-2 text-sm placeholder:text-hint placeholder:text-xs focus:border-accent focus:outline-none"
        />
        {busy && <Spinner size={14} className="absolute top-[9px] right-2 text-quiet" />}
      </div>
      <Failure className="px-2 text-sm">{error}</Failure>
      {shown && (
        <section
          ref={arrowList}
          aria-label="Message search results"
          className="max-h-64 overflow-y-auto rounded-box border border-line bg-card p-1 text-sm"
        >
          {shown.length === 0 && (
            <p role="status" className="px-2 py-1.5 text-quiet">
              No messages found.
            </p>
          )}
          {shown.map(({ messageId, conversationId, role, text, date }) => (
            <button
              key={`${conversationId} ${messageId} ${role}`}
              type="button"
              onClick={() => openChat(conversationId, messageId, { words: query, kind: role })}
              className="flex w-full flex-col gap-0.5 rounded-control -outline-offset-2 px-2 py-1.5 text-left transition-colors hover:bg-hover"
            >
              <span className="line-clamp-2 break-words">{text}</span>
              {date && <span className="text-hint text-xs">{dateAndTime(date)}</span>}
            </button>
          ))}
        </section>
      )}
      {summarised && (
        <Dialog
          open
          onClose={() => setRead(focus)}
          title="Summarised message"
          description="The chat has been summarised since, and no longer shows this message. Here it is whole."
        >
          {summarised.date && <p className="mb-2 text-hint text-sm">{dateAndTime(summarised.date)}</p>}
          <p dir="auto" className="whitespace-pre-wrap break-words">
            {summarised.text}
          </p>
        </Dialog>
      )}
    </div>
  )
}
