// The lists of a card beside its own bots: other bots, people who wait, chats, and channels that are turned off.

import { useState } from 'react'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import type { ChannelAccount, MutedChannel } from '../../bridge/records/channels.ts'
import type { ChannelPairing, ChannelRoute } from '../../bridge/requests/channels.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Disclosure } from '../ui/disclosure.tsx'
import { Note } from '../ui/layout/prose.tsx'
import { ConfirmDialog } from '../ui/overlays/confirm-dialog.tsx'
import { Badge } from '../ui/states/badge.tsx'
import { TextLink } from '../ui/text-link.tsx'
import { type Card, useCompanionName } from './card.ts'
import { Group, Id, Row, Rows } from './card-parts.tsx'
import { chatsSummary, heldText } from './channel-rules.ts'

/**
 * Only for bots that belong to another connection; one without a label still needs words that fit
 * into the sentences below.
 */
const placeOf = (bot: ChannelAccount) => bot.connectionLabel ?? 'another connection'

/**
 * Bots that no living companion answers on: unclaimed ones, and those whose companion was deleted.
 * `groupChannelBots` decides which they are, and this list decides what can be done with each.
 */
export function UnassignedBots({ bots, card }: { bots: ChannelAccount[]; card: Card }) {
  const bridge = useBridge()
  const { channelId, agentId, companion, busy, act } = card
  const row = (bot: ChannelAccount) => {
    const { accountId, unclaimed, claimable, boundAgentId } = bot
    // Removing is possible for an unclaimed bot that can be claimed here, and for one that isn't
    // unclaimed at all, which in this list means that its companion was deleted. What remains is
    // an unclaimed bot of another connection, whose buttons are disabled.
    const isFree = claimable || !unclaimed
    const onlyThere = (action: string) =>
      `This bot is set up for ${placeOf(bot)}; open Tallowmere there to ${action} it.`
    // “Give it to” needs an unclaimed bot that is bound to nobody or to this companion. One that
    // is still bound to a deleted companion can only be removed. A bot that could be given but
    // isn't claimable here keeps the button, disabled, with the reason as its title.
    return (
      <Row key={accountId} text={bot.name}>
        {unclaimed && (boundAgentId ?? agentId) === agentId && (
          <Button
            small
            title={claimable ? `Let ${companion} answer on this bot` : onlyThere('assign')}
            disabled={busy || !claimable}
            onClick={() => act(() => bridge.claimChannelBot(channelId, accountId, agentId))}
          >
            Give it to {companion}
          </Button>
        )}
        <Button
          look="plain"
          small
          title={isFree ? undefined : onlyThere('remove')}
          disabled={busy || !isFree}
          onClick={() => act(() => bridge.removeUnassignedChannelBot(channelId, accountId))}
        >
          Remove
        </Button>
      </Row>
    )
  }
  return (
    <Group title="Not assigned to a companion">
      <Rows>{bots.map(row)}</Rows>
    </Group>
  )
}

/**
 * Has no buttons, as these bots are set up on another connection; the badge says which.
 */
export const BotsElsewhere = ({ bots, card }: { bots: ChannelAccount[]; card: Card }) => (
  <Group title={`${card.companion}'s bots on another setup`}>
    <Rows>
      {bots.map(bot => (
        <Row key={bot.accountId} text={bot.name}>
          <Badge>For {placeOf(bot)}</Badge>
        </Row>
      ))}
    </Rows>
  </Group>
)

/**
 * `ChannelCard` passes only requests that came in on this companion's own bots, so the search for
 * the bot's name normally succeeds.
 */
export function WaitingPeople(props: { requests: ChannelPairing[]; bots: ChannelAccount[]; card: Card }) {
  const bridge = useBridge()
  const { channelId, agentId, companion, busy, act } = props.card
  const row = ({ accountId, code, senderName }: ChannelPairing) => {
    const botName = props.bots.find(bot => bot.accountId === accountId)?.name ?? 'your bot'
    // The name is a stranger's, and mustn't turn the words behind it around.
    const text = (
      <>
        <bdi className="font-medium">{senderName || 'Someone'}</bdi> messaged {botName} and wants to talk to {companion}{' '}
        (code <Id>{code}</Id>)
      </>
    )
    // The code alone is enough to decline. Approving also names the channel, the bot and the
    // companion that the person will talk to.
    return (
      <Row key={code} text={text}>
        <Button small disabled={busy} onClick={() => act(() => bridge.declinePairing(code))}>
          Decline
        </Button>
        <Button
          look="first"
          small
          disabled={busy}
          onClick={() => act(() => bridge.approvePairing({ channelId, accountId, code, agentId }))}
        >
          Approve
        </Button>
      </Row>
    )
  }
  return (
    <Group title="Waiting for your approval">
      <Rows>{props.requests.map(row)}</Rows>
    </Group>
  )
}

