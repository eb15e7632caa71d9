import { useState } from 'react'
import { requestFailure } from '../../../store/request-failure.ts'
import { useBridge } from '../../../store/use-app-store.tsx'
import { imageToDataUrl, type PictureUse } from './picture-data-url.ts'

type LookAction = PictureUse | 'style'

/** Changes looks. What is shown follows from the store, which hears of every change. */
export function useLookActions() {
  const bridge = useBridge()
  /** The action that began last, while it runs. */
  const [busy, setBusy] = useState<LookAction | null>(null)
  const [error, setError] = useState<string | null>(null)

  async function run(key: LookAction, action: () => Promise<unknown>): Promise<void> {
    setBusy(key)
    setError(null)
    try {
      await action()
    } catch (failure) {
      setError(requestFailure(failure))
    } finally {
      setBusy(null)
    }
  }

  return {
    busy,
    error,
    run,
    /** `target` is a companion, or "me" for the person. */
    pick: (target: string, use: PictureUse, file: File) =>
      run(use, async () => bridge.setLookImage(target, use, await imageToDataUrl(file, use))),
    clear: (target: string, use: PictureUse) => run(use, () => bridge.clearLookImage(target, use)),
  }
}
