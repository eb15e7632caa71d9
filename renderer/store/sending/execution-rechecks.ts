import type { StoreTools } from '../store-tools.ts'
import { isReady, waitsOnlyOnExecution } from './queue-holds.ts'

const GATE_RECHECK_DELAYS_MS = [5000, 10_000, 20_000, 40_000, 60_000]

interface Series {
  asked: number
  /** A check is due or on its way. */
  busy: boolean
  cancel(): void
}

/**
 * Gives what begins a series of looks at a chat whose queue waits only on where it runs. What a look finds sends
 * the queue on by itself.
 */
export function executionRechecks({ get, chat, clock }: StoreTools): (conversationId: string) => void {
  const all = new Map<string, Series>()
  const waits = (id: string) => waitsOnlyOnExecution(chat(id), isReady(get()))

  function end(id: string) {
    all.get(id)?.cancel()
    all.delete(id)
  }

  function goOn(id: string, series: Series) {
    const wait = GATE_RECHECK_DELAYS_MS[series.asked]
    if (wait === undefined) return
    series.busy = true
    series.cancel = clock.after(wait, async () => {
      if (!waits(id)) return end(id)
      series.asked += 1
      await get().refreshExecution(id, { background: true })
      series.busy = false
      if (all.get(id) !== series) return
      if (waits(id)) goOn(id, series)
      else end(id)
    })
  }

  return id => {
    if (!waits(id)) return end(id)
    if (all.get(id)?.busy) return
    const series: Series = { asked: 0, busy: false, cancel() {} }
    all.set(id, series)
    goOn(id, series)
  }
}
