// Where in a Discord server a bot listens, to whom, and in which permission mode it answers there.
import { fieldsOf } from '../../../ground/is-record.ts'
import type { Json, PermissionMode } from '../protocol/frames.ts'
import type { Incoming } from './platforms/platform.ts'

const MODES = ['standard', 'acceptEdits', 'unrestricted'] as const
const BOT_INPUTS = { most: 12, withinMs: 120_000, pauseMs: 30_000 }

/** `room`: a channel; for a thread its parent. Null where the bot hears nothing, not even its name. */
export function listeningIn(settings: Json | undefined, room: string): 'open' | 'mention-only' | null {
  const policy = settings?.allowed_channels
  const entries = Array.isArray(policy) ? policy.map(id => [id, 'mention-only']) : Object.entries(fieldsOf(policy))
  if (entries.length === 0) return 'mention-only'
  const modes = new Map(entries as [string, unknown][])
  const mode = modes.get(room) ?? modes.get('*')
  return mode === 'open' || mode === 'mention-only' ? mode : null
}

function noticesBot(settings: Json | undefined, { addressed }: Incoming): boolean {
  const policy = fieldsOf(settings?.tallowmere_companion_policy)
  if (policy.version !== 1) return addressed && settings?.allow_bots === 'mentions'
  return (addressed ? policy.mentions : policy.ambient) === true
}

export function hears(settings: Json | undefined, message: Incoming, room: string): boolean {
  const listening = listeningIn(settings, room)
  if (listening === null) return false
  return message.fromBot ? noticesBot(settings, message) : message.addressed || listening === 'open'
}

/** What can be told before it is known whether the chat is a thread. */
export function mayHear(settings: Json | undefined, message: Incoming): boolean {
  if (message.fromBot) return message.chatType === 'channel' && noticesBot(settings, message)
  return message.addressed || Object.values(fieldsOf(settings?.allowed_channels)).includes('open')
}

/**
 * A channel's mode wins over its server's, that over the bot's. The bot's is the one that the person chose for their own
 * chats, so a stranger never has it.
 */
export function modeIn(
  channel: string,
  settings: Json | undefined,
  { serverId, room }: { serverId?: string | undefined; room: string },
  isKnown: boolean,
): PermissionMode {
  if (channel !== 'discord') return 'standard'
  const places = fieldsOf(settings?.tallowmere_places)
  const own = (group: unknown, id = '') => (places.version === 1 ? fieldsOf(fieldsOf(group)[id]).mode : undefined)
  const named = [
    own(places.channels, room),
    own(places.servers, serverId),
    isKnown && settings?.default_permission_mode,
  ]
  return named.find((mode): mode is PermissionMode => MODES.some(known => known === mode)) ?? 'standard'
}

/** Two bots that answer each other would never stop. */
export class BotInputs {
  readonly #rooms = new Map<string, { times: number[]; pausedUntil: number }>()

  admits(room: string, now: number): boolean {
    const known = this.#rooms.get(room)
    if (known && now < known.pausedUntil) return false
    const times = [...(known?.times ?? []).filter(time => now - time < BOT_INPUTS.withinMs), now]
    const isFull = times.length >= BOT_INPUTS.most
    this.#rooms.set(room, isFull ? { times: [], pausedUntil: now + BOT_INPUTS.pauseMs } : { times, pausedUntil: 0 })
    return true
  }
}
