import { useCallback, useEffect, useState } from 'react'
import type { BackupSettingsInfo } from '../../bridge/requests/backups.ts'
import type { BackupCompanion } from '../../bridge/requests/recovery.ts'
import { requestFailure } from '../store/request-failure.ts'
import { useBridge } from '../store/use-app-store.tsx'

/** Names the one action that runs in the whole tab. */
export type BusyKey =
  | 'folder'
  | 'newcode'
  | 'unlock'
  | 'pictures'
  | 'daily'
  | 'time'
  | 'keep'
  | 'backup'
  | 'restore'
  | `verify-${string}`
  | `preview-${string}`

export type Act = (key: BusyKey, request: () => Promise<unknown>) => Promise<void>

const MEASURED_AGAIN_MS = 2000

/** The tab shows what the main process last said, never a value that only the window has. */
export function useBackupFolder() {
  const bridge = useBridge()
  const [settings, setSettings] = useState<BackupSettingsInfo | null>(null)
  const [catalogue, setCatalogue] = useState<BackupCompanion[]>([])
  const [busy, setBusy] = useState<BusyKey | null>(null)
  const [error, setError] = useState<string | null>(null)

  const read = useCallback(async () => {
    try {
      const info = await bridge.getBackupSettings()
      setSettings(info)
      setCatalogue(info.ready ? await bridge.listBackupCompanions() : [])
    } catch (failure) {
      setError(requestFailure(failure))
    }
  }, [bridge])
  useEffect(() => void read(), [read])
  const isMeasuring = settings?.ready === true && settings.sizeOnDisk === null
  useEffect(() => {
    if (!isMeasuring) return
    const timer = setInterval(() => void bridge.getBackupSettings().then(setSettings, () => {}), MEASURED_AGAIN_MS)
    return () => clearInterval(timer)
  }, [bridge, isMeasuring])

  const act: Act = async (key, request) => {
    setBusy(key)
    setError(null)
    try {
      await request()
      await read()
    } catch (failure) {
      setError(requestFailure(failure))
    }
    setBusy(null)
  }

  return { settings, catalogue, busy, setBusy, error, read, act }
}
