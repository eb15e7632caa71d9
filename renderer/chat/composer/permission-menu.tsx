/*
 * Shows the application's permission mode on a toolbar chip and saves another one when it is
 * picked. The mode is read from the settings in the store and no copy is kept here, so the chip
 * and the marked row follow those settings.
 */
import type { SettingsView } from '../../../bridge/records/settings.ts'
import { messageOf } from '../../../ground/message-of.ts'
import { useAppStore, useStoreApi } from '../../store/use-app-store.tsx'
import { ShieldIcon } from '../../ui/icons.tsx'
import { MenuItem } from '../../ui/overlays/menu.tsx'
import { ToolbarChip, ToolbarMenu } from './toolbar-chip.tsx'

type Mode = SettingsView['permissionMode']

/**
 * The order here is the order of the rows in the menu.
 */
const MODES: { mode: Mode; label: string; detail: string }[] = [
  { mode: 'standard', label: 'Ask first', detail: 'Asks before running commands or editing files' },
  { mode: 'acceptEdits', label: 'Accept edits', detail: 'Edits files freely, asks before commands' },
  { mode: 'unrestricted', label: 'YOLO', detail: 'Runs everything without asking' },
]

/** What companions may do without asking: one choice for the whole application. */
export function PermissionMenu() {
  const store = useStoreApi()
  // Until the settings are there, the mode is taken as the one that asks first.
  const mode = useAppStore(({ settings }) => settings?.permissionMode ?? 'standard')
  const known = MODES.find(one => one.mode === mode)
  // A mode that isn't in the table is shown by its raw value with a general tooltip, and no row is
  // marked as chosen.
  const label = known?.label ?? mode
  const unrestricted = mode === 'unrestricted'

  // Saves this one setting alone. If the saving fails, the reason becomes a notice.
  function choose(permissionMode: Mode) {
    const { saveSettings, setNotice } = store.getState()
    saveSettings({ permissionMode }).catch(error => setNotice(messageOf(error)))
  }

  // The chip grows with what is allowed: "standard" shows only the shield, "acceptEdits" adds
  // "Accept edits", and "unrestricted" shows "YOLO !" in the warning colour. The label for screen
  // readers names the mode in each case.
  return (
    <ToolbarMenu
      button={
        <ToolbarChip
          label={`Permissions: ${label}`}
          tooltip={`${label}: ${known?.detail ?? 'What the agent may do without asking'}`}
          className={unrestricted ? 'text-warn' : ''}
        >
          <ShieldIcon />
          {mode !== 'standard' && label}
          {unrestricted && ' !'}
        </ToolbarChip>
      }
    >
      {MODES.map(one => (
        <MenuItem key={one.mode} chosen={one.mode === mode} detail={one.detail} onSelect={() => choose(one.mode)}>
          {one.label}
        </MenuItem>
      ))}
    </ToolbarMenu>
  )
}
