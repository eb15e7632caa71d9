// A copy carries a mark of its own, which other computers of the account see too. They have neither its fence nor its
// receipt: these lie where it was restored.
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import type { Locked } from '../../../bridge/records/agents.ts'
import { newestMessage } from '../../chat/history/message-pages.ts'
import type { Live } from '../../live/live.ts'
import type { RecoveryFences } from '../recovery-fences.ts'
import type { ReceiptStore } from './receipts.ts'

const MARK = /(^|-)recovery-inactive$/

export class MarkedCopies {
  readonly #live: Live
  readonly #receipts: ReceiptStore
  /** By the receipt's id: the copy, and when it was made. */
  readonly #restored = new Map<string, readonly [agentId: string, restoredAt: number]>()

  constructor(live: Live, receipts: ReceiptStore) {
    this.#live = live
    this.#receipts = receipts
  }

  /** Whether it is a copy that was restored elsewhere, or whose restore was cut off before it was done. */
  isForeign = (agentId: string): boolean => this.#isMarked(agentId) && !this.#restoredHere().has(agentId)

  /** Of a locked companion: what locks it. */
  whyLocked(agentId: string, fences: RecoveryFences): Locked {
    if (this.#restoredHere().has(agentId)) return 'copy'
    if (!this.#isMarked(agentId)) return 'handed-over'
    // Companions of this computer are nobody else's, so no other computer can have restored it.
    const isOurs = fences.isFenced(agentId) || this.#live.settings.getConnectionConfig().backend === 'local'
    return isOurs ? 'unfinished' : 'elsewhere'
  }

  /**
   * A copy that has taken over is a companion like any other: nobody else needs to lock it any more. Before anything was
   * said there, the handover can be taken back, which a change of the copy would forbid.
   */
  async unmarkFreed(fences: RecoveryFences): Promise<void> {
    const marked = [...this.#live.agentTags.keys()].filter(agentId => this.#isMarked(agentId))
    if (marked.length === 0) return
    const here = this.#restoredHere()
    for (const agentId of marked) {
      const restoredAt = here.get(agentId)
      if (restoredAt === undefined || fences.isFenced(agentId)) continue
      if (!(await this.#hasSpokenSince(agentId, restoredAt))) continue
      const tags = this.#live.agentTags.get(agentId)!.filter(tag => !MARK.test(tag))
      const client = await this.#live.connection.ensureClient()
      await client.agents.update(agentId, { tags })
      this.#live.agentTags.set(agentId, tags)
    }
  }

  #isMarked(agentId: string): boolean {
    return this.#live.agentTags.get(agentId)?.some(tag => MARK.test(tag)) ?? false
  }

  async #hasSpokenSince(agentId: string, time: number): Promise<boolean> {
    const { conversations } = await this.#live.connection.ensureClient()
    const [latest] = await conversations.list({ agentId, order: 'desc', limit: 1 })
    const newest = await newestMessage(this.#live, mainChatId(agentId))
    return [latest?.last_message_at, newest?.date, newest?.created_at].some(date => Date.parse(date ?? '') > time)
  }

  /** When each was restored. A receipt may be long and never changes, so each is read once. */
  #restoredHere(): Map<string, number> {
    for (const id of this.#receipts.ids()) {
      if (this.#restored.has(id)) continue
      try {
        const { target, createdAt } = this.#receipts.get(id)
        this.#restored.set(id, [target.agentId, Date.parse(createdAt)])
      } catch {
        // A damaged one tells of no copy.
      }
    }
    return new Map(this.#restored.values())
  }
}
