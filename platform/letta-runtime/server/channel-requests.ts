// What the channel gateway asks beside the ordinary requests.
import { fieldsOf } from '../../../ground/is-record.ts'
import { BUSY_ELSEWHERE } from '../channel-reminder.ts'
import type { ChannelCallResult, ChannelOffer, Guest } from '../protocol/requests.ts'
import type { Call, Handlers } from '../requests.ts'
import type { UserMessage } from '../store/store.ts'
import { isMode } from '../turns/calls/permissions.ts'
import type { ChatLoop } from '../turns/chat-loop.ts'
import { LATEST } from '../turns/closing-off.ts'
import type { Outcome } from '../turns/input.ts'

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

/** So long a guest waits for a reply that itself waits for the person, before they are told. */
const PATIENT_MS = 20_000
const LOOK_MS = 2_000

/** A gateway that was cut off doesn't know whether its message arrived, and sends it again: it counts once. */
export async function takeFromGuest(call: Call, loop: ChatLoop, message: UserMessage): Promise<void> {
  const { guest, again, sent_at } = fieldsOf(call.frame.payload)
  const { mode, known, origin } = fieldsOf(guest)
  if (!isMode(mode)) throw new Error(`There is no permission mode "${mode}".`)
  // The clocks of two computers differ.
  if (typeof sent_at === 'number' && message.timestamp - sent_at >= LATE_MS)
    message.metadata = { created_at: new Date(sent_at).toISOString() }
  const { otid } = message
  const about = { agent_id: loop.scope.agent_id, origin: fieldsOf(origin) }
  const tell = (state: 'waits' | 'done' | 'unanswered') => call.runtime.channelTool.tellOf({ ...about, state })
  const isKnown = again === true && otid !== undefined
  if (isKnown && loop.holds(otid)) return
  // The account lets one place at a time work in a chat. Asked first, since it may be so for hours and the chat is long.
  if (await call.runtime.store.isBusyElsewhere?.(loop.scope).catch(() => false)) throw new Error(BUSY_ELSEWHERE)
  if (isKnown) {
    const stored = await call.runtime.store.activeMessages(loop.scope, LATEST)
    if (loop.holds(otid)) return
    if (stored.some(known => known.role === 'user' && known.otid === otid)) return tell('unanswered')
  }
  let waits = 0
  const watch = setInterval(() => {
    // Their own turns never ask the person, so it is another's that holds them up.
    const isPersonAsked = loop.approvals.size > 0 || loop.clientTools.isAsking
    waits = isPersonAsked && !loop.answers(otid) ? waits + LOOK_MS : 0
    if (waits >= PATIENT_MS) {
      clearInterval(watch)
      tell('waits')
    }
  }, LOOK_MS).unref()
  const ended = Promise.withResolvers<Outcome>()
  const guestOf = { mode, known: known === true, origin: about.origin }
  try {
    await loop.take({
      message,
      from: call.connection,
      client: call.connection.client,
      guest: guestOf,
      done: ended.resolve,
    })
  } catch (error) {
    // The gateway keeps it and sends it again.
    clearInterval(watch)
    throw error
  }
  void ended.promise.then(({ stopReason }) => {
    clearInterval(watch)
    tell(stopReason === 'end_turn' ? 'done' : 'unanswered')
  })
}
