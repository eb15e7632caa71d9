import type { StoreTools } from '../store-tools.ts'
import { isReady, waitsOnlyOnExecution } from './queue-holds.ts'

const FIRST_LOOK_MS = 5000
const SLOWEST_LOOK_MS = 60_000

/**
 * Gives what has a chat looked at, ever more slowly, for as long as its queue waits only on where it runs. What a look
 * finds sends the queue on by itself.
 */
export function executionRechecks({ get, chat, clock }: StoreTools): (conversationId: string) => void {
  /** What ends the looks at each chat. */
  const all = new Map<string, () => void>()
  const waits = (id: string) => waitsOnlyOnExecution(chat(id), isReady(get()))

  function end(id: string) {
    all.get(id)?.()
    all.delete(id)
  }

  function lookAfter(id: string, wait: number) {
    const cancel = clock.after(wait, async () => {
      if (waits(id)) await get().refreshExecution(id, { background: true })
      if (all.get(id) !== cancel) return
      if (waits(id)) lookAfter(id, Math.min(wait * 2, SLOWEST_LOOK_MS))
      else end(id)
    })
    all.set(id, cancel)
  }

  return id => {
    if (!waits(id)) end(id)
    else if (!all.has(id)) lookAfter(id, FIRST_LOOK_MS)
  }
}
