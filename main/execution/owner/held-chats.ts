// On Ruror Oviva a chat is held while its last message may have arrived or its reply may go on elsewhere. Nothing is sent
// again meanwhile. The chat is free once it was seen idle twice, long enough apart.
import type { RuntimeScope } from '#letta-client'
import type { Timer } from '../../live/turn.ts'
import { isFreshSnapshot, isQuiet, isUnowned, type RuntimeStatusReply, soleStatus } from './owner-evidence.ts'
import type { Places } from './owner-routing.ts'

const APART_MS = 120_000
const LOOK_MS = 30_000
const FRESH_MS = 30_000

export class HeldChats {
  readonly #places: Places
  readonly #look: (chatId: string) => Promise<unknown>
  /** When each chat was first seen idle, and with which hold. */
  readonly #idle = new Map<string, { hold: unknown; since: number }>()
  readonly #checks = new Map<string, Timer>()

  /** `look` reads afresh where a chat runs, and has what it reads observed here. */
  constructor(places: Places, look: (chatId: string) => Promise<unknown>) {
    this.#places = places
    this.#look = look
  }

  /** Takes in what the service says of a chat, and frees it when that settles its hold. */
  observe(chatId: string, reply: RuntimeStatusReply, scope: RuntimeScope): void {
    const { live, states } = this.#places
    // A send that is alive finds out by itself.
    if (live.isSending(chatId)) return
    const hold = this.#holdOf(chatId)
    const now = live.clock.now()
    const entry = isFreshSnapshot(reply, now, FRESH_MS) ? soleStatus(reply, scope) : null
    // A message would have run by now, whoever holds the conversation. A reply may go on with its holder.
    const isFree = entry && (typeof hold === 'string' ? isQuiet(entry) : isUnowned(entry))
    const seen = this.#idle.get(chatId)
    if (!hold || !isFree) {
      this.#idle.delete(chatId)
    } else if (seen?.hold !== hold) {
      this.#idle.set(chatId, { hold, since: now })
    } else if (now - seen.since >= APART_MS) {
      // When that can't be saved, the next look tries again.
      if (states.getExecutionState(chatId).pendingDelivery) states.completeExecutionDelivery(chatId)
      this.#idle.delete(chatId)
      console.log(`[turn] ${chatId}: no longer held; nothing runs there any more`)
      void (live.turns.get(chatId) ?? live.destinationTurns.get(chatId))?.release()
    }
  }

  /** Has a held chat looked at again and again: the window may not ask by itself. */
  follow(chatId: string): void {
    const { live, states } = this.#places
    const isUnfollowed = states.getExecutionState(chatId).pendingDelivery && !live.destinationTurns.has(chatId)
    if (!(this.#holdOf(chatId) || isUnfollowed) || this.#checks.has(chatId)) return
    const look = () => {
      this.#checks.delete(chatId)
      this.#look(chatId).catch(() => {})
    }
    this.#checks.set(chatId, live.clock.after(LOOK_MS, look))
  }

  /** What holds the chat, a message's id or a turn; a message that the service has accepted is followed by its own ids. */
  #holdOf(chatId: string): unknown {
    const { live, states } = this.#places
    const { pendingDelivery: pending } = states.getExecutionState(chatId)
    if (pending) return pending.superRunId ? undefined : pending.clientMessageId
    const turn = live.turns.get(chatId)
    return turn?.handoffBlocked ? turn : undefined
  }
}
