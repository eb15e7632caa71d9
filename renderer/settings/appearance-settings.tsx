/*
 * Lets the person pick theme, text size and their own picture. A pick goes to `save` at once as an
 * update with that one field, so the other setting isn't sent along.
 */
import type { SettingsView, TextSize, Theme } from '../../bridge/records/settings.ts'
import { MyPicturePanel } from '../companions/settings/looks/my-picture-panel.tsx'
import { Choice } from '../ui/forms/choice.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { useSave } from './use-save.ts'

const THEMES: { value: Theme; label: string }[] = [
  { value: 'system', label: 'System' },
  { value: 'light', label: 'Light' },
  { value: 'dark', label: 'Dark' },
]

const TEXT_SIZES: { value: TextSize; label: string }[] = [
  { value: 'small', label: 'Small' },
  { value: 'medium', label: 'Medium' },
  { value: 'large', label: 'Large' },
]

export function AppearanceSettings({ settings }: { settings: SettingsView }) {
  // Theme and text size share this error, shown at the end. The values drawn come from `settings`;
  // no copy is kept here.
  const { error, save } = useSave()
  return (
    <>
      <Choice label="Theme" options={THEMES} value={settings.theme} onChange={theme => save({ theme })} />
      <Choice
        label="Text size"
        options={TEXT_SIZES}
        value={settings.textSize}
        onChange={textSize => save({ textSize })}
      />
      <MyPicturePanel />
      <Failure>{error}</Failure>
    </>
  )
}
