// Starts the application as it was built, with the switches given; installs and builds nothing.
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { refusalOfDisplay } from '../platform/electron/display.ts'
import { mainProgram, withoutElectron } from '../platform/electron/launch.ts'
import { hasDisplay } from '../platform/electron/programs.ts'
import { holdBuild } from './build-in-use.ts'
import { electronBinary, electronFolder, root, shellHere } from './steps.ts'
import { sandboxAdvice } from './systems.ts'

/** A little longer than the application gives itself to quit. */
const QUIT_LIMIT_MS = 12_000

const shell = shellHere()
if (!shell || !existsSync(mainProgram)) {
  console.error(`${shell ? 'Nothing is built yet' : 'Nothing here can show the window yet'}. Run npm start first.`)
  process.exit(1)
}

holdBuild(join(root, 'out'))
const switches = process.argv.slice(2)

function startElectron(): ChildProcess {
  // The terminals of some editors hand this down, and Electron would be a plain Node.
  const { ELECTRON_RUN_AS_NODE: _, ...env } = process.env
  const asRoot = process.platform === 'linux' && process.getuid?.() === 0 ? ['--no-sandbox'] : []
  return spawn(electronBinary()!, [root, ...asRoot, ...switches], { stdio: 'inherit', env })
}

async function startWithChromium(): Promise<ChildProcess> {
  const refusal = await refusalOfDisplay()
  const unseen = 'Tallowmere runs, but its window can’t be seen here.'
  if (refusal) {
    console.warn(`The display ${process.env.DISPLAY} takes no window: ${refusal}. ${unseen}`)
    // One that runs already keeps its window where it is.
    delete process.env.DISPLAY
  } else if (!hasDisplay()) console.warn(`There is no display here: ${unseen}`)
  // Other instances know the application by this name, whichever shell it runs in.
  return spawn(process.execPath, [...withoutElectron, ...switches], { stdio: 'inherit', argv0: 'electron' })
}

function sandboxHelper() {
  const path = join(electronFolder, 'chrome-sandbox')
  const file = statSync(path, { throwIfNoEntry: false })
  return file && { path, uid: file.uid, mode: file.mode }
}

const child = shell === 'electron' ? startElectron() : await startWithChromium()
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => {
    // On Windows a signal kills on the spot. The console has told the application itself, which needs its time.
    if (process.platform === 'win32') setTimeout(() => child.kill(), QUIT_LIMIT_MS)
    else child.kill(signal)
  })
}
child.on('exit', (code, signal) => {
  const advice = sandboxAdvice(process.platform, signal, sandboxHelper())
  if (advice) console.error(advice)
  process.exit(signal ? 1 : (code ?? 1))
})
