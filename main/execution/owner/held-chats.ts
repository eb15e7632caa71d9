// On Ruror Oviva a chat is held, which means that nothing is sent in it, while nobody knows whether its last message has
// arrived, or whether its reply goes on at another computer. Sent again, the message might be answered twice. The chat is
// free once its answer stands there, or it was seen idle twice, long enough apart: a single look may come before the message
// has begun to run.
import type { RuntimeScope } from '#letta-client'
import type { Timer } from '../../live/turn.ts'
import type { ExecutionFacts } from '../execution-base.ts'
import {
  FRESH_SNAPSHOT_MS,
  isFreshSnapshot,
  isQuiet,
  isUnowned,
  type RuntimeStatusReply,
  soleStatus,
} from './owner-evidence.ts'

const APART_MS = 120_000
const LOOK_MS = 5000

export class HeldChats {
  readonly #execution: ExecutionFacts
  readonly #look: (chatId: string) => Promise<unknown>
  /** When each chat was first seen idle, and with which hold. */
  readonly #idle = new Map<string, { hold: unknown; since: number }>()
  readonly #checks = new Map<string, Timer>()

  /** `look` reads afresh where a chat runs, and has what it reads observed here. */
  constructor(execution: ExecutionFacts, look: (chatId: string) => Promise<unknown>) {
    this.#execution = execution
    this.#look = look
  }

  /** Takes in what the service says of a chat, and frees it when that settles its hold. */
  observe(chatId: string, reply: RuntimeStatusReply, scope: RuntimeScope): void {
    const { live, states } = this.#execution
    // A send or reply that is still under way learns of its end itself.
    if (live.isSending(chatId)) return
    const hold = this.#holdOf(chatId)
    const now = live.clock.now()
    const entry = isFreshSnapshot(reply, now, FRESH_SNAPSHOT_MS) ? soleStatus(reply, scope) : null
    const turn = live.turns.get(chatId)
    if (turn && turn === hold && entry && isQuiet(entry)) void turn.endIfAnswered()
    // For a message that may have arrived it's enough that nothing runs: had it arrived, it would. A reply that may have
    // moved can still be taken up by whoever has the conversation.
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
      void (turn ?? live.destinationTurns.get(chatId))?.release()
    }
  }

  /** Has a held chat looked at again and again: the window may not ask by itself. */
  follow(chatId: string): void {
    const { live, states } = this.#execution
    const isUnfollowed = states.getExecutionState(chatId).pendingDelivery && !live.destinationTurns.has(chatId)
    if (!(this.#holdOf(chatId) || isUnfollowed) || this.#checks.has(chatId)) return
    const look = () => {
      this.#checks.delete(chatId)
      this.#look(chatId).catch(() => {})
    }
    this.#checks.set(chatId, live.clock.after(LOOK_MS, look))
  }

  /**
   * The id of the message or the turn that holds the chat. A message that the service has accepted doesn't count: its end
   * is read from the service under its own ids (`recoverDelivery`).
   */
  #holdOf(chatId: string): unknown {
    const { live, states } = this.#execution
    const { pendingDelivery: pending } = states.getExecutionState(chatId)
    if (pending) return pending.superRunId ? undefined : pending.clientMessageId
    const turn = live.turns.get(chatId)
    return turn?.handoffBlocked ? turn : undefined
  }
}
