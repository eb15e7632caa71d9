// The application's own runtime as a real program, with the plug pulled in the ways that a person's computer finds.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { createAgentClient } from '#letta-client'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { listProcesses } from '../../ground/programs/process-tree.ts'
import { builtRuntime } from '../../platform/letta-runtime/pins.ts'
import { ControlConnection } from './control-connection.ts'
import { runtimeIdle } from './control-probes.ts'
import { LettaProgram } from './letta-program.ts'
import { startOwnedServer } from './owned-server.ts'
import { type RuntimeEndpoint, RuntimeManager } from './runtime-manager.ts'

const root = resolve(import.meta.dirname, '../..')
/** A copy, since the next build replaces the files. */
const installed = mkdtempSync(join(tmpdir(), 'tallowmere-installed-'))
/**
 * Not packaged, so the program is looked for in `build/patched-runtime` below the copy.
 */
const places = { packaged: false, resources: '', appPath: installed, mainFolder: '' }
const local = { backend: 'local', env: { LETTA_CRON_SCHEDULER_SCOPE: 'local' } } as const

beforeAll(async () => {
  cpSync(builtRuntime, join(installed, 'build/patched-runtime'), { recursive: true })
}, 60_000)
afterAll(() => rmSync(installed, { recursive: true }))

/**
 * Read on demand, since the manifest is there only after `beforeAll`. The pins come from the copy
 * itself, so they fit whatever was built.
 */
const pins = () => JSON.parse(readFileSync(join(installed, 'build/patched-runtime/manifest.json'), 'utf8'))

/**
 * The manager's delays pass only when a test moves the clock, while the runtime itself runs in
 * real time.
 */
function open(userData = mkdtempSync(join(tmpdir(), 'tallowmere-real-'))) {
  const program = new LettaProgram({ ...places, userData, pins: pins() })
  const clock = new ManualClock()
  const manager = new RuntimeManager({ program, clock })
  // The order matters: a runtime that still runs could write into the folder while it is being
  // removed.
  onTestFinished(async () => {
    manager.stop()
    await manager.whenStopped(10_000)
    rmSync(userData, { recursive: true, force: true })
  })
  // A runtime is known by this test's own data folder in its command line, so those of other tests
  // or of the person aren't counted.
  const runtimes = async () => (await listProcesses()).filter(({ command }) => command.includes(userData))
  return { userData, manager, clock, runtimes }
}

const clientFor = ({ url, token }: RuntimeEndpoint) => createAgentClient({ backend: 'remote', url, authToken: token })

test('a killed runtime comes back with its agents, and the control connection with it', async () => {
  const { manager, clock, runtimes } = open()
  const server = await startOwnedServer(manager, local)
  const before = clientFor(server.endpoint)
  const agentId = await before.createAgent({ name: 'Wren' })
  await before.close()

  const control = new ControlConnection()
  const point = ({ url, token }: RuntimeEndpoint) => control.setControlTarget({ url, authToken: token })
  point(server.endpoint)
  const scope = { agent_id: agentId, conversation_id: 'default' }
  expect([await control.serverBackend(), await runtimeIdle(control, scope)]).toEqual(['local', true])

  const recovered = new Promise<RuntimeEndpoint>(done => server.onRecovered(done))
  // Listened for before the kill, or the event could pass unheard.
  const waiting = once(manager, 'recovering')
  const asking = control.request('list_models', { force: true })
  process.kill((await runtimes())[0]!.pid, 'SIGKILL')
  // The open request may fail or be answered; it only has to end. The clock may move only after
  // `recovering`, when the first delay of 1000 ms has been set.
  await Promise.allSettled([asking, waiting])
  // The connection still points at the dead runtime. That has to read as not idle, not as an
  // error.
  expect(await runtimeIdle(control, scope)).toBe(false)
  clock.advance(1000)

  const after = clientFor(await recovered)
  expect((await after.agents.list({ limit: 10 })).map(agent => agent.name)).toEqual(['Wren'])
  await after.close()
  // The same handle now gives the new address and secret; the connection doesn't follow by itself.
  point(server.endpoint)
  expect(await runtimeIdle(control, scope)).toBe(true)
  control.setControlTarget(null)

  server.close()
  await manager.whenStoppedStrict(10_000)
  expect(await runtimes()).toEqual([])
})

test('after the application itself was killed, its runtime gives way to the next one', async () => {
  const { userData, manager, runtimes } = open()
  // A second application with the same data folder, as a process of its own, so that it can be
  // killed without any chance to tidy up.
  const script = `
    import { LettaProgram } from '${root}/main/runtime/letta-program.ts'
    import { RuntimeManager } from '${root}/main/runtime/runtime-manager.ts'
    const manager = new RuntimeManager({ program: new LettaProgram(${JSON.stringify({ ...places, userData, pins: pins() })}) })
    manager.on('ready', () => console.log('ready'))
    manager.start(${JSON.stringify(local)})
  `
  const application = spawn(process.execPath, ['--input-type=module-typescript', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  onTestFinished(() => void application.kill('SIGKILL'))
  await once(application.stdout, 'data')
  // The application's command line holds the script and thus the data folder too, so it would be
  // counted as a runtime.
  const left = (await runtimes()).map(({ pid }) => pid).filter(pid => pid !== application.pid)
  expect(left).toHaveLength(1)
  // It hangs: one that doesn't would notice within a second that it is alone, and go.
  process.kill(left[0]!, 'SIGSTOP')
  application.kill('SIGKILL')
  await once(application, 'exit')
  // The application is gone, so the one that remains is the halted runtime.
  expect(await runtimes()).toHaveLength(1)

  // A halted process doesn't act on a polite signal, so the new start has to end it by force.
  await startOwnedServer(manager, local)
  const now = await runtimes()
  expect(now).toHaveLength(1)
  expect(left).not.toContain(now[0]!.pid)
})
