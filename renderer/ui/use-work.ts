import { useState } from 'react'
import { requestFailure } from '../store/request-failure.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { useIsShown } from './use-is-shown.ts'

interface WorkOptions {
  /** A failure after the screen was closed is a notice: the person believes that it was saved. */
  toldLater?: boolean
}

/** What a screen asked for: whether it is still under way, and why it failed. The next try begins without that. */
export function useWork(options?: WorkOptions) {
  const { busy, run, ...outcome } = useNamedWork<'work'>(options)
  return { busy: busy !== null, run: (work: () => Promise<unknown>) => run('work', work), ...outcome }
}

/** The same for a screen that asks for several things: `busy` names the one that began last, while it runs. */
export function useNamedWork<Name extends string>({ toldLater = false }: WorkOptions = {}) {
  const setNotice = useAppStore(state => state.setNotice)
  const isShown = useIsShown()
  const [busy, setBusy] = useState<Name | null>(null)
  const [error, setError] = useState<string | null>(null)

  async function run(name: Name, work: () => Promise<unknown>): Promise<void> {
    setBusy(name)
    setError(null)
    try {
      await work()
    } catch (failure) {
      if (toldLater && !isShown()) setNotice(`That wasn't saved: ${requestFailure(failure)}`)
      setError(requestFailure(failure))
    }
    setBusy(null)
  }

  return { busy, error, run, clearError: () => setError(null) }
}
