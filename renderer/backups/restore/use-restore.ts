/*
 * Holds the state of one companion's restore: `preview` fetches a plan, `confirm` runs it and
 * `close` drops it. The run is kept by `useLongWork` together with the plan it was started for, so
 * a view that mounts again can take up both. The result is derived from that work and not stored
 * here, and an error becomes a `RestoreResult` too, so the panel has one shape to draw.
 */
import { useEffect, useState } from 'react'
import {
  madeNothing,
  nothingRestored,
  type RecoveryProgress,
  type RestorePlan,
  type RestoreResult,
} from '../../../bridge/records/recovery.ts'
import type { RefusalReason } from '../../../bridge/refusal.ts'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { useLongWork } from '../../ui/use-long-work.ts'
import { useReading } from '../../ui/use-reading.ts'
import type { Act } from '../use-backup-folder.ts'

/** A companion's preview, its restore and the copies made of it. `act` is the panel's, which shows a failure. */
export function useRestore(agentId: string, act: Act) {
  const bridge = useBridge()
  const refreshAgents = useAppStore(state => state.refreshAgents)
  const restoring = useLongWork('restoreBackupCopy', null)
  // Who has left the tab meanwhile finds the restore again with its preview.
  const begun = restoring.shownFor as RestorePlan | undefined
  // The run that is kept may belong to another companion. Its plan, its result and the right to
  // forget it all depend on this test.
  const isOurs = begun?.sourceAgentId === agentId
  // The run is consulted on the first render only; afterwards `preview` and `close` set the plan.
  const [plan, setPlan] = useState<RestorePlan | null>(isOurs ? begun : null)
  const result = isOurs ? resultOf(restoring) : null
  const [progress, setProgress] = useState<RecoveryProgress | null>(null)
  const copies = useReading('copies', bridge.listRecoveryCopies, { alsoOffline: true })

  // What `onEvent` returns goes to React as the effect's cleanup, so it has to be the function
  // that unsubscribes.
  useEffect(() => bridge.onEvent(event => event.type === 'recovery.progress' && setProgress(event)), [bridge])

  // Drops the old plan and result first. The new plan is set only if the call succeeds, so a
  // failed preview leaves nothing to confirm.
  async function preview(snapshotId: string): Promise<void> {
    setPlan(null)
    if (isOurs) restoring.forget()
    setProgress(null)
    await act(`preview-${snapshotId}`, async () =>
      setPlan(await bridge.previewBackupRestore(agentId, snapshotId, { fallbacks: true })),
    )
    setProgress(null)
  }

  async function confirm(): Promise<void> {
    if (!plan || (result && !madeNothing(result)) || plan.blockers.length > 0) return
    // Only fetches a fresh plan; the person has to confirm that one separately.
    if (result && needsNewPreview(result)) return preview(plan.snapshotId)
    setProgress(null)
    await act('restore', async () => {
      // The plan travels with the run as `shownFor`, which is where `begun` comes from after a
      // remount.
      const end = await restoring.run(() => bridge.restoreBackupCopy(plan.token), { shownFor: plan })
      if (!end) throw new Error('Another restore is under way. Wait for that to finish.')
    })
    void copies.read()
    // Nothing else tells the window of the copy, finished or not.
    void refreshAgents()
  }

  function close(): void {
    setPlan(null)
    if (isOurs) restoring.forget()
  }

  // While the run lasts, its own progress goes before the last event, and is given the phase that
  // the preview looks for.
  const underWay = isOurs && restoring.running
  return {
    plan,
    result,
    isRestoring: underWay,
    progress:
      underWay && restoring.progress ? ({ phase: 'restore', ...restoring.progress } as RecoveryProgress) : progress,
    copies: copies.value?.filter(copy => copy.sourceAgentId === agentId) ?? [],
    readCopies: copies.read,
    preview,
    confirm,
    close,
  }
}

/** The preview was too old, or no longer true. */
export const needsNewPreview = ({ reason }: RestoreResult) => reason === 'preview-again'

interface Ended {
  value: RestoreResult | null
  error: string | null
  reason: RefusalReason | undefined
}

/**
 * An error goes before any value. The reason is carried along because `needsNewPreview` reads it;
 * null means that no run has ended.
 */
const resultOf = ({ value, error, reason }: Ended): RestoreResult | null =>
  error === null ? value : { ...nothingRestored(), error, reason }
