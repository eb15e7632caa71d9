import { useAppStore, useBridge } from '../store/use-app-store.tsx'

/** Whether the application goes on when its window is closed: on macOS always, elsewhere only in the tray. */
export function useOutlivesWindow(): boolean {
  const isMac = useBridge().platform === 'darwin'
  return useAppStore(({ settings }) => isMac || settings?.closeToTray !== false)
}
