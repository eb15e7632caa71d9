/*
 * Lists a companion's conversations as buttons that open them. The list component asks for message
 * previews for the ids it is given and derives each row's second line and age from them; the row
 * component reads the live activity of its own chat from the store. So a change in one chat's
 * activity reaches its row without passing through the list. The order of the rows is that of
 * `chats`, which is not sorted here.
 */
import { useShallow } from 'zustand/react/shallow'
import type { AgentSummary } from '../../../bridge/records/agents.ts'
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Eyebrow } from '../../ui/layout/prose.tsx'
import { Section } from '../../ui/layout/section.tsx'
import { relativeTime } from '../../ui/relative-time.ts'
import { Dot } from '../../ui/states/dot.tsx'
import { activityOf } from './chat-activity.ts'
import { presencePreviewLine } from './presence-copy.ts'
import { usePreviews } from './presence-readings.ts'
import type { Rounds } from './presence-refresh.ts'

interface RecentChatsProps {
  agent: AgentSummary
  chats: ConversationSummary[]
  rounds: Rounds
}

/**
 * A channel outranks the main mark: a main chat that also has a channel is named by the channel.
 */
const kindOf = ({ channel, main }: ConversationSummary) =>
  channel ? `${channel} conversation` : main ? 'Main chat' : 'Conversation'

export function RecentChats({ agent, chats, rounds }: RecentChatsProps) {
  const loaded = useAppStore(state => state.conversationsLoaded)
  const previews = usePreviews(
    agent.id,
    chats.map(({ id }) => id),
    rounds.previews,
  )

  function row(chat: ConversationSummary) {
    // `previews` may also be a state such as 'unread' and not a list, hence the check. Rows are
    // matched by conversation id, so a chat without a preview simply finds none.
    const preview = Array.isArray(previews)
      ? previews.find(({ conversationId }) => conversationId === chat.id)
      : undefined
    const without = previews === 'unread' ? 'Reading the latest message…' : kindOf(chat)
    const line = preview ? presencePreviewLine(preview, agent.name, chat.channel) : without
    // Without a preview, or with a date that can't be parsed, Date.parse gives NaN, which is
    // falsy, and the chat's own `updatedAt` counts.
    const age = relativeTime(Date.parse(preview?.date ?? '') || chat.updatedAt, rounds.now)
    return <RecentChat key={chat.id} chat={chat} line={line} age={age} />
  }

  return (
    <Section title="Recent chats" beside={<Eyebrow>Conversations</Eyebrow>}>
      {chats.length > 0 ? (
        <ul className="-mx-3 -mt-1">{chats.map(row)}</ul>
      ) : (
        <p className="min-h-14 text-quiet">
          {loaded && (agent.locked ? 'No conversations.' : 'No conversations yet. Start wherever you like.')}
        </p>
      )}
    </Section>
  )
}

function RecentChat({ chat, line, age }: { chat: ConversationSummary; line: string; age: string }) {
  // The shallow comparison looks at the fields of what `activityOf` returns, so a store change
  // that leaves them equal doesn't draw the row again.
  const { running, asks, mark } = useAppStore(useShallow(state => activityOf(state, chat.id)))
  const openChat = useAppStore(state => state.openChat)
  // An open ask counts even while the chat runs; a 'waiting' mark counts only once it has stopped.
  // Running with that mark and no asks therefore reads 'Active now'.
  const waits = asks || (!running && mark === 'waiting')
  const news = waits ? 'Waiting for you' : running ? 'Active now' : mark === 'replied' && 'New reply'
  return (
    <li>
      <button
        type="button"
        onClick={() => openChat(chat.id)}
        className="grid w-full grid-cols-[auto_minmax(0,1fr)_auto] items-center gap-x-3 gap-y-0.5 rounded-box px-3 py-2 text-left -outline-offset-2 transition-colors hover:bg-hover"
      >
        <Dot tone={running ? 'accent' : waits ? 'warn' : mark ? 'accent' : 'neutral'} />
        <span className="truncate font-medium">{chat.title || 'New conversation'}</span>
        <span className={`text-xs ${news ? `font-medium ${waits ? 'text-warn' : 'text-accent'}` : 'text-hint'}`}>
          {news || age}
        </span>
        <span className="col-span-2 col-start-2 truncate text-quiet text-sm">{line}</span>
      </button>
    </li>
  )
}
