import { useEffect, useEffectEvent, useState } from 'react'
import type { GptResetCredit, GptResetOutcome, GptUsageView } from '../../../bridge/records/plan-usage.ts'
import { refusalOf, requestFailure } from '../../store/request-failure.ts'
import { useBridge } from '../../store/use-app-store.tsx'

const TICK_MS = 60_000

interface Known {
  view: GptUsageView | null
  /** Of the last read or spend. */
  error: string | null
  busy: boolean
  spending: boolean
  /** What came of the last spend. */
  notice: Pick<GptResetOutcome, 'tone' | 'message'> | null
  /** A spend failed since the last read: the view may offer a reset that is gone, or be an earlier connection's. */
  isInDoubt: boolean
  /** For "in 5 minutes", which moves on without a read. */
  now: number
}

export interface UsageState extends Known {
  refresh(): void
  spend(reset: GptResetCredit): void
}

/** Reads once it is `enabled`, and then only when asked to. Its holder is made anew for another connection. */
export function useGptUsage(enabled: boolean): UsageState {
  const bridge = useBridge()
  const [known, setKnown] = useState<Known>(() => ({
    view: null,
    error: null,
    busy: true,
    spending: false,
    notice: null,
    isInDoubt: false,
    now: Date.now(),
  }))
  const change = (part: Partial<Known>) => setKnown(before => ({ ...before, ...part }))

  async function read(refresh: boolean): Promise<void> {
    change({ busy: true, error: null })
    try {
      change({ view: await bridge.getGptUsage(refresh), isInDoubt: false, now: Date.now(), busy: false })
    } catch (failure) {
      change({ error: requestFailure(failure), busy: false })
    }
  }

  async function spend({ id: resetId }: GptResetCredit): Promise<void> {
    const providerName = known.view?.source.providerName
    const token = known.view?.token
    if (!providerName || !token) return
    change({ spending: true, notice: null, error: null })
    try {
      // biome-ignore lint/correctness/useHookAtTopLevel: it is a request, and only named like a hook
      const { view, tone, message } = await bridge.useGptReset({
        providerName,
        resetId,
        token,
        confirm: 'use-one-reset',
      })
      change({ view, notice: { tone, message }, now: Date.now(), spending: false })
    } catch (failure) {
      const { message, outcome } = refusalOf(failure)
      change({ error: message, isInDoubt: outcome === 'unknown', spending: false })
    }
  }

  const begin = useEffectEvent(() => {
    void read(false)
    const timer = setInterval(() => change({ now: Date.now() }), TICK_MS)
    return () => clearInterval(timer)
  })
  useEffect(() => (enabled ? begin() : undefined), [enabled])

  return { ...known, refresh: () => void read(true), spend }
}
