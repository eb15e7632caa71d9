// One channel on a companion's screen: its bots, who waits, its chats, and the way to a new bot.

import { useState } from 'react'
import type { ChannelSummary } from '../../bridge/records/channels.ts'
import type { ChannelRoute } from '../../bridge/requests/channels.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { DetailsRow } from '../ui/details-row.tsx'
import { Chevron } from '../ui/disclosure.tsx'
import { CARD } from '../ui/layout/card.tsx'
import { brandFor } from '../ui/pictures/brand-for.ts'
import { BrandLogo } from '../ui/pictures/brand-logo.tsx'
import { dateAndTime } from '../ui/relative-time.ts'
import { Badge } from '../ui/states/badge.tsx'
import { Dot } from '../ui/states/dot.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { TextLink } from '../ui/text-link.tsx'
import { useWork } from '../ui/use-work.ts'
import { type Card, useCardReadings } from './card.ts'
import { BotsElsewhere, Chats, MutedChannels, UnassignedBots, WaitingPeople } from './card-lists.tsx'
import { groupChannelBots, isAnswering, timeAgo } from './channel-rules.ts'
import { ConnectForm } from './connect-form.tsx'
import { OwnBot } from './own-bot.tsx'

interface ChannelCardProps {
  channel: ChannelSummary
  agentId: string
  companion: string
  routes: ChannelRoute[]
  /** When a message last reached the companion through this channel. */
  lastMessage: string | undefined
  onChanged: () => void
}

export function ChannelCard({ channel, agentId, companion, routes, lastMessage, onChanged }: ChannelCardProps) {
  // Null until the companions are loaded. With an empty list instead, `groupChannelBots` would
  // take every other companion for deleted and offer their bots as unassigned.
  const companions = useAppStore(state => (state.agentsLoaded ? state.agents : null))
  const { accounts, pairings, muted, error: loadError, read } = useCardReadings(channel.id, agentId)
  // The error of an action is kept apart from that of reading, so a refresh every few seconds
  // doesn't wipe it away. It also comes first where the two are shown.
  const { busy, error, run } = useWork()
  const [open, setOpen] = useState(false)
  // Separate from `open`, so that a form in progress stays mounted while the card is folded.
  const [adding, setAdding] = useState(false)

  // The card reads its own bots and requests first, then tells the screen, which holds the routes
  // and the last message.
  const readAgain = () => read().then(onChanged)
  // Reading again hangs on the request's success. A refusal skips it and goes to `run`, whose
  // `error` the card shows.
  const act: Card['act'] = request => void run(() => request().then(readAgain))
  const card: Card = { channelId: channel.id, agentId, companion, busy, act }
  const { mine, unassigned, elsewhere, others } = groupChannelBots(accounts ?? [], agentId, companions)
  // Requests on bots that aren't this companion's own here are dropped, so they neither count in
  // the badge nor open the card.
  const waiting = pairings.filter(({ accountId }) => mine.some(bot => bot.accountId === accountId))
  // Bot and chat are compared together, as one channel can be muted for one bot and answered by
  // another.
  const isMuted = (route: ChannelRoute) =>
    muted.some(({ accountId, chatId }) => accountId === route.accountId && chatId === route.chatId)
  const chats = routes.filter(route => route.channelId === channel.id && !isMuted(route))
  // Waits for the accounts: before they are known, no bots would look like a companion that is
  // connected somewhere else.
  const lastElsewhere = accounts && mine.length === 0 ? lastMessage : undefined
  // People who wait hold the card open, and folding it has no effect until they are dealt with.
  // When the last request goes, the card falls back to what the person chose: one that was never
  // opened by hand folds again.
  const expanded = open || waiting.length > 0

  // Empty while loading, so that “Not set up” doesn't flash up. One bot that answers is enough for
  // “Running”, even if others have a problem; a bot that runs with a problem doesn't count as
  // answering.
  function statusText(): string {
    if (!accounts) return ''
    if (mine.length === 0) return lastElsewhere ? 'Connected somewhere else' : 'Not set up'
    return mine.some(isAnswering) ? 'Running' : 'Stopped'
  }

  // The form wins over the other two, so it stays when a refresh changes the bots. Next comes the
  // hint that the companion is connected elsewhere, and otherwise a button, which stands out only
  // while there is no bot yet.
  function connectArea() {
    const add = () => setAdding(true)
    // Closes the form at once and lets the new bot appear when the reading is done.
    const connected = () => {
      setAdding(false)
      void readAgain()
    }
    if (adding) return <ConnectForm channel={channel} agentId={agentId} onConnected={connected} />
    if (lastElsewhere) return <ConnectedElsewhere lastMessage={lastElsewhere} onSetUp={add} />
    return (
      <Button look={mine.length > 0 ? 'normal' : 'first'} className="max-w-full" onClick={add}>
        <span className="truncate">
          {mine.length > 0 ? `Connect another bot for ${companion}` : `Connect a ${channel.name} bot for ${companion}`}
        </span>
      </Button>
    )
  }

  return (
    <section aria-label={channel.name} className={CARD}>
      <DetailsRow name={channel.name} open={expanded} onToggle={setOpen} className="m-1 items-center">
        <BrandLogo brand={brandFor(channel.id, channel.name)} label={channel.name} />
        <h2 className="font-medium">{channel.name}</h2>
        {waiting.length > 0 && <Badge tone="accent">{waiting.length} waiting for you</Badge>}
        <span className="flex-1 text-right text-quiet text-sm">{statusText()}</span>
        <Chevron open={expanded} />
      </DetailsRow>
      {/* What was typed into the form outlives a fold. */}
      {(expanded || adding) && (
        <div hidden={!expanded} className="*:border-line *:border-t *:p-3">
          {mine.map(bot => (
            <OwnBot key={bot.accountId} bot={bot} chats={chats} card={card} />
          ))}
          {unassigned.length > 0 && <UnassignedBots bots={unassigned} card={card} />}
          {elsewhere.length > 0 && <BotsElsewhere bots={elsewhere} card={card} />}
          {waiting.length > 0 && <WaitingPeople requests={waiting} bots={mine} card={card} />}
          {chats.length > 0 && <Chats chats={chats} mine={mine} others={others} card={card} />}
          {muted.length > 0 && <MutedChannels muted={muted} card={card} />}
          <div>{connectArea()}</div>
        </div>
      )}
      <div className="px-3 pb-3 empty:hidden">
        <Failure>{error ?? loadError}</Failure>
      </div>
    </section>
  )
}

/**
 * Shown when messages reach the companion through this channel although it has no bot here. The
 * person can still set one up, by way of the same form.
 */
const ConnectedElsewhere = ({ lastMessage, onSetUp }: { lastMessage: string; onSetUp: () => void }) => (
  <div className="flex flex-wrap items-center gap-2">
    <Dot tone="good" />
    <span>Connected somewhere else</span>
    <span title={dateAndTime(lastMessage)} className="flex-1 text-quiet text-sm">
      last message {timeAgo(lastMessage)}
    </span>
    <TextLink onClick={onSetUp}>Set up here instead</TextLink>
  </div>
)
