import { useState } from 'react'
import { requestFailure } from '../store/request-failure.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { useReading } from '../ui/use-reading.ts'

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
  const [busy, setBusy] = useState<BusyKey | null>(null)
  const [error, setError] = useState<string | null>(null)
  const folder = useReading('folder', bridge.getBackupSettings, {
    alsoOffline: true,
    everyMs: folder => (folder?.ready && folder.sizeOnDisk === null ? MEASURED_AGAIN_MS : null),
  })
  const settings = folder.value
  // Those of another folder aren't to be seen in this one.
  const companions = useReading(settings?.ready ? settings.folder : null, bridge.listBackupCompanions, {
    alsoOffline: true,
  })
  const read = () => Promise.all([folder.read(), companions.read()])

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

  return {
    settings,
    catalogue: companions.value ?? [],
    busy,
    setBusy,
    error: error ?? folder.error ?? companions.error,
    read,
    act,
  }
}
