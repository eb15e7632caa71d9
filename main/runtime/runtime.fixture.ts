// A small script that plays the runtime server in a real child process, for tests of whoever starts it.
import { createHash } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { LettaProgram, type LettaProgramOptions } from './letta-program.ts'
import type { RuntimePins } from './runtime-folder.ts'

/** What the played runtime does, in this order. */
export interface Play {
  /** Notes each start and end in this file. */
  journal?: string
  /** Ignores the polite signal. */
  stubborn?: boolean
  /** Takes this long to end when asked politely. */
  slowEndMs?: number
  /** A command that runs below it. */
  keeps?: string
  say?: string
  complain?: string
  /** Ends with this code before it listens. */
  failsWith?: number
  /** Never says that it listens. */
  silent?: boolean
  /** Ends with this code once it listens. */
  diesWith?: number
}

const SCRIPT = `
const { appendFileSync, readFileSync } = require('node:fs')
const play = JSON.parse(process.env.PLAY)
const note = (text, pid = process.pid) => play.journal && appendFileSync(play.journal, text + ' ' + pid + '\\n')
readFileSync(process.argv.at(-1))
note('start')
process.on('SIGTERM', () => {
  if (play.stubborn) return
  setTimeout(() => { note('end'); process.exit(0) }, play.slowEndMs ?? 0)
})
setInterval(() => {}, 1000)
if (play.keeps) note('keeps', require('node:child_process').spawn('sh', ['-c', 'exec ' + play.keeps]).pid)
if (play.say) console.log(play.say)
if (play.complain) process.stderr.write(play.complain)
if (process.env.LETTA_DESKTOP_CREDENTIALS_IPC) {
  process.on('message', message => console.error('given ' + JSON.stringify(message)))
  process.send({ type: 'desktop_credentials_ready' })
  console.error('key ' + process.env.LETTA_API_KEY)
}
if (play.failsWith !== undefined) process.exit(play.failsWith)
if (!play.silent) {
  // The pipe may cut a line in two.
  process.stdout.write('Listening on ws://127.0.0.1:12', () => setTimeout(() => {
    process.stdout.write('345\\n', () => { if (play.diesWith !== undefined) process.exit(play.diesWith) })
  }, 30))
}
`

/** A folder with the script, its manifest and the pins that fit. */
export function installPlayedRuntime(folder: string, script = SCRIPT): RuntimePins {
  const policy = 'export {}\n'
  const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')
  const pins = { version: '1.2.3', upstreamSha256: sha256('upstream'), artifactSha256: sha256(script) }
  const manifest = { ...pins, policySha256: sha256(policy) }
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'letta.js'), script)
  writeFileSync(join(folder, 'tallowmere-runtime-policy.mjs'), policy)
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest))
  return manifest
}

/** A program installed in a new temporary folder, with a home and user data of its own. */
export function playedProgram(options: Partial<LettaProgramOptions> = {}): { program: LettaProgram; root: string } {
  const root = temporaryFolder()
  const pins = installPlayedRuntime(join(root, 'build', 'patched-runtime'))
  const realHome = join(root, 'home')
  mkdirSync(realHome)
  const program = new LettaProgram({
    userData: join(root, 'user data'),
    packaged: false,
    resources: join(root, 'resources'),
    appPath: root,
    mainFolder: join(root, 'out', 'main'),
    pins,
    realHome,
    env: { PATH: process.env.PATH },
    ...options,
  })
  return { program, root }
}
