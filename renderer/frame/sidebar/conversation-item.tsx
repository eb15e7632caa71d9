/*
 * Draws one row of the chat list: its title and marks, a status or age at the end, and either a
 * checkbox or a menu. The parent passes the chat, the clock and the callbacks, while each row
 * picks its own open, unread and preference state out of the store by the chat's id. Whether
 * `selected` is given switches the whole row between opening chats and choosing them. The status
 * is read in a component of its own, so a change of it need not redraw the row around it.
 */
import { memo } from 'react'
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import { channelName } from '../../chat/tool-calls/channel-wording.ts'
import { DEFAULT_CHAT_PREFERENCE } from '../../store/chat-list/organisation-actions.ts'
import { waitsForPerson } from '../../store/sending/queue-holds.ts'
import type { AppState } from '../../store/state.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Checkbox } from '../../ui/forms/checkbox.tsx'
import { SendIcon } from '../../ui/icons.tsx'
import { relativeTime } from '../../ui/relative-time.ts'
import { Spinner } from '../../ui/states/spinner.tsx'
import { ConversationMenu } from './conversation-menu.tsx'
import { displayTitle } from './organise-chats.ts'

interface ConversationItemProps {
  conversation: ConversationSummary
  now: number
  onRename: (chat: ConversationSummary) => void
  onResume: (chat: ConversationSummary) => void
  /** Given only while chats are being chosen. */
  selected?: boolean
  onToggle: (id: string) => void
  /** Of everything in the row. */
  tabIndex: number
  onFocus: (id: string) => void
}

/**
 * Gives a plain boolean, so that when another chat is opened the result changes only for the row
 * left and the row entered. In other views no row counts as open, even if its chat is still the
 * active one.
 */
const isOpen = ({ view, activeId }: AppState, id: string) => view === 'chat' && activeId === id

/** One chat of the list. It is drawn again only for news of its own. */
export const ConversationItem = memo((props: ConversationItemProps) => {
  // `memo` compares the props one by one, so the callbacks must keep their identity between draws
  // of the list for it to spare any row. A new `now` redraws the rows, which brings their ages up
  // to date.
  const { conversation, now, onRename, onResume, selected, onToggle, tabIndex, onFocus } = props
  const { id, main, channel, updatedAt } = conversation
  const title = displayTitle(conversation)
  const open = useAppStore(state => isOpen(state, id))
  // The fallback is one shared object; a fresh one made here would differ on every read of the
  // store.
  const { icon, starred } = useAppStore(({ chatPreferences }) => chatPreferences[id] ?? DEFAULT_CHAT_PREFERENCE)
  const unread = useAppStore(state => id in state.unread)
  const openChat = useAppStore(state => state.openChat)
  // False also means that chats are being chosen, just not this one, so the test is for undefined.
  // The main chat cannot be chosen: it gets a dash for a checkbox, and a click still opens it.
  const selecting = selected !== undefined

  return (
    <li
      className={`group relative flex items-center rounded-control transition-colors [contain-intrinsic-height:34px] [content-visibility:auto] ${open ? 'bg-chosen' : 'hover:bg-hover'}`}
    >
      {selecting && (
        <span className="grid w-7 shrink-0 place-items-center">
          {main ? (
            <span title="The companion's original conversation is always kept" className="text-hint">
              —
            </span>
          ) : (
            <Checkbox
              label={`Select ${title}`}
              quietLabel
              checked={selected}
              onChange={() => onToggle(id)}
              tabIndex={tabIndex}
            />
          )}
        </span>
      )}
      <button
        type="button"
        data-row
        tabIndex={tabIndex}
        onFocus={() => onFocus(id)}
        aria-current={open ? 'page' : undefined}
        onClick={() => (selecting && !main ? onToggle(id) : openChat(id))}
        className={`flex min-h-[34px] min-w-0 flex-1 items-center gap-2 rounded-control -outline-offset-2 px-2 text-left ${selecting ? '' : 'group-has-focus-visible:pr-9 group-hover:pr-9 group-has-data-[popup-open]:pr-9'}`}
      >
        {icon && <span>{icon}</span>}
        {starred && (
          <span role="img" aria-label="Starred" className="text-warn">
            ★
          </span>
        )}
        <span
          title={main ? "The agent's original conversation" : undefined}
          className={`min-w-0 flex-1 truncate ${main || unread ? 'font-medium' : ''}`}
        >
          {title}
        </span>
        {channel && (
          <span role="img" aria-label={`Also on ${channelName(channel)}`} title={`Also on ${channelName(channel)}`}>
            <SendIcon size={13} className="text-accent" />
          </span>
        )}
        <ChatStatus id={id} age={relativeTime(updatedAt, now)} />
      </button>
      {!selecting && (
        <ConversationMenu conversation={conversation} onRename={onRename} onResume={onResume} tabIndex={tabIndex} />
      )}
    </li>
  )
})

/**
 * The order decides when several things hold. Waiting for the person comes first, then a run of
 * the chat itself, then the unread mark, and helpers at work come last: a chat with an unread
 * reply whose helpers still work shows the reply, not the spinner. A chat without an entry in
 * `chats` can still show its unread mark.
 */
function statusOf({ chats, unread }: AppState, id: string): 'waiting' | 'running' | 'replied' | undefined {
  const chat = chats[id]
  if (waitsForPerson(chat)) return 'waiting'
  if (chat?.running) return 'running'
  return unread[id] ?? (chat?.helpersAtWork ? 'running' : undefined)
}

/** What goes on in a chat; else how long it has been quiet. */
function ChatStatus({ id, age }: { id: string; age: string }) {
  // The selector gives a string or undefined, so store changes that leave the status alone do not
  // count as news. Without a status the age is shown, and it gives way on hover to the menu
  // button.
  const status = useAppStore(state => statusOf(state, id))
  if (!status) return <span className="shrink-0 text-hint text-xs group-hover:hidden">{age}</span>
  if (status === 'running') return <Spinner size={13} className="text-quiet" />
  const label = status === 'waiting' ? 'Waiting for you' : 'New reply'
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className={`size-[7px] shrink-0 rounded-full ${status === 'waiting' ? 'bg-warn' : 'bg-accent'}`}
    />
  )
}