/** `others`: the bots of other companions, on which a chat may arrive all the same. */
export function Chats(props: { chats: ChannelRoute[]; mine: ChannelAccount[]; others: ChannelAccount[]; card: Card }) {
  const { chats, mine, others, card } = props
  // `chatsSummary` already ends in a dot that separates it from “Manage”.
  const summary = (
    <span>
      {chatsSummary(chats)} <span className="text-accent">Manage</span>
    </span>
  )
  const row = (chat: ChannelRoute) => {
    // Looked up among the other companions' bots only. For a chat on this companion's own bot it
    // is undefined, and the row says nothing about where the chat arrives.
    const owner = others.find(({ accountId }) => accountId === chat.accountId)?.ownerAgentId
    const bot = mine.find(({ accountId }) => accountId === chat.accountId)
    // Compares the chat and not the thread, so two threads of one chat don't count as two chats.
    const isOther = (other: ChannelRoute) => other.accountId === chat.accountId && other.chatId !== chat.chatId
    // Decides whether “This is me” asks first. With direct chats 11 and 22 on one bot both rows
    // ask; with 11 and the group -5, chat 11 doesn't, because a group isn't somebody who writes
    // directly.
    const hasOthers = chats.some(other => isOther(other) && kindOf(other) === 'Direct chat')
    // The thread is part of the key, since several threads may share bot and chat.
    const key = `${chat.accountId} ${chat.chatId} ${chat.threadId}`
    return <ChatRow key={key} {...{ chat, bot, owner, hasOthers, card }} />
  }
  // Holds for this companion's own bots under the policy “open”, where no approval stands between
  // a disconnected person and a new chat. Groups and channels don't bring up the note.
  const comesBack = (chat: ChannelRoute) =>
    kindOf(chat) === 'Direct chat' &&
    mine.some(({ accountId, access }) => accountId === chat.accountId && access === 'open')
  return (
    <Disclosure summary={summary}>
      {() => (
        <>
          <Rows>{chats.map(row)}</Rows>
          {chats.some(comesBack) && (
            <Note>
              While “Anyone” can DM the bot, a direct chat that you disconnect is connected again by its next message.
            </Note>
          )}
        </>
      )}
    </Disclosure>
  )
}

/** Telegram's groups have negative ids. */
const kindOf = ({ chatType, chatId }: ChannelRoute) =>
  chatType === 'channel' ? 'Channel' : chatId.startsWith('-') ? 'Group' : 'Direct chat'

/**
 * What `Chats` has worked out from the whole list, which a single row couldn't know.
 */
interface ChatRowProps {
  chat: ChannelRoute
  /** Somebody else writes to the bot directly, perhaps under the person's name. */
  hasOthers: boolean
  /** Absent when it is another companion's. */
  bot: ChannelAccount | undefined
  owner: string | null | undefined
  card: Card
}

/**
 * One chat: where it leads, a way to open it, and how to end it. In a direct Telegram chat on the
 * companion's own bot the person can also say that it is theirs, unless it already is.
 */
