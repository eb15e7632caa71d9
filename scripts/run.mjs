// Runs one of the project's commands (start, test, bench, soak, build, format) on any machine with Node 20 or newer:
// installs the packages when they are missing or have changed, then hands over to the project's own Node.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { IN_USE, installation } from './installation.mjs'

const root = fileURLToPath(new URL('..', import.meta.url))
const installed = `${root}node_modules/.installed-lock.json`
const lock = readFileSync(`${root}package-lock.json`, 'utf8')
const windows = process.platform === 'win32'
const node = `${root}node_modules/node/bin/node${windows ? '.exe' : ''}`
const [command, ...rest] = process.argv.slice(2)

/** The application runs with these packages, and may have to start its runtime again. */
const inUse = () => existsSync(node) && spawnSync(node, [`${root}scripts/build-in-use.ts`]).status === IN_USE

const isOld = !existsSync(installed) || readFileSync(installed, 'utf8') !== lock
if (isOld && inUse()) {
  // A start brings its window forward.
  if (command !== 'start') {
    console.error(
      'Tallowmere is running with the packages that have to be replaced. Quit it first, then run this again.',
    )
    process.exit(1)
  }
} else if (isOld) {
  const way = installation(process, root, JSON.parse(lock).packages['node_modules/node'].version)
  if ('advice' in way) {
    console.error(way.advice)
    process.exit(1)
  }
  console.log('Installing packages …')
  // The first Node may be older than what some packages want; they run under the one that this brings.
  const { status } = spawnSync(way.command, { cwd: root, stdio: 'inherit', shell: true })
  if (status !== 0) process.exit(status ?? 1)
  writeFileSync(installed, lock)
}

const child = spawn(node, [`${root}scripts/${command}.ts`, ...rest], { cwd: root, stdio: 'inherit' })
// A terminal tells the child of Ctrl+C itself; this one waits for its end.
process.on('SIGINT', () => {})
// On Windows the console tells it of its closing too, and a signal from here would kill it on the spot.
for (const signal of ['SIGTERM', 'SIGHUP']) process.on(signal, () => windows || child.kill(signal))
child.on('exit', code => process.exit(code ?? 1))
