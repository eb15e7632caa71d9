import { useEffect, useLayoutEffect } from 'react'
import type { Bridge } from '../../bridge/bridge.ts'
import type { LongRequest } from '../../bridge/records/long-work.ts'
import { workKey } from '../store/long-work.ts'
import { useAppStore, useStoreApi } from '../store/use-app-store.tsx'

/**
 * Work that goes on without its screen, as that screen shows it: it finds it again with its progress, and shows its end
 * until it is closed. While it isn't `shown`, the end is told at the top of the window.
 */
export function useLongWork<Name extends LongRequest>(request: Name, agentId: string | null, shown = true) {
  const store = useStoreApi()
  const key = workKey({ request, agentId })
  const work = useAppStore(({ longWork }) => longWork[key])
  const end = work?.end

  useLayoutEffect(() => {
    if (shown && end) store.getState().seeWork(key)
  }, [store, key, shown, end])
  useEffect(() => {
    if (shown) return () => store.getState().forgetWork(key)
  }, [store, key, shown])

  return {
    running: work !== undefined && !end,
    name: work?.name,
    progress: end ? null : (work?.progress ?? null),
    value: end?.ok ? (end.value as Awaited<ReturnType<Bridge[Name]>>) : null,
    error: end && !end.ok ? end.error : null,
    reason: end && !end.ok ? end.reason : undefined,
    shownFor: work?.shownFor,
    /** Null when such work runs already. */
    run: (ask: () => Promise<unknown>, more: { name?: string; shownFor?: unknown } = {}) =>
      store.getState().runWork({ request, agentId, ...more }, ask),
    forget: () => store.getState().forgetWork(key),
  }
}
