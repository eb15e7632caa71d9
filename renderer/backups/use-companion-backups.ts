/*
 * Keeps the state of one companion's backup panel and runs its actions. Backups, checks and
 * restores go through `act`, which marks the action as running both in the tab and in this panel,
 * and turns a failure into a message. Snapshots are read again after a backup, while progress
 * arrives separately, as events of the bridge.
 */
import { useEffect, useState } from 'react'
import type { BackupCheck } from '../../bridge/requests/backups.ts'
import { requestFailure } from '../store/request-failure.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { useReading } from '../ui/use-reading.ts'
import { useRestore } from './restore/use-restore.ts'
import type { BusyKey } from './use-backup-folder.ts'

export interface PanelLinks {
  agentId: string
  /** Has the tab read its state again. */
  onChanged(): void
  setBusy(key: BusyKey | null): void
}

export function useCompanionBackups({ agentId, onChanged, setBusy }: PanelLinks) {
  const bridge = useBridge()
  const backups = useReading(agentId, () => bridge.listBackups(agentId), { alsoOffline: true })
  const [verified, setVerified] = useState<Record<string, BackupCheck>>({})
  const [progress, setProgress] = useState<{ done: number; total: number; what: string } | null>(null)
  /** The running action, when it was this panel that began it. */
  const [own, setOwn] = useState<BusyKey | null>(null)
  const [error, setError] = useState<string | null>(null)

  // The effect hands what `onEvent` returns to React as its cleanup, so another `agentId` ends
  // this subscription before the next one begins.
  useEffect(
    () => bridge.onEvent(event => event.type === 'backup.progress' && event.agentId === agentId && setProgress(event)),
    [bridge, agentId],
  )

  async function act(key: BusyKey, work: () => Promise<unknown>): Promise<void> {
    setBusy(key)
    setOwn(key)
    // The failure is caught here, so the two resets below run after a failed request too.
    await work().catch(failure => setError(requestFailure(failure)))
    setOwn(null)
    setBusy(null)
  }

  const restore = useRestore(agentId, (key, work) => {
    setError(null)
    return act(key, work)
  })

  async function backUp(full: boolean): Promise<void> {
    setError(null)
    setProgress(null)
    await act('backup', async () => {
      await bridge.backUpNow(agentId, full)
      await Promise.all([backups.read(), restore.readCopies()])
      onChanged()
    })
    setProgress(null)
  }

  const check = (id: string) =>
    act(`verify-${id}`, async () => {
      const result = await bridge.verifyBackup(agentId, id)
      // Built from the state at that moment, so the results of other snapshots stay.
      setVerified(known => ({ ...known, [id]: result }))
    })

  return { snapshots: backups.value, verified, progress, own, error: error ?? backups.error, backUp, check, restore }
}
