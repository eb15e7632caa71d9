import { useState } from 'react'
import { requestFailure } from '../store/request-failure.ts'

/** What a screen asked for: whether it is still under way, and why it failed. The next try begins without that. */
export function useWork() {
  const { busy, run, ...outcome } = useNamedWork<'work'>()
  return { busy: busy !== null, run: (work: () => Promise<unknown>) => run('work', work), ...outcome }
}

/** The same for a screen that asks for several things: `busy` names the one that began last, while it runs. */
export function useNamedWork<Name extends string>() {
  const [busy, setBusy] = useState<Name | null>(null)
  const [error, setError] = useState<string | null>(null)

  async function run(name: Name, work: () => Promise<unknown>): Promise<void> {
    setBusy(name)
    setError(null)
    try {
      await work()
    } catch (failure) {
      setError(requestFailure(failure))
    }
    setBusy(null)
  }

  return { busy, error, run, clearError: () => setError(null) }
}
