// The channels that the application shows, with what a new bot needs on each.
import {
  CHANNEL_IDS,
  type ChannelField,
  type ChannelId,
  type ChannelSummary,
} from '../../../bridge/records/channels.ts'
import { fieldsOf, listOf, textOf } from '../../../ground/is-record.ts'
import type { Bots } from './bots.ts'

/**
 * Turns the gateway's loosely typed channel list into summaries in which every property is filled
 * in. The form fields come from the gateway's own schema when it describes some, otherwise from
 * the entries built in here, and both kinds pass through toField, so a form can't tell which it
 * got.
 */
const token = { key: 'token', label: 'Bot token', type: 'secret', required: true }
const transcribe = { key: 'transcribe_voice', label: 'Transcribe voice messages', type: 'boolean' }

/** For a gateway that describes none. */
const BUILT_IN_FIELDS: Record<ChannelId, object[]> = {
  telegram: [
    { ...token, description: 'From @BotFather in Telegram (send /newbot).', placeholder: '123456:ABC-DEF…' },
    transcribe,
  ],
  discord: [{ ...token, description: 'From the Discord Developer Portal, under Bot, then Reset Token.' }, transcribe],
}

/**
 * A count that is missing or not a number shows as 0.
 */
const count = (value: unknown) => (typeof value === 'number' ? value : 0)

export async function listChannels(bots: Bots): Promise<ChannelSummary[]> {
  const listed = listOf((await bots.gatewayRequest('channels_list')).channels).map(fieldsOf)
  // The order is that of CHANNEL_IDS, not the gateway's. An entry with an id outside that list is
  // dropped, and a channel that the gateway leaves out gets no summary.
  return CHANNEL_IDS.flatMap(id =>
    listed
      .filter(channel => channel.channel_id === id)
      .map(channel => {
        // One described field is enough to put all the built-in ones aside; the two lists are
        // never merged.
        const described = listOf(fieldsOf(channel.config_schema).fields)
        return {
          id,
          name: textOf(channel.display_name) || id,
          configured: channel.configured === true,
          running: channel.running === true,
          pendingPairings: count(channel.pending_pairings_count),
          approvedUsers: count(channel.approved_users_count),
          routes: count(channel.routes_count),
          fields: (described.length > 0 ? described : BUILT_IN_FIELDS[id]).map(toField),
        }
      }),
  )
}

/**
 * Only an explicit 'app' or true counts: a built-in field names no scope and so becomes 'account',
 * and the voice switch, which doesn't say required, becomes optional.
 */
function toField(described: unknown): ChannelField {
  const field = fieldsOf(described)
  return {
    key: textOf(field.key),
    label: textOf(field.label) || textOf(field.key),
    description: textOf(field.description),
    type: textOf(field.type) || 'text',
    required: field.required === true,
    placeholder: textOf(field.placeholder),
    options: listOf(field.options)
      .map(fieldsOf)
      .map(({ value, label }) => ({ value: textOf(value), label: textOf(label) })),
    scope: field.scope === 'app' ? 'app' : 'account',
  }
}
