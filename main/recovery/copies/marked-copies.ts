// A copy carries a mark of its own, which other computers of the account see too. They have neither its fence nor its
// receipt: these lie where it was restored.
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import type { Locked } from '../../../bridge/records/agents.ts'
import { newestMessage } from '../../chat/history/message-pages.ts'
import type { Live } from '../../live/live.ts'
import type { RecoveryFences } from '../recovery-fences.ts'
import type { ReceiptStore } from './receipts.ts'

const MARK = /(^|-)recovery-inactive$/

interface RestoredCopy {
  source: string
  copy: string
  restoredAt: number
}

export class MarkedCopies {
  readonly #live: Live
  readonly #receipts: ReceiptStore
  /** By the receipt's id. */
  readonly #restored = new Map<string, RestoredCopy>()

  constructor(live: Live, receipts: ReceiptStore) {
    this.#live = live
    this.#receipts = receipts
  }

  /** Whether it is a copy that was restored elsewhere, or whose restore was cut off before it was done. */
  isForeign = (agentId: string): boolean => this.#isMarked(agentId) && !this.#restoredHere(agentId)

  /** Of a locked companion: what locks it. */
  whyLocked(agentId: string, fences: RecoveryFences): Locked {
    // A copy that was opened by hand may have handed over to one of its own.
    const hasSuccessor = this.#receipted().some(({ source, copy }) => source === agentId && !fences.isFenced(copy))
    if (hasSuccessor) return 'handed-over'
    if (this.#restoredHere(agentId)) return 'copy'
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
    for (const agentId of marked) {
      const restoredAt = this.#restoredHere(agentId)?.restoredAt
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

  #restoredHere(agentId: string): RestoredCopy | undefined {
    return this.#receipted().find(({ copy }) => copy === agentId)
  }

  /** A receipt may be long and never changes, so each is read once. */
  #receipted(): RestoredCopy[] {
    for (const id of this.#receipts.ids()) {
      if (this.#restored.has(id)) continue
      try {
        const { source, target, createdAt } = this.#receipts.get(id)
        this.#restored.set(id, { source: source.agentId, copy: target.agentId, restoredAt: Date.parse(createdAt) })
      } catch {
        // A damaged one tells of no copy.
      }
    }
    return [...this.#restored.values()]
  }
}
