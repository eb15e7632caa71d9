// What only a Discord bot has: other bots in its rooms, where server messages go, and permissions for each place.

import type { ChannelAccount, ChatMode } from '../../bridge/records/channels.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { Checkbox } from '../ui/forms/checkbox.tsx'
import { Select } from '../ui/forms/field.tsx'
import { Note } from '../ui/layout/prose.tsx'
import type { Card } from './card.ts'
import { Group } from './card-parts.tsx'
import { heldText } from './channel-rules.ts'
import { DiscordPlaces } from './discord-places.tsx'

/**
 * `disabled` is worked out once in DiscordSections and handed down, which is why that component's
 * own props leave it out.
 */
interface SectionProps {
  bot: ChannelAccount
  card: Card
  disabled: boolean
}

/**
 * The first two sections send their changes through card.act, so they share the card's busy state.
 * DiscordPlaces gets only ids and the lock: it makes its own requests and shows its own errors.
 */
export function DiscordSections({ bot, card }: Omit<SectionProps, 'disabled'>) {
  // Locked while the card is at work, or while heldText has something to say about this bot. The
  // test is against undefined, so any text counts, even an empty one.
  const props = { bot, card, disabled: card.busy || heldText(bot) !== undefined }
  return (
    <>
      <Participation {...props} />
      <ChatModeChoice {...props} />
      <DiscordPlaces accountId={bot.accountId} agentId={card.agentId} disabled={props.disabled} />
    </>
  )
}

/**
 * Keeps no draft: the checkboxes show what `bot` says, so a click shows only once the card passes
 * down a bot with the new setting. `mode` and `reactions` merely decide which notes appear and are
 * never sent back.
 */
function Participation({ bot, card, disabled }: SectionProps) {
  const bridge = useBridge()
  const { ambient, mentions, reactions, mode } = bot.companionParticipation
  // The request carries both switches, though a click changes one. `change` is spread last so that
  // it wins over the current values: with both on, unticking mentions sends { version: 1, ambient:
  // true, mentions: false }. Put first, it would be overwritten and the click would do nothing.
  const set = (change: { ambient: boolean } | { mentions: boolean }) =>
    card.act(() =>
      bridge.setDiscordCompanionParticipation(
        bot.accountId,
        { version: 1, ambient, mentions, ...change },
        card.agentId,
      ),
    )
  return (
    <div className="rounded-box border border-line p-3">
      <Group title="Other companion bots in shared rooms">
        {mode === 'legacy' && (
          <Note>
            Legacy settings are unchanged. A legacy sidecar's bot/channel allowlist is not represented by these
            checkboxes and remains in force; changing either control explicitly migrates this account to the new policy.
          </Note>
        )}
        <div className="[&>p]:pl-6">
          <Checkbox
            label="Notice untagged messages"
            checked={ambient}
            disabled={disabled}
            onChange={ambient => set({ ambient })}
          />
          <Note>May reply, react, or stay silent. Only rooms already allowed below are included.</Note>
        </div>
        <div className="[&>p]:pl-6">
          <Checkbox
            label="Notice explicit mentions"
            checked={mentions}
            disabled={disabled}
            onChange={mentions => set({ mentions })}
          />
          <Note>A mention is context, not a command to answer.</Note>
        </div>
        <Note>
          Safeguard: 12 bot inputs per room in two minutes, then a 30-second pause that expires automatically.
        </Note>
        {reactions && (
          <Note>
            The Discord runtime exposes reaction actions, subject to a valid message target and the bot's Discord
            permissions; a reaction is not guaranteed for every trigger.
          </Note>
        )}
      </Group>
    </div>
  )
}

/**
 * A choice is sent at once, with no button to confirm it, and the select goes on showing
 * bot.chatMode until the bot itself changes. While the bot is held, the text that locks the select
 * is also its tooltip. The note on mentions and new threads is left out for 'channel', where every
 * channel or thread has its own chat anyway.
 */
function ChatModeChoice({ bot, card, disabled }: SectionProps) {
  const bridge = useBridge()
  // Takes the agent's id from the card and the account's from the bot, as the request needs both.
  // The cast on the select's value below holds as long as its options are exactly ChatMode values.
  const set = (mode: ChatMode) => card.act(() => bridge.setChannelChatMode(bot.accountId, mode, card.agentId))
  return (
    <div className="flex flex-col gap-2">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
        <span>Server messages go to:</span>
        <Select
          label={`Where ${bot.name}'s server messages go`}
          quietLabel
          className="w-72 max-w-full"
          title={heldText(bot)}
          disabled={disabled}
          value={bot.chatMode}
          onChange={event => set(event.target.value as ChatMode)}
        >
          <option value="main">The main chat</option>
          <option value="server">One chat per Discord server</option>
          <option value="channel">One chat per channel or thread</option>
        </Select>
      </div>
      {bot.chatMode !== 'channel' && (
        <Note>
          Whether the bot needs a mention follows each channel's listening policy; some channels allow replies without a
          mention. A brand-new Discord thread can start its own chat; it stays there with its history.
        </Note>
      )}
      <Note>
        Changing this moves your server channels over once no reply is in progress. Earlier messages stay where they
        are; nothing is archived.
      </Note>
    </div>
  )
}
