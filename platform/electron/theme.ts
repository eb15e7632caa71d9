// Light or dark: the person's choice in the application, or their desktop's.
import { spawnSync } from 'node:child_process'
import type { NativeTheme } from 'electron'
import { windows } from './app.ts'
import { headless } from './chromium/chromium.ts'
import { controlled } from './controls.ts'
import { hasSessionBus } from './programs.ts'

/**
 * What the person chose; only `system` lets `desktopIsDark` count.
 */
let source: NativeTheme['themeSource'] = 'system'
/**
 * Undefined until first needed or told. A remembered false counts as an answer too, so later
 * changes come only through `setDesktopTheme`.
 */
let desktopIsDark: boolean | undefined

/**
 * Waits for `gdbus` and holds up everything else meanwhile, so `shouldUseDarkColors` keeps the
 * answer.
 */
function askDesktop(): boolean {
  if (controlled() || !hasSessionBus()) return false
  const setting = ['org.freedesktop.appearance', 'color-scheme']
  const portal = ['--dest=org.freedesktop.portal.Desktop', '--object-path=/org/freedesktop/portal/desktop']
  const call = [
    'call',
    '--session',
    '--timeout=1',
    ...portal,
    '--method=org.freedesktop.portal.Settings.Read',
    ...setting,
  ]
  // The word boundary lets `uint32 1` pass but not `uint32 10`. Without any output the answer is
  // light.
  return /uint32 1\b/.test(spawnSync('gdbus', call, { encoding: 'utf8' }).stdout ?? '')
}

export const nativeTheme: Pick<NativeTheme, 'themeSource' | 'shouldUseDarkColors'> = {
  get themeSource() {
    return source
  },
  set themeSource(next) {
    source = next
    for (const window of windows) window.refresh()
  },
  get shouldUseDarkColors() {
    return source === 'system' ? (desktopIsDark ??= askDesktop()) : source === 'dark'
  },
}

/** What the page's media query gets; empty where Chromium follows the desktop by itself. */
export function pageTheme(): string {
  // A headless Chromium gets a definite `dark` or `light` even for `system`.
  if (source === 'system' && !headless()) return ''
  return nativeTheme.shouldUseDarkColors ? 'dark' : 'light'
}

/**
 * Windows are refreshed even if a chosen theme hides the change.
 */
export function setDesktopTheme(dark: boolean): void {
  desktopIsDark = dark
  for (const window of windows) window.refresh()
}