function ChatRow({ chat, bot, owner, hasOthers, card }: ChatRowProps) {
  const bridge = useBridge()
  const openChat = useAppStore(state => state.openChat)
  const nameOf = useCompanionName()
  const { channelId, accountId, chatId, label, name, handle, conversationId } = chat
  // The main chat is stored under the fixed id “default”, which doesn't tell whose it is. Opening
  // it therefore goes through `mainChatId` with the companion's id, while other chats open by
  // their own id.
  const isMain = conversationId === 'default'
  const [asking, setAsking] = useState(false)
  const nameOwn = () => card.act(() => bridge.nameOwnChat(channelId, accountId, chatId, card.agentId))
  // Closes the question for either answer; only a yes sends the request.
  const answer = (isMe: boolean) => {
    setAsking(false)
    if (isMe) nameOwn()
  }
  // A label replaces name, handle and kind altogether. Without one the row is pieced together, for
  // example “Ana · Direct chat 11 → main chat”, and the parts that are absent take their
  // separators with them.
  const text = (
    <>
      {label ?? (
        <>
          {/* A stranger chose it, and it mustn't turn the words behind it around. */}
          {name && <bdi className="font-medium">{name}</bdi>}
          {name && ' · '}
          {handle && `${handle} · `}
          {kindOf(chat)} <Id>{chatId}</Id>
        </>
      )}
      <span className="text-quiet">
        {' → '}
        {isMain ? 'main chat' : 'its own chat'}
        {bot?.personId === chatId && ' · your own chat'}
        {owner && ` · arrives on ${nameOf(owner)}'s bot`}
      </span>
    </>
  )
  return (
    <Row text={text} title={chatId}>
      <Button look="plain" small onClick={() => openChat(isMain ? mainChatId(card.agentId) : conversationId)}>
        Open chat
      </Button>
      {/* Discord tells who made a bot. */}
      {bot && channelId === 'telegram' && kindOf(chat) === 'Direct chat' && bot.personId !== chatId && (
        <Button
          small
          title="What your companion has for you alone goes to this chat"
          disabled={card.busy || heldText(bot) !== undefined}
          onClick={() => (hasOthers ? setAsking(true) : nameOwn())}
        >
          This is me
        </Button>
      )}
      <ConfirmDialog open={asking} onAnswer={answer} yes="Yes, this is me">
        Are you{' '}
        {name && (
          <>
            “<bdi>{name}</bdi>”,{' '}
          </>
        )}
        {handle ? `${handle} (${chatId})` : `number ${chatId}`}? Others write to this bot too, and anybody can take your
        name. What your companion has for you alone goes to this chat.
      </ConfirmDialog>
      <ChatEnding chat={chat} card={card} />
    </Row>
  )
}

/**
 * The way to end a chat depends on what it is: a Discord channel is muted and can be turned back
 * on, other chats lose their route, and a thread has no ending of its own.
 */
function ChatEnding({ chat, card: { agentId, busy, act } }: { chat: ChannelRoute; card: Card }) {
  const bridge = useBridge()
  const { channelId, accountId, chatId } = chat
  // Must come before the test for a channel: a thread may have the chat type “channel” too, and
  // would then get a button of its own although it follows its parent.
  if (channelId === 'discord' && chat.threadId) {
    return (
      <span title="Turn off the parent server channel to stop replies in its threads" className="text-quiet text-sm">
        Follows parent channel
      </span>
    )
  }
  return channelId === 'discord' && chat.chatType === 'channel' ? (
    <Button
      small
      title="The bot stops answering in this channel, even when mentioned"
      disabled={busy}
      onClick={() => act(() => bridge.setDiscordChannelListening(accountId, chatId, false, agentId))}
    >
      Turn off
    </Button>
  ) : (
    <Button
      small
      title="Disconnect this chat"
      disabled={busy}
      onClick={() => act(() => bridge.removeChannelRoute(channelId, accountId, chatId, agentId))}
    >
      Disconnect
    </Button>
  )
}

/**
 * The counterpart of “Turn off” in `ChatEnding`: the same request with true instead of false. A
 * muted channel is listed here and left out of the chats.
 */
export function MutedChannels({ muted, card: { agentId, busy, act } }: { muted: MutedChannel[]; card: Card }) {
  const bridge = useBridge()
  return (
    <Group title="Not answering in">
      <Rows>
        {muted.map(({ accountId, chatId, label }) => (
          <Row key={`${accountId} ${chatId}`} text={label ?? <Id>{chatId}</Id>} title={chatId}>
            <TextLink
              disabled={busy}
              onClick={() => act(() => bridge.setDiscordChannelListening(accountId, chatId, true, agentId))}
            >
              Turn back on
            </TextLink>
          </Row>
        ))}
      </Rows>
    </Group>
  )
}
