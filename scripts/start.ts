// Opens the application from a fresh checkout: builds it and starts it, with Electron where its binary is there.
import { build } from './build.ts'
import { installPrograms, runPackage, shellHere } from './steps.ts'
import { afterFailedDownload, withoutGit } from './systems.ts'

const missing = installPrograms({ git: 'git', ...(shellHere() ? {} : { chromium: 'chromium' }) })
// Neither Electron nor a Chromium to stand in for it: the last way is Electron's own download.
if (!shellHere()) {
  console.log('Downloading Electron …')
  if (!runPackage('electron/install.js', [])) {
    console.error(afterFailedDownload(process.platform))
    process.exit(1)
  }
}
if (missing.includes('git')) console.warn(withoutGit(process.platform))
if (!build()) process.exit(1)
await import('./app.ts')
