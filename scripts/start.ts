// Opens the application from a fresh checkout: builds it and starts it, with Electron where its binary is there.
import { join } from 'node:path'
import { build } from './build.ts'
import { isBuildHeld } from './build-in-use.ts'
import { installPackages, root, runPackage, shellHere } from './steps.ts'
import { afterFailedDownload, furtherPackages, wantedOn, withoutGit } from './systems.ts'

const missing = installPackages(wantedOn(process.platform, shellHere()))
// Neither Electron nor a Chromium to stand in for it: the last way is Electron's own download.
if (!shellHere()) {
  console.log('Downloading Electron …')
  if (!runPackage('electron/install.js', [])) {
    console.error(afterFailedDownload(process.platform))
    process.exit(1)
  }
}
if (missing.includes('git')) console.warn(withoutGit(process.platform))
const further = furtherPackages(process.platform, shellHere(), missing)
if (further) console.warn(further)
if (isBuildHeld(join(root, 'out'))) {
  console.log('Tallowmere is running already. To open what has changed since, quit it first.')
} else if (!build()) process.exit(1)
await import('./app.ts')
