import type { SettingsUpdate } from '../../bridge/requests/settings.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { useWork } from '../ui/use-work.ts'

/** For controls that save at once. They go on showing what is stored, so a refused change is seen as none. */
export function useSave() {
  const saveSettings = useAppStore(state => state.saveSettings)
  const { error, run } = useWork()
  return { error, save: (update: SettingsUpdate) => void run(() => saveSettings(update)) }
}
