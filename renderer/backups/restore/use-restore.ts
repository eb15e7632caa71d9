import { useCallback, useEffect, useState } from 'react'
import {
  nothingRestored,
  type RecoveryProgress,
  type RestorePlan,
  type RestoreResult,
} from '../../../bridge/records/recovery.ts'
import type { RecoveryCopyInfo } from '../../../bridge/requests/recovery.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import type { Act } from '../use-backup-folder.ts'

/** A companion's preview, its restore and the copies made of it. `act` is the panel's, which shows a failure. */
export function useRestore(agentId: string, act: Act) {
  const bridge = useBridge()
  const refreshAgents = useAppStore(state => state.refreshAgents)
  const [plan, setPlan] = useState<RestorePlan | null>(null)
  const [result, setResult] = useState<RestoreResult | null>(null)
  const [progress, setProgress] = useState<RecoveryProgress | null>(null)
  const [copies, setCopies] = useState<RecoveryCopyInfo[]>([])

  const readCopies = useCallback(
    () =>
      bridge.listRecoveryCopies().then(
        all => setCopies(all.filter(copy => copy.sourceAgentId === agentId)),
        // Those that are listed stay.
        () => {},
      ),
    [bridge, agentId],
  )
  useEffect(() => void readCopies(), [readCopies])
  useEffect(() => bridge.onEvent(event => event.type === 'recovery.progress' && setProgress(event)), [bridge])

  async function preview(snapshotId: string): Promise<void> {
    setPlan(null)
    setResult(null)
    setProgress(null)
    await act(`preview-${snapshotId}`, async () =>
      setPlan(await bridge.previewBackupRestore(agentId, snapshotId, { fallbacks: true })),
    )
    setProgress(null)
  }

  async function confirm(): Promise<void> {
    if (!plan || result || plan.blockers.length > 0) return
    setProgress(null)
    await act('restore', async () => setResult(await bridge.restoreBackupCopy(plan.token).catch(failedResult)))
    void readCopies()
    // Nothing else tells the window of the copy, finished or not.
    void refreshAgents()
  }

  return { plan, result, progress, copies, readCopies, preview, confirm, close: () => setPlan(null) }
}

const failedResult = (failure: unknown): RestoreResult => ({ ...nothingRestored(), error: requestFailure(failure) })
