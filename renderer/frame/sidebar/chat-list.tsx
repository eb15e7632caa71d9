/*
 * Draws one companion's chat list: search, filters, the pinned chats and the rest, and the bar for
 * archiving several. Chats and preferences come from the store, `organiseChats` turns them with
 * the query and the star filter into two lists, and of the second only a part is drawn at first.
 * The drawn rows are what the keyboard moves through and what "Select all" picks from. Query,
 * filter, selection and open dialogs are the list's own state.
 */
import { type ComponentProps, type ReactNode, useCallback, useDeferredValue, useId, useState } from 'react'
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import { isReady } from '../../store/sending/queue-holds.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { useOpener } from '../../ui/keyboard/use-opener.ts'
import { useMinutes } from '../../ui/use-minutes.ts'
import { ArchiveSelection } from './archive-selection.tsx'
import { ChatSearch } from './chat-search.tsx'
import { ConversationItem } from './conversation-item.tsx'
import { organiseChats } from './organise-chats.ts'
import { RenameDialog } from './rename-dialog.tsx'
import { ResumeDialog } from './resume-dialog.tsx'
import { moveByArrows, useRowKeys } from './row-keys.ts'
import { useFreshList } from './use-fresh-list.ts'

/** The page would stand still while it draws thousands. The search finds those that aren't drawn. */
const AT_ONCE = 300

/** The chats of one companion: found, filtered, and archived several at a time. */
export function ChatList({ agentId }: { agentId: string }) {
  const chats = useAppStore(state => state.conversations)
  const loaded = useAppStore(state => state.conversationsLoaded)
  const preferences = useAppStore(state => state.chatPreferences)
  // Also a single chat holds more than the page shows: earlier pages, and what was summarised.
  const hasWords = chats.length > 1 || chats.some(({ updatedAt }) => updatedAt > 0)
  // The search is there for more than one chat, for a chat with an `updatedAt` above 0, or for a
  // companion with history volumes. A single chat at 0 without volumes has nothing to search.
  const searchable = useAppStore(({ historyVolumes }) => hasWords || historyVolumes.length > 0)
  const [query, setQuery] = useState('')
  const [starredOnly, setStarredOnly] = useState(false)
  /** Null but while chats are being chosen. */
  const [selected, setSelected] = useState<ReadonlySet<string> | null>(null)
  const [renaming, setRenaming] = useState<ConversationSummary | null>(null)
  const [resuming, setResuming] = useState<ConversationSummary | null>(null)
  const ready = useAppStore(isReady)
  const activeId = useAppStore(state => state.activeId)
  const now = useMinutes()
  useFreshList()

  // Typing doesn't wait for a long list.
  const listed = useDeferredValue(query)
  // Filters by the deferred query, so the rows may lag behind the field for a moment. The star
  // filter isn't deferred.
  const { pinned, rest: found } = organiseChats(chats, preferences, listed, starredOnly)
  // Grows by 300 with each "Show more chats", and isn't set back when the query changes.
  const [room, setRoom] = useState(AT_ONCE)
  // The open chat is drawn even when it lies past the limit: with room for 300 and the open chat
  // at index 450, 301 rows appear. Pinned chats are neither counted nor cut.
  const rest = found.filter(({ id }, index) => index < room || id === activeId)
  const shown = [...pinned, ...rest]
  const ids = shown.map(({ id }) => id)
  // Only one row, `tabRow`, can be reached with Tab; the others get a tabIndex of -1 and are left
  // to the arrow keys.
  const { list, tabRow, onFocus } = useRowKeys(ids, activeId)
  const opener = useOpener(selected !== null)
  const filtered = starredOnly || query !== ''
  // Builds a new set, since React would take a changed old one for no change: from a and b, a
  // click on b leaves a. Outside the selection `before` is null and stays so. Working from
  // `before` lets the callback keep its identity with no dependencies.
  const toggle = useCallback(
    (id: string) =>
      setSelected(
        before =>
          before && (before.has(id) ? new Set([...before].filter(one => one !== id)) : new Set([...before, id])),
      ),
    [],
  )
  // `selected` is undefined outside the selection and true or false within it, so a row can tell
  // "not choosing" from "not chosen".
  const row = (chat: ConversationSummary) => (
    <ConversationItem
      key={chat.id}
      conversation={chat}
      now={now}
      onRename={setRenaming}
      onResume={setResuming}
      selected={selected?.has(chat.id)}
      onToggle={toggle}
      tabIndex={chat.id === tabRow ? 0 : -1}
      onFocus={onFocus}
    />
  )

  return (
    // The scroll bar has its place at the right. What there is to show turns out with the chats, so all of it comes at once.
    <div className={`flex flex-col gap-2 pt-3 pb-2 pl-2.5 ${loaded ? '' : 'invisible'}`}>
      <OrganisationProblem />
      {searchable && <ChatSearch query={query} onQuery={setQuery} agentId={agentId} />}
      <div className="flex flex-wrap items-center justify-between text-sm">
        <fieldset aria-label="Chat filters" className="flex gap-0.5">
          <Filter on={!starredOnly} onClick={() => setStarredOnly(false)}>
            All chats
          </Filter>
          <Filter on={starredOnly} onClick={() => setStarredOnly(true)}>
            Starred
          </Filter>
        </fieldset>
        {!selected && chats.filter(({ main }) => !main).length > 1 && (
          <TextButton ref={opener} onClick={() => setSelected(new Set())}>
            Archive several…
          </TextButton>
        )}
      </div>
      {/* Without a connection nobody knows whether there are none. */}
      {shown.length === 0 && (chats.length > 0 || ready) && (
        <div className="flex flex-col items-start gap-1 py-1 text-quiet text-sm">
          <p role="status" className="px-2">
            {starredOnly ? 'No starred chats match.' : listed.trim() ? 'No chats match.' : 'No chats yet.'}
          </p>
          {filtered && (
            <TextButton
              onClick={() => {
                // Both are cleared, since either alone could still leave the list empty.
                setStarredOnly(false)
                setQuery('')
              }}
            >
              Show all chats
            </TextButton>
          )}
        </div>
      )}
      {selected && (
        <ArchiveSelection chats={shown} selected={selected} onSelect={setSelected} onDone={() => setSelected(null)} />
      )}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the rows inside have the keyboard */}
      <div ref={list} data-arrow-keys onKeyDown={moveByArrows} className="flex flex-col gap-2">
        <Section title="Pinned">{pinned.map(row)}</Section>
        <Section title={starredOnly ? 'Starred chats' : 'Chats'}>{rest.map(row)}</Section>
      </div>
      {rest.length < found.length && <TextButton onClick={() => setRoom(room + AT_ONCE)}>Show more chats</TextButton>}
      {renaming && <RenameDialog conversation={renaming} onClose={() => setRenaming(null)} />}
      {resuming && <ResumeDialog conversation={resuming} onClose={() => setResuming(null)} />}
    </div>
  )
}

