// A copy carries a mark of its own, which other computers of the account see too. They have neither its fence nor its
// receipt: these lie where it was restored.
import type { Live } from '../../live/live.ts'
import type { RecoveryFences } from '../recovery-fences.ts'
import type { ReceiptStore } from './receipts.ts'

const MARK = /(^|-)recovery-inactive$/

export class MarkedCopies {
  readonly #live: Pick<Live, 'agentTags' | 'connection'>
  readonly #receipts: ReceiptStore

  constructor(live: Pick<Live, 'agentTags' | 'connection'>, receipts: ReceiptStore) {
    this.#live = live
    this.#receipts = receipts
  }

  /** Whether it is a copy that was restored elsewhere, or whose restore was cut off before it was done. */
  isForeign = (agentId: string): boolean => this.#isMarked(agentId) && !this.#restoredHere().has(agentId)

  /** A copy that has taken over is a companion like any other: nobody else needs to lock it any more. */
  async unmarkFreed(fences: RecoveryFences): Promise<void> {
    const marked = [...this.#live.agentTags.keys()].filter(agentId => this.#isMarked(agentId))
    if (marked.length === 0) return
    const here = this.#restoredHere()
    for (const agentId of marked) {
      if (!here.has(agentId) || fences.isFenced(agentId)) continue
      const tags = this.#live.agentTags.get(agentId)!.filter(tag => !MARK.test(tag))
      const client = await this.#live.connection.ensureClient()
      await client.agents.update(agentId, { tags })
      this.#live.agentTags.set(agentId, tags)
    }
  }

  #isMarked(agentId: string): boolean {
    return this.#live.agentTags.get(agentId)?.some(tag => MARK.test(tag)) ?? false
  }

  #restoredHere(): Set<string> {
    const targets = this.#receipts.ids().flatMap(id => {
      try {
        return this.#receipts.get(id).target.agentId
      } catch {
        return []
      }
    })
    return new Set(targets)
  }
}
