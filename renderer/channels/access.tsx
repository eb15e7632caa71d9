// Who may send a bot direct messages.

import type { ChannelAccess, ChannelAccount } from '../../bridge/records/channels.ts'
import type { ChannelRoute } from '../../bridge/requests/channels.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Select } from '../ui/forms/field.tsx'
import { Note } from '../ui/layout/prose.tsx'
import type { Card } from './card.ts'
import { Id } from './card-parts.tsx'
import { heldText } from './channel-rules.ts'

/**
 * The order here is the order of the options in `AccessChoice`, which shows the labels without
 * “(recommended)”. That text must keep its leading space and its brackets, since it is cut out by
 * an exact match.
 */
export const POLICIES: { value: ChannelAccess; label: string; detail: string }[] = [
  {
    value: 'just-me',
    label: 'Just me (recommended)',
    detail: 'The first person whose DM you approve becomes the only person allowed to DM. Other DMs are turned away.',
  },
  {
    value: 'pairing',
    label: 'People I approve',
    detail:
      'Each new person who DMs gets a pairing code; you approve or decline them here. Group messages do not request pairing.',
  },
  { value: 'open', label: 'Anyone', detail: 'Anyone who finds the bot can DM your agent without approval.' },
]

export const MessageScopeNotice = () => (
  <>
    <Note>
      These choices control direct messages (DMs). “Just me” does not by itself make groups or servers private. Group
      and server access follows separate sender and channel rules; those rules may also use the approved-person list.
    </Note>
    <Note>
      Whoever is answered can learn what your companion’s core memory says. Those whom you allow or approve are answered
      from your main chat: they can also learn what you wrote there and in other chats, and change notes. Other people
      who DM the bot share nothing else with you. A group or server that leads to the main chat shares that chat, with
      what you wrote there, with everybody in it.
    </Note>
  </>
)

interface AccessProps {
  bot: ChannelAccount
  card: Card
}

/**
 * Shared by the choice of policy and the list of people, so both are locked by the same two
 * things: an action that runs on the card, or a bot that is held. `held` is also the text that
 * explains the lock.
 */
function useAccess({ bot, card }: AccessProps) {
  const bridge = useBridge()
  const held = heldText(bot)
  // Policy and list travel together in one request. A caller that changes one of them has to pass
  // the other as it stands, or it would be overwritten.
  const set = (access: ChannelAccess, allowed: string[]) =>
    card.act(() => bridge.setChannelAccess(card.channelId, bot.accountId, access, allowed, card.agentId))
  return { held, disabled: card.busy || held !== undefined, set }
}

/**
 * The select shows `bot.access` as it was last read, not what was just picked. A new choice
 * therefore appears once the request has worked and the card has read its bots again; after a
 * refusal the old one still stands. Changing the policy sends the present list of people along
 * unchanged.
 */
export function AccessChoice(props: AccessProps) {
  const { channelId, name, access, allowedUsers, personId } = props.bot
  const { held, disabled, set } = useAccess(props)
  return (
    <div className="flex flex-col gap-2">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
        <span>Who can DM it:</span>
        <Select
          label={`Who can DM ${name}`}
          quietLabel
          className="w-48"
          title={held}
          disabled={disabled}
          value={access}
          onChange={event => set(event.target.value as ChannelAccess, allowedUsers)}
        >
          {POLICIES.map(({ value, label }) => (
            <option key={value} value={value}>
              {label.replace(' (recommended)', '')}
            </option>
          ))}
        </Select>
        {access === 'just-me' && allowedUsers.length === 0 && (
          <span className="text-quiet text-sm">Waiting for you to approve the first person's DM.</span>
        )}
      </div>
      <MessageScopeNotice />
      {channelId === 'telegram' && !personId && (access !== 'just-me' || allowedUsers.length > 0) && (
        <Note>
          Telegram doesn’t say which account is yours. Write to the bot and choose “This is me” beside your chat below:
          then what is for you alone can go there
          {access === 'open' &&
            ', you are no stranger to your companion, and the bot answers in groups where you speak to it'}
          .
        </Note>
      )}
    </div>
  )
}

/**
 * Shows nothing for an empty list. Each person can be removed on their own, under the policy that
 * the bot has now.
 */
export function AllowedPeople({ chats, ...props }: AccessProps & { chats: ChannelRoute[] }) {
  const { accountId, access, allowedUsers } = props.bot
  const { held, disabled, set } = useAccess(props)
  if (allowedUsers.length === 0) return null
  // Sends the whole list without this id: with “1” and “2” allowed, removing “1” sends just “2”.
  // The policy goes along as it is.
  const remove = (id: string) =>
    set(
      access,
      allowedUsers.filter(other => other !== id),
    )
  // A name is known only from a chat on this same bot whose sender has the id. Without such a chat
  // this is undefined, and the id stands alone.
  const nameOf = (id: string) => chats.find(chat => chat.accountId === accountId && chat.senderId === id)?.name
  return (
    <div className="flex flex-wrap items-center gap-2">
      <span>Allowed:</span>
      {allowedUsers.map(id => (
        <span key={id} className="flex items-center gap-1.5 rounded-control bg-well pl-2.5">
          {/* They chose it themselves, so the id stands beside it. */}
          {nameOf(id) && <bdi>{nameOf(id)}</bdi>}
          <Id>{id}</Id>
          <Button
            look="plain"
            small
            aria-label={`Remove ${id}`}
            title={held ?? 'Remove from the allowed-person list (DM and restrictive group rules may use this list)'}
            disabled={disabled}
            onClick={() => remove(id)}
          >
            ×
          </Button>
        </span>
      ))}
    </div>
  )
}
