// One chat's follow-ups as the panel has them. One operation runs at a time, and each that succeeds loads them anew.
import { useCallback, useEffect, useRef, useState } from 'react'
import { DEFAULT_FOLLOWUP_POLICY, type FollowupPolicy, type FollowupsView } from '../../bridge/records/followups.ts'
import { requestFailure } from '../store/request-failure.ts'
import { useBridge } from '../store/use-app-store.tsx'

export type Followups = ReturnType<typeof useFollowups>

export function useFollowups(agentId: string, chatId: string) {
  const bridge = useBridge()
  const [view, setView] = useState<FollowupsView | null>(null)
  /** As it stands in the form. */
  const [policy, setPolicy] = useState<FollowupPolicy>(DEFAULT_FOLLOWUP_POLICY)
  const [acknowledgedFor, acknowledge] = useState<string | null>(null)
  const [managing, setManaging] = useState(false)
  const [busy, setBusy] = useState(true)
  const [error, setError] = useState<string | null>(null)
  const isLocked = useRef(false)
  const isShown = useRef(false)

  const run = useCallback(
    async (work?: () => Promise<unknown>) => {
      if (isLocked.current) return
      isLocked.current = true
      setBusy(true)
      setError(null)
      try {
        if (work) await work()
        if (!isShown.current) return
        const loaded = await bridge.getFollowups(agentId, chatId)
        setView(loaded)
        setPolicy(loaded.policy)
        acknowledge(null)
        if (!loaded.policy.enabled) setManaging(true)
      } catch (failure) {
        setError(requestFailure(failure))
      } finally {
        isLocked.current = false
        setBusy(false)
      }
    },
    [bridge, agentId, chatId],
  )

  useEffect(() => {
    isShown.current = true
    void run()
    return () => {
      isShown.current = false
    }
  }, [run])

  return {
    agentId,
    chatId,
    view,
    policy,
    setPolicy,
    acknowledgedFor,
    acknowledge,
    managing,
    setManaging,
    busy,
    error,
    run,
  }
}
