import { useState } from 'react'
import { requestFailure } from '../store/request-failure.ts'

/** What a screen asked for: whether it is still under way, and why it failed. The next try begins without that. */
export function useWork() {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)

  async function run(work: () => Promise<unknown>): Promise<void> {
    setBusy(true)
    setError(null)
    try {
      await work()
    } catch (failure) {
      setError(requestFailure(failure))
    }
    setBusy(false)
  }

  return { busy, error, run }
}
