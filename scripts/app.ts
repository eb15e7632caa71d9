// Starts the application as it was built, with the switches given; installs and builds nothing.
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { hasDisplay } from '../platform/electron/programs.ts'
import { electronBinary, mainProgram, root, withoutElectron } from './steps.ts'

if (!existsSync(mainProgram)) {
  console.error('Nothing is built yet. Run npm start first.')
  process.exit(1)
}
const electron = electronBinary()
if (!electron && !hasDisplay()) console.warn('There is no display here: Tallowmere runs, but its window can’t be seen.')
const child = electron
  ? spawn(electron, [root, ...process.argv.slice(2)], { stdio: 'inherit' })
  : // Other instances know the application by this name, whichever shell it runs in.
    spawn(process.execPath, [...withoutElectron, ...process.argv.slice(2)], { stdio: 'inherit', argv0: 'electron' })

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => child.kill(signal))
child.on('exit', (code, signal) => process.exit(signal ? 1 : (code ?? 1)))
