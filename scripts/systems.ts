// What the project's commands do differently from system to system.

type Platform = NodeJS.Platform

/** Where Electron's program lies in its download. */
export function electronProgram(platform: Platform): string {
  if (platform === 'darwin') return 'Electron.app/Contents/MacOS/Electron'
  return platform === 'win32' ? 'electron.exe' : 'electron'
}

/** What shows the window, of the programs that are there. Chromium stands in for Electron on Linux alone. */
export function shellOn(platform: Platform, there: { electron?: string; chromium?: string }) {
  if (there.electron) return 'electron'
  return platform === 'linux' && there.chromium ? 'chromium' : undefined
}

/** Debian's packages by what they bring: a program, or a font for a language as `fc-list` names it. */
export interface Wanted {
  programs: Record<string, string>
  fonts?: Record<string, string>
}

/** What a start wants to find. The other systems have fonts for everything, and Electron brings its own dialogs. */
export function wantedOn(platform: Platform, shell: string | undefined): Wanted {
  if (platform !== 'linux') return { programs: { git: 'git' } }
  const besideChromium = { chromium: 'chromium', zenity: 'zenity', 'notify-send': 'libnotify-bin' }
  return {
    programs: { git: 'git', ...(shell !== 'electron' && besideChromium), 'fc-list': 'fontconfig' },
    // A common font has Japanese, and no Korean.
    fonts: { 'und-zsye': 'fonts-noto-color-emoji', 'ja:lang=ko': 'fonts-noto-cjk', hi: 'fonts-noto-core' },
  }
}

/** Names what could not be installed and the application can do without. */
export function furtherPackages(platform: Platform, shell: string | undefined, missing: string[]): string | undefined {
  const { programs, fonts } = wantedOn(platform, shell)
  const useful = Object.values({ ...programs, ...fonts }).filter(name => name !== 'git' && missing.includes(name))
  if (useful.length === 0) return
  return `Without some packages a few things don't work here, or emoji and whole scripts show as boxes. Install these (Debian's names): ${useful.join(' ')}`
}

export function afterFailedDownload(platform: Platform): string {
  const remedy =
    platform === 'linux'
      ? 'Install Chromium, which serves as well, or check the connection to github.com'
      : 'Check the connection to github.com, or name a mirror in ELECTRON_MIRROR'
  return `Tallowmere needs Electron for its window, and it could not be downloaded. ${remedy}; then run npm start again.`
}

export function withoutGit(platform: Platform): string {
  const remedies: Partial<Record<Platform, string>> = {
    win32: 'Install Git for Windows',
    darwin: 'Install it with xcode-select --install',
  }
  return `Companions keep their memory with git. ${remedies[platform] ?? 'Install it'} before you make one.`
}

interface SandboxHelper {
  path: string
  uid: number
  mode: number
}

const RUNS_AS_ITS_OWNER = 0o4000

/**
 * What to say when Electron has stopped itself. Where programs get no namespaces of their own, as on Ubuntu since 24.04,
 * it needs a helper that belongs to root, and no download can bring that.
 */
export function sandboxAdvice(platform: Platform, signal: string | null, helper?: SandboxHelper): string | undefined {
  if (platform !== 'linux' || !helper || (signal !== 'SIGTRAP' && signal !== 'SIGABRT')) return
  if (helper.uid === 0 && helper.mode & RUNS_AS_ITS_OWNER) return
  const quoted = `'${helper.path.replaceAll("'", "'\\''")}'`
  return [
    'If Electron has just named its sandbox: on this system its helper has to belong to root. Run this once, then start again:',
    `  sudo chown root:root ${quoted} && sudo chmod 4755 ${quoted}`,
  ].join('\n')
}

/** Why the tests can't run here, if so. */
export function whyNoTests(platform: Platform, missingPackages: () => string[]): string | undefined {
  if (platform !== 'linux') return 'They need Linux: they start its shell, its keyring and Chromium.'
  const missing = missingPackages()
  if (missing.length > 0) return `They need more programs. Install these (Debian's names): ${missing.join(' ')}`
}
