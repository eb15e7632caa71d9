// Opens the application from a fresh checkout: builds it and starts it, with Electron where its binary is there.
import { build } from './build.ts'
import { electronBinary, findChromium, installPrograms, root, run } from './steps.ts'

const hasWindow = () => Boolean(electronBinary() || findChromium())

const missing = installPrograms({ git: 'git', ...(hasWindow() ? {} : { chromium: 'chromium' }) })
// Neither Electron nor a Chromium to stand in for it: the last way is Electron's own download.
if (!hasWindow() && !run(process.execPath, [`${root}/node_modules/electron/install.js`])) {
  console.error('Tallowmere needs a window. Install Chromium, then run npm start again.')
  process.exit(1)
}
if (missing.includes('git')) console.warn('Companions keep their memory with git. Install it before you make one.')
if (!build()) process.exit(1)
await import('./app.ts')
