import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../button.tsx'

/** Leads to the backups, also out of the companion's settings. */
export function OpenBackups() {
  const openSettings = useAppStore(state => state.openSettings)
  const setAgentSettingsOpen = useAppStore(state => state.setAgentSettingsOpen)
  function open() {
    setAgentSettingsOpen(false)
    openSettings('backups')
  }
  return (
    <Button small onClick={open}>
      Open Backups
    </Button>
  )
}