function OrganisationProblem() {
  // Takes only whether there is an error, so the notice goes as soon as the store clears it,
  // whether by the retry or otherwise.
  const failed = useAppStore(({ chatPreferencesError }) => chatPreferencesError !== null)
  const retry = useAppStore(state => state.refreshChatPreferences)
  if (!failed) return null
  return (
    <div className="flex flex-col items-start gap-1 text-quiet text-sm">
      <p role="status" className="px-2">
        Pins, stars and icons are unavailable. Your chats still work.
      </p>
      <TextButton onClick={() => void retry()}>Retry organisation</TextButton>
    </div>
  )
}

/**
 * Passes on all that a button takes, the `ref` included, but its own `className` comes last and
 * wins over a caller's.
 */
const TextButton = ({ children, ...props }: ComponentProps<'button'>) => (
  <button type="button" {...props} className="px-2 text-quiet underline-offset-2 hover:text-ink hover:underline">
    {children}
  </button>
)

const Filter = ({ on, onClick, children }: { on: boolean; onClick: () => void; children: ReactNode }) => (
  <button
    type="button"
    aria-pressed={on}
    onClick={onClick}
    className={`h-7 rounded-control px-2 transition-colors ${on ? 'font-medium text-ink' : 'text-quiet hover:text-ink'}`}
  >
    {children}
  </button>
)

/**
 * A section without rows is left out together with its heading. `useId` stands before that return
 * because hooks must run at each render.
 */
function Section({ title, children }: { title: string; children: ReactNode[] }) {
  const id = useId()
  if (children.length === 0) return null
  return (
    <section aria-labelledby={id}>
      <h2 id={id} className="px-2 pb-1 font-medium text-hint text-xs">
        {title}
      </h2>
      <ul>{children}</ul>
    </section>
  )
}
