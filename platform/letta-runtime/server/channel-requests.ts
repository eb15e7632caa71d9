// What the channel gateway asks beside the ordinary requests.
import type { ChannelCallResult, ChannelOffer, Guest } from '../protocol/requests.ts'
import { type Call, type Handlers, record } from '../requests.ts'
import type { UserMessage } from '../store/store.ts'
import type { ChatLoop } from '../turns/chat-loop.ts'
import { LATEST } from '../turns/exchange.ts'
import { isMode } from '../turns/permissions.ts'

export const channelRequests: Handlers = {
  channel_offer({ runtime, connection, frame }) {
    if (!Array.isArray(frame.bots)) throw new Error('"bots" is missing.')
    runtime.channelTool.offer(connection, frame.bots as ChannelOffer['bots'])
    return {}
  },

  guests_list: ({ chats }) => ({
    guests: chats.guests.map(({ agentId, guest }) => ({ agent_id: agentId, ...guest })),
  }),

  guests_change_mode({ chats, frame }) {
    const { mode } = frame
    if (!isMode(mode)) throw new Error(`There is no permission mode "${mode}".`)
    const isMeant = isOneOf(frame.origins)
    for (const { guest } of chats.guests) if (isMeant(guest)) guest.mode = mode
    return {}
  },

  async guests_dismiss({ chats, frame }) {
    await chats.dismiss(isOneOf(frame.origins))
    return {}
  },

  channel_call_result({ runtime, frame }) {
    runtime.channelTool.settle(frame as unknown as ChannelCallResult)
    return null
  },
}

function isOneOf(origins: unknown): (guest: Guest) => boolean {
  const meant = new Set((Array.isArray(origins) ? origins : []).map(origin => JSON.stringify(origin)))
  return ({ origin }) => meant.has(JSON.stringify(origin))
}

const LATE_MS = 60_000

/** A gateway that was cut off doesn't know whether its message arrived, and sends it again: it counts once. */
export async function takeFromGuest(call: Call, loop: ChatLoop, message: UserMessage): Promise<void> {
  const { guest, again, sent_at } = record(call.frame.payload)
  const { mode, known, origin } = record(guest)
  if (!isMode(mode)) throw new Error(`There is no permission mode "${mode}".`)
  // The clocks of two computers differ.
  if (typeof sent_at === 'number' && message.timestamp - sent_at >= LATE_MS)
    message.metadata = { created_at: new Date(sent_at).toISOString() }
  const { otid } = message
  if (again === true && otid) {
    if (loop.holds(otid)) return
    const stored = await call.runtime.store.activeMessages(loop.scope, LATEST)
    if (loop.holds(otid) || stored.some(known => known.role === 'user' && known.otid === otid)) return
  }
  await loop.take({ message, from: call.connection, guest: { mode, known: known === true, origin: record(origin) } })
}
