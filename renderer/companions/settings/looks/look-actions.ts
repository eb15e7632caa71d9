import { useBridge } from '../../../store/use-app-store.tsx'
import { useNamedWork } from '../../../ui/use-work.ts'
import { imageToDataUrl, type PictureUse } from './picture-data-url.ts'

type LookAction = PictureUse | 'style'

/** Changes looks. What is shown follows from the store, which hears of every change. */
export function useLookActions() {
  const bridge = useBridge()
  const { busy, error, run } = useNamedWork<LookAction>()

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
