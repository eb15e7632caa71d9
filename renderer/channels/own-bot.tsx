/*
 * Draws one bot on a companion's card: whether it answers, what is wrong with it, and the buttons
 * that start, stop, move or remove it. Changes are handed to the card's act as functions that call
 * the bridge, and the card's busy flag disables the buttons here meanwhile. An unfinished move
 * comes before a conflict: it has its own notice, with the choice to finish or undo, and the
 * conflict notice is held back until it is gone. Moving to another companion goes through a
 * dialog, which sends its own request.
 */
import { useState } from 'react'
import type { ChannelAccount } from '../../bridge/records/channels.ts'
import type { ChannelRoute } from '../../bridge/requests/channels.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Dot } from '../ui/states/dot.tsx'
import { InlineNotice } from '../ui/states/notice.tsx'
import { AccessChoice, AllowedPeople } from './access.tsx'
import { type Card, useCompanionName } from './card.ts'
import { heldText, isAnswering, problemText } from './channel-rules.ts'
import { DiscordSections } from './discord-sections.tsx'
import { MoveDialog } from './move-dialog.tsx'

interface OwnBotProps {
  bot: ChannelAccount
  /**
   * Only handed on to the list of allowed people.
   */
  chats: ChannelRoute[]
  card: Card
}

export function OwnBot({ bot, chats, card }: OwnBotProps) {
  const bridge = useBridge()
  const nameOf = useCompanionName()
  // A move needs somewhere to go. Without another companion the Move button is disabled and its
  // title says why.
  const hasOthers = useAppStore(({ agents }) => agents.some(({ id }) => id !== card.agentId))
  // The dialog is mounted only while this is true, so its choice and preview start afresh each
  // time it opens.
  const [moving, setMoving] = useState(false)
  const { channelId, agentId, companion, act } = card
  const { accountId, running, unfinishedMove } = bot
  const problem = problemText(bot)
  const held = heldText(bot)
  // Shared by Start or Stop and by Remove: the text that says why the bot is held also disables
  // them and becomes their title. Move doesn't use it. It looks at the unfinished move itself, so
  // a bot held for some other reason can still be moved, which is one of the two ways out that the
  // conflict notice offers.
  const unlessHeld = { small: true, title: held, disabled: card.busy || held !== undefined }
  // The companion whom the bot's messages reach, which in a conflict is not the one whose card
  // this is.
  const bound = nameOf(bot.boundAgentId)

  return (
    <section aria-label={bot.name} className="flex flex-col gap-4">
      <div className="flex flex-wrap items-center gap-2">
        <Dot tone={isAnswering(bot) ? 'good' : 'neutral'} />
        <h3 className="min-w-24 flex-1 truncate font-medium">{bot.name}</h3>
        <div className="flex flex-wrap gap-2">
          <Button
            {...unlessHeld}
            onClick={() => act(() => bridge.setChannelAccountRunning(channelId, accountId, !running, agentId))}
          >
            {running ? 'Stop' : 'Start'}
          </Button>
          <Button
            look="plain"
            small
            title={unfinishedMove ? held : hasOthers ? undefined : 'There is no other companion yet.'}
            disabled={card.busy || unfinishedMove !== null || !hasOthers}
            onClick={() => setMoving(true)}
          >
            Move to another companion
          </Button>
          <Button
            look="plain"
            {...unlessHeld}
            onClick={() => act(() => bridge.removeChannelAccount(channelId, accountId, agentId))}
          >
            Remove
          </Button>
        </div>
      </div>
      {problem && <InlineNotice kind="failure">{problem}</InlineNotice>}
      {unfinishedMove && <UnfinishedMove bot={bot} card={card} {...unfinishedMove} />}
      {bot.conflict && !unfinishedMove && (
        <InlineNotice kind="failure">
          Tallowmere has this bot down as {companion}'s, but Letta is sending its messages to {bound}. It's switched off
          until that's sorted out: give it to {companion} again to point Letta back, or move it to {bound}.
        </InlineNotice>
      )}
      <AccessChoice bot={bot} card={card} />
      {channelId === 'discord' && <DiscordSections bot={bot} card={card} />}
      <AllowedPeople bot={bot} chats={chats} card={card} />
      {moving && <MoveDialog bot={bot} card={card} onClose={() => setMoving(false)} />}
    </section>
  )
}

/**
 * The fields of the unfinished move arrive spread beside the bot and the card. The move may have
 * begun without a former companion. Then there is nothing to go back to, and only finishing is
 * possible.
 */
function UnfinishedMove(props: Omit<OwnBotProps, 'chats'> & NonNullable<ChannelAccount['unfinishedMove']>) {
  const { bot, card, fromAgentId, toAgentId } = props
  const bridge = useBridge()
  const nameOf = useCompanionName()
  const to = nameOf(toAgentId)
  // Called while rendering, this only makes the click handler. The request goes out when the
  // handler it returns is run, so the second arrow must stay.
  const resume = (action: 'finish' | 'undo') => () =>
    card.act(() => bridge.resumeChannelBotMove(card.channelId, bot.accountId, action))
  // Used as the title of the disabled button, and only when there is no former companion.
  const noWayBack = "This bot didn't belong to a companion before the move, so there's nothing to put it back to."
  return (
    <InlineNotice kind="failure">
      This bot was being moved to {to} and the move didn't finish, so it's switched off and nothing will start it.
      Finish the move, or put it back with {nameOf(fromAgentId)}. Either way you choose when it starts answering again.
      <div className="mt-2 flex flex-wrap gap-2">
        <Button look="first" small disabled={card.busy} onClick={resume('finish')}>
          Finish moving it to {to}
        </Button>
        <Button
          small
          title={fromAgentId ? undefined : noWayBack}
          disabled={card.busy || !fromAgentId}
          onClick={resume('undo')}
        >
          Put it back
        </Button>
      </div>
    </InlineNotice>
  )
}
