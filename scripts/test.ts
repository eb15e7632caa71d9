// Every check in one command; `npm test -- main/chat` checks one folder or file.
import { spawnSync } from 'node:child_process'
import { build } from './build.ts'
import { installPrograms, root, runPackage } from './steps.ts'

const places = process.argv.slice(2)
const programs = {
  chromium: 'chromium',
  git: 'git',
  'dbus-daemon': 'dbus',
  'dbus-run-session': 'dbus-daemon',
  'gnome-keyring-daemon': 'gnome-keyring',
  'secret-tool': 'libsecret-tools',
}
const missing = installPrograms(programs)
if (missing.length > 0) {
  console.error(`The tests need these programs. Install them and run npm test again: ${missing.join(', ')}`)
  process.exit(1)
}

/** Types are checked for the whole project at once; of a room's check, only its own errors count. */
function types(): boolean {
  if (places.length === 0) return runPackage('typescript/bin/tsc', [])
  const tsc = `${root}/node_modules/typescript/bin/tsc`
  const { stdout } = spawnSync(process.execPath, [tsc, '--pretty', 'false'], { cwd: root, encoding: 'utf8' })
  // An error's further lines are indented below it.
  const own = stdout.split(/\n(?!\s)/).filter(error => places.some(place => error.startsWith(place)))
  if (own.length > 0) console.error(own.join('\n'))
  return own.length === 0
}

const checks: [string, () => boolean][] = [
  ['types', types],
  ['lint', () => runPackage('@biomejs/biome/bin/biome', ['check', ...places])],
  ['unused code', () => places.length > 0 || runPackage('knip/bin/knip.js', [])],
  ['build', () => (places.length > 0 && !places.some(place => place.startsWith('e2e'))) || build()],
  ['tests', () => runPackage('vitest/vitest.mjs', ['run', '--passWithNoTests', ...places])],
]
const failed = checks.filter(([name, check]) => {
  console.log(`\n── ${name}`)
  return !check()
})
if (failed.length > 0) console.error(`\nFailed: ${failed.map(([name]) => name).join(', ')}`)
process.exit(failed.length > 0 ? 1 : 0)
