// Every check in one command; `npm test -- main/chat` checks one folder or file, `npm test -- --changed` what the changes
// here can reach.
import { spawnSync } from 'node:child_process'
import { cpSync, existsSync, globSync, rmSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { build } from './build.ts'
import { changesHere, placeOf, testsAt, testsReachedBy } from './reach.ts'
import { installPackages, root, run, runPackage, startPackage } from './steps.ts'
import { whyNoTests } from './systems.ts'

const given = process.argv.slice(2)
const changes = given.includes('--changed') ? changesHere(root) : undefined
/** These reach everything. */
const restsOn = /^(package-lock\.json|vitest\.config\.ts)$/
const onlyChanges = changes !== undefined && !changes.some(path => restsOn.test(path))

/** From the first switch on it is Vitest's, as `-t` with the name of a test. */
const firstSwitch = given.findIndex(word => word.startsWith('-'))
const switches = changes || firstSwitch < 0 ? [] : given.splice(firstSwitch)
/** Folders and files; `main/chat/turn` stands for all that begin so. None stands for everything. */
const places = changes ? [] : given.map(placeOf)
const nowhere = places.filter(place => globSync(`${place}*`, { cwd: root }).length === 0)
if (nowhere.length > 0) {
  console.error(`Nothing here begins with “${nowhere.join('” or “')}”.`)
  process.exit(1)
}
const linted = onlyChanges
  ? changes.filter(path => existsSync(join(root, path)))
  : globSync(
      places.map(place => `${place}*`),
      { cwd: root },
    )
const tested = onlyChanges ? testsReachedBy(changes, root) : testsAt(places, root)
const programs = {
  chromium: 'chromium',
  git: 'git',
  'dbus-daemon': 'dbus',
  'dbus-run-session': 'dbus-daemon',
  gdbus: 'libglib2.0-bin',
  'gnome-keyring-daemon': 'gnome-keyring',
  'secret-tool': 'libsecret-tools',
  ps: 'procps',
}
const noTests = whyNoTests(process.platform, () => installPackages({ programs }))

/** Types are checked for the whole project at once; of a room's check, only its own errors count. */
function types(): boolean {
  if (places.length === 0) return runPackage('typescript/bin/tsc', [])
  const tsc = `${root}/node_modules/typescript/bin/tsc`
  const { stdout, stderr, status } = spawnSync(process.execPath, [tsc, '--pretty', 'false'], {
    cwd: root,
    encoding: 'utf8',
  })
  if (status !== 0 && !/^\S+\(\d+,\d+\): error/m.test(stdout)) {
    console.error(`The types could not be checked.\n${stdout}${stderr}`)
    return false
  }
  // An error's further lines are indented below it.
  const all = stdout.split(/\n(?!\s)/).filter(error => error.trim() !== '')
  const own = all.filter(error => places.some(place => error.startsWith(place)))
  if (own.length > 0) console.error(own.join('\n'))
  if (all.length > own.length) console.error(`Type errors elsewhere: ${all.length - own.length}. "npx tsc" shows them.`)
  return own.length === 0
}

/** The walks start a build that nobody replaces under them. */
function buildForWalks(): boolean {
  const folder = join(root, 'out', `test-${process.pid}`)
  process.env.TALLOWMERE_BUILD_FOLDER = folder
  process.on('exit', () => rmSync(folder, { recursive: true, force: true }))
  // With a listener, Ctrl+C ends the running tool first and then this.
  process.on('SIGINT', () => process.exit(130))
  cpSync(join(root, 'package.json'), join(folder, 'package.json'))
  return build()
}

// What `npm start` has built stays as it is: other tests build the runtime that they start here, when it has changed.
process.env.TALLOWMERE_BUILD_FOLDER = join(root, 'out', 'test')

const everything = places.length === 0 && !onlyChanges
const isWalk = (place: string) => place.startsWith('e2e')
const tests = !noTests && (everything || tested.some(place => !isWalk(place)))
const walks = !noTests && (everything || tested.some(isWalk))
const sideBySide = tests && walks

/** Where nobody watches, or two runs write, only what failed is worth a line, and that it goes on. */
const reporters =
  process.stdout.isTTY && !sideBySide
    ? ['--reporter=default']
    : ['--reporter=minimal', '--reporter=./scripts/progress.reporter.ts']

function vitest(project: string, share: number): Parameters<typeof startPackage> {
  const workers = process.env.VITEST_MAX_WORKERS ?? String(Math.ceil(availableParallelism() * share))
  const env = sideBySide ? { ...process.env, VITEST_MAX_WORKERS: workers } : process.env
  const words = [`--project=${project}`, ...reporters, '--passWithNoTests', ...tested, ...switches]
  return ['vitest/vitest.mjs', ['run', ...words], { env }]
}

/** What was changed may be nothing that the linter reads. */
const lint = ['check', '--no-errors-on-unmatched']
function isTidy(): boolean {
  const passed = runPackage('@biomejs/biome/bin/biome', [...lint, ...linted])
  if (!passed) console.error('"npm run format" mends the format, and what the linter can by itself.')
  return passed
}

const checks: [string, boolean, () => boolean][] = [
  ['types', true, types],
  ['lint', everything || linted.length > 0, isTidy],
  ['unused code', everything || onlyChanges, () => runPackage('knip/bin/knip.js', [])],
  ['build', everything || tested.some(isWalk), buildForWalks],
]

// The longest comes first, and runs beside the others.
let testsPassed: Promise<boolean> | undefined
if (tests) {
  console.log('\n── tests')
  // Once for all of them.
  run(process.execPath, [join(root, 'platform/letta-runtime/build.ts')])
  testsPassed = startPackage(...vitest('!e2e', 1))
}
const failed = checks.flatMap(([name, wanted, check]) => {
  if (!wanted) return []
  console.log(`\n── ${name}`)
  return check() ? [] : [name]
})
if (testsPassed && !(await testsPassed)) failed.push('tests')
// Alone, and fewer at once: each has a browser, a main process and a runtime at work, and people's patience as its limit.
if (walks) {
  console.log('\n── walks')
  if (!runPackage(...vitest('e2e', 1 / 2))) failed.push('walks')
}
if (places.length > 0 && tested.length === 0) {
  console.log('\nNo tests lie there. "npm test -- --changed" runs those that your changes can reach.')
}
if (failed.length > 0) console.error(`\nFailed: ${failed.join(', ')}`)
else if (noTests) console.log(`\nPassed: ${checks.flatMap(([name, wanted]) => (wanted ? [name] : [])).join(', ')}`)
if (noTests) console.error(`The tests did not run. ${noTests}`)
// What didn't run hasn't passed, also for whoever reads only the status.
process.exit(failed.length > 0 ? 1 : noTests ? 2 : 0)
