/*
 * Shows the choices for pictures, the daily backup, its time and the days to keep, and sends each
 * change by itself as a partial update. Saves go through the `act` handed in, under a key that
 * names the control at work, and the controls are off while anything in the tab is busy. The time
 * and the number are typed, so a field keeps them as a draft until they are settled and then shows
 * the stored value again.
 */
import { type ComponentProps, useState } from 'react'
import type { BackupSettingsInfo, BackupSettingsUpdate } from '../../bridge/requests/backups.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { Field } from '../ui/forms/field.tsx'
import { Switch } from '../ui/forms/switch.tsx'
import type { Act, BusyKey } from './use-backup-folder.ts'

interface OptionsProps {
  settings: BackupSettingsInfo
  busy: BusyKey | null
  act: Act
}

/**
 * An empty, zero or unreadable entry becomes 30 through `||`; the rest is held within 1 to 3650,
 * so "5000" gives 3650 and "-2" gives 1. Fractions aren't rounded.
 */
const daysToKeep = (typed: string) => Math.min(3650, Math.max(1, Number(typed) || 30))

export function BackupOptions({ settings, busy, act }: OptionsProps) {
  const bridge = useBridge()
  const disabled = busy !== null
  const save = (key: BusyKey, update: BackupSettingsUpdate) => act(key, () => bridge.updateBackupSettings(update))
  return (
    <div className="flex flex-col divide-y divide-line border-line border-y">
      <Switch
        label="Include pictures"
        hint="Photos sent and images made, stored once each. Off keeps the backup small; each left-out picture is noted."
        checked={settings.includePictures}
        disabled={disabled}
        onChange={includePictures => save('pictures', { includePictures })}
      />
      <div>
        <Switch
          label="Back up every day"
          hint="While Tallowmere is running. If it was closed at the time, the backup runs when it's next open."
          checked={settings.daily}
          disabled={disabled}
          onChange={daily => save('daily', { daily })}
        />
        {settings.daily && (
          <div className="flex flex-wrap items-center gap-2 pb-3">
            at
            <SettledField
              type="time"
              label="Daily backup time"
              stored={settings.dailyAt}
              disabled={disabled}
              onSettled={async dailyAt => dailyAt && (await save('time', { dailyAt }))}
            />
            <span className="flex items-center gap-2">
              keep
              <SettledField
                type="number"
                label="Days of backups to keep"
                min={1}
                max={3650}
                className="w-24"
                stored={String(settings.keepDays)}
                disabled={disabled}
                onSettled={typed => save('keep', { keepDays: daysToKeep(typed) })}
              />
              days of backups
            </span>
          </div>
        )}
      </div>
    </div>
  )
}

interface SettledFieldProps extends ComponentProps<typeof Field> {
  stored: string
  onSettled(typed: string): Promise<unknown>
}

/** Sends its value once it's left or Enter is pressed: the "1" of a half-typed "14" would cost two weeks of backups. */
function SettledField({ stored, onSettled, disabled, ...props }: SettledFieldProps) {
  // Null means that there is no draft and the stored value shows. An emptied field is a draft too,
  // hence `??` and not `||` below.
  const [typed, setTyped] = useState<string | null>(null)
  /** A disabled field would lose the keyboard, and the person with it their place. */
  const [hasKeyboard, setHasKeyboard] = useState(false)
  // Enter and leaving the field both come here; `disabled` keeps the second from sending again
  // while the first is being saved. The draft is dropped after the save, so the old value doesn't
  // flash up meanwhile.
  async function settle() {
    if (typed === null || disabled) return
    if (typed !== stored) await onSettled(typed)
    setTyped(null)
  }
  return (
    <Field
      {...props}
      quietLabel
      value={typed ?? stored}
      disabled={disabled && !hasKeyboard}
      readOnly={disabled}
      onChange={event => setTyped(event.target.value)}
      onKeyDown={event => event.key === 'Enter' && settle()}
      onFocus={() => setHasKeyboard(true)}
      onBlur={() => {
        setHasKeyboard(false)
        void settle()
      }}
    />
  )
}
