import type { SettingsFile } from './settings-file.ts'

export const appSettings = (file: SettingsFile) => ({
  getThemePreference: () => file.load().theme ?? 'system',

  /** True once: when the window hides to the tray for the first time. */
  takeTrayHint(): boolean {
    if (file.load().trayHintShown) return false
    file.change({ trayHintShown: true })
    return true
  },
})
