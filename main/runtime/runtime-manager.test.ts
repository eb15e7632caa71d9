/*
 * Runs the manager against played runtimes: real processes that behave as a test tells them and
 * note their starts and ends in a journal. `setUp` joins program, manager, hand-moved clock and
 * journal, and most tests start through `startOwnedServer`, as the connection does. Restart delays
 * pass only when a test moves the clock, but processes end in real time, so tests wait for events
 * or poll. The order of journal lines shows whether two runtimes ever overlapped.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { endProcessTree, listProcesses } from '../../ground/programs/process-tree.ts'
import { startOwnedServer } from './owned-server.ts'
import { type Play, playedProgram } from './runtime.fixture.ts'
import { RuntimeManager } from './runtime-manager.ts'
import type { RuntimeStartOptions } from './runtime-process.ts'

const managers: RuntimeManager[] = []
/** For runtimes that wouldn't end by themselves in any time. */
const impatient = { politeMs: 300 }

afterEach(async () => {
  // Emptying the list as it is read keeps a manager from being stopped again after the next test.
  for (const manager of managers.splice(0)) {
    manager.stop()
    await manager.whenStopped(10_000)
  }
})

/**
 * An environment given here replaces the usual one, so `PATH` is carried over for the child.
 */
function setUp({ env, ...options }: Partial<ConstructorParameters<typeof RuntimeManager>[0] & { env: object }> = {}) {
  const { program, root } = playedProgram(env ? { env: { PATH: process.env.PATH, ...env } } : {})
  const clock = new ManualClock()
  const manager = new RuntimeManager({ program, clock, ...options })
  managers.push(manager)
  const lines: string[] = []
  manager.runtimeLog(({ level, line }) => lines.push(`${level}: ${line}`))
  const journal = join(root, 'journal')
  // The child gets its part as JSON in one variable, as it shares no memory with the test.
  const playing = (play: Play = {}): RuntimeStartOptions => ({
    backend: 'local',
    env: { PLAY: JSON.stringify({ journal, ...play }) },
  })
  // Each line is a word and a process id, such as `start 4711`. No journal yet means that nothing
  // has started.
  const told = () => (existsSync(journal) ? readFileSync(journal, 'utf8').trim().split('\n') : [])
  return { program, root, clock, manager, lines, playing, told, tokens: () => readdirSync(program.runtimeStateDir()) }
}

test('a ready runtime gives its address and a secret whose file is gone', async () => {
  const { manager, lines, playing, tokens } = setUp()
  const server = await startOwnedServer(manager, playing({ say: 'hello\n\n  there', complain: 'careful\n' }))
  expect(server.endpoint).toEqual({ url: 'ws://127.0.0.1:12345', token: expect.stringMatching(/^[0-9a-f]{64}$/) })
  expect(tokens()).toEqual([])
  // Both come by ways of their own.
  await expect.poll(() => lines).toEqual(expect.arrayContaining(['info: hello', 'info:   there', 'error: careful']))
  // Waiting for the end without having asked for it is refused at once, not waited out.
  await expect(manager.whenStoppedStrict(1000)).rejects.toThrow('Runtime has not been stopped.')
  server.close()
  await manager.whenStoppedStrict(10_000)
})

test('it is restarted after each delay, and the fifth exit gives up with the last reason', async () => {
  const { manager, clock, playing } = setUp()
  const delays: number[] = []
  // Moving the clock inside the listener lets all 44 seconds of delays pass at once.
  manager.on('recovering', ({ delayMs }) => {
    delays.push(delayMs)
    clock.advance(delayMs)
  })
  // Four delays are on the schedule, so the fifth exit finds none and gives up. The first line is
  // the manager's; the rest is the last exit's reason, which `startOwnedServer` kept because the
  // runtime had never been ready.
  await expect(startOwnedServer(manager, playing({ failsWith: 3, complain: 'out of luck' }))).rejects.toThrow(
    'The runtime failed 5 times in a row. Check the log, then start it again.\n' +
      'The runtime stopped unexpectedly (code 3, signal none).\nout of luck',
  )
  expect(delays).toEqual([1000, 3000, 10_000, 30_000])
  expect(manager.restartCount).toBe(4)
})

test('a killed runtime is lost, then recovered under a new secret, and its own children are gone', async () => {
  const { manager, clock, playing, told } = setUp()
  const server = await startOwnedServer(manager, playing({ keeps: 'sleep 1000' }))
  const first = server.endpoint
  // The runtime notes itself first and the child it keeps second, so these are their ids.
  const [runtime, child] = told().map(line => Number(line.split(' ')[1]))
  const lost = new Promise<string>(resolve => server.onLost(resolve))
  const recovered = new Promise(resolve => server.onRecovered(resolve))
  const waiting = once(manager, 'recovering')
  process.kill(runtime!, 'SIGKILL')
  expect(await lost).toBe(
    'The runtime stopped unexpectedly (code none, signal SIGKILL).\nListening on ws://127.0.0.1:12345',
  )
  await waiting
  // Only after `recovering` is there a delay for the clock to run through.
  clock.advance(1000)
  expect(await recovered).toBe(server.endpoint)
  expect(server.endpoint.token).not.toBe(first.token)
  expect((await listProcesses()).some(({ pid }) => pid === child)).toBe(false)
})

test('a runtime that never listens is stopped after two minutes', async () => {
  const { manager, clock, lines, playing, told } = setUp(impatient)
  const exited = once(manager, 'exited')
  // This completes although the runtime never gets ready, so a start here means launched, not
  // listening.
  await manager.start(playing({ silent: true, stubborn: true }))
  // The two minutes may pass only once the program runs and can play its stubborn part; `SIGKILL`
  // below then shows that asking politely wasn't enough.
  await expect.poll(told).toHaveLength(1)
  clock.advance(120_000)
  expect((await exited)[0].reason).toContain('signal SIGKILL')
  expect(lines).toContain('error: Runtime was not ready after 120s; stopping it.')
})

test('a new start waits until the old runtime has ended', async () => {
  const { manager, playing, told } = setUp()
  await startOwnedServer(manager, playing({ slowEndMs: 150 }))
  await startOwnedServer(manager, playing())
  // Were the second started during the 150 ms that the first takes to end, the journal would read
  // start, start, end.
  expect(told().map(line => line.split(' ')[0])).toEqual(['start', 'end', 'start'])
})

test('a runtime that doesn’t want to end is ended by force before a new start', async () => {
  const { manager, playing, told } = setUp(impatient)
  await startOwnedServer(manager, playing({ stubborn: true }))
  const stubborn = Number(told()[0]!.split(' ')[1])
  await startOwnedServer(manager, playing())
  expect((await listProcesses()).some(({ pid }) => pid === stubborn)).toBe(false)
})

test('a cancel during that wait launches nothing', async () => {
  const { manager, playing, told } = setUp()
  await startOwnedServer(manager, playing({ slowEndMs: 150 }))
  const cancel = new AbortController()
  const second = startOwnedServer(manager, playing(), cancel.signal)
  // The second start is still waiting for the slow first one, so it must notice the cancel after
  // the wait and not launch.
  cancel.abort()
  await expect(second).rejects.toThrow('The runtime connection was cancelled.')
  await manager.whenStoppedStrict(10_000)
  // Both lines belong to the first runtime: its start and its end.
  expect(told()).toHaveLength(2)
})

test('nothing is started beside a runtime that survives everything, until it is gone', async () => {
  let immortal = true
  // Stands in for ending the process tree and fails for as long as `immortal` is set; after that
  // it does the real work.
  const endTree: typeof endProcessTree = (target, limits) =>
    immortal ? Promise.reject(new Error('still there')) : endProcessTree(target, limits)
  const { manager, playing, told } = setUp({ endTree })
  const server = await startOwnedServer(manager, playing())
  server.close()
  await expect(manager.whenStoppedStrict(1000)).rejects.toThrow(
    'Runtime did not exit; native recovery was not published.',
  )
  // Two runtimes at once are worse than none, so the start fails and the journal still has one
  // line.
  await expect(startOwnedServer(manager, playing())).rejects.toThrow(/could not be stopped, so no new one was started/)
  expect(told()).toHaveLength(1)
  // The failure isn't final: the next start tries again to end the old runtime, and only then
  // launches its own.
  immortal = false
  await startOwnedServer(manager, playing())
  expect(told().map(line => line.split(' ')[0])).toEqual(['start', 'end', 'start'])
})

test('a handle that closes late leaves the newer runtime alone', async () => {
  const { manager, playing, told } = setUp()
  const old = await startOwnedServer(manager, playing())
  // Would be called if the old handle took the newer runtime's readiness for its own restart.
  old.onRecovered(() => expect.fail('the newer runtime is not the old handle’s'))
  await startOwnedServer(manager, playing())
  // Closing stops only the start that this handle made, so the manager still has a running runtime
  // and the strict wait is refused.
  old.close()
  await expect(manager.whenStoppedStrict(0)).rejects.toThrow('Runtime has not been stopped.')
  expect(told().map(line => line.split(' ')[0])).toEqual(['start', 'end', 'start'])
})

test('a runtime and token files that a killed application left are cleared away first', async () => {
  const { program, manager, playing, tokens } = setUp(impatient)
  const left = join(program.runtimeStateDir(), 'ws-auth-abc123')
  mkdirSync(left, { recursive: true })
  writeFileSync(join(left, 'token'), 'secret')
  const script = 'process.on("SIGTERM", () => {}); setInterval(() => {}, 1000)'
  // Its command line looks like a runtime's, with the script's name and a token file in this state
  // folder. It ignores the polite signal, so it has to be ended by force.
  const orphan = spawn(process.execPath, ['-e', script, '--', 'letta.js', join(left, 'token')], { detached: true })
  const gone = once(orphan, 'exit')
  await startOwnedServer(manager, playing())
  await gone
  // Neither the leftover folder nor the new runtime's own token file remains.
  expect(tokens()).toEqual([])
})

test('the sign-in goes over the message channel, at the start and whenever it is renewed, never as a key', async () => {
  const { manager, lines, playing } = setUp({ env: { LETTA_API_KEY: 'inherited' } })
  let renew = (_token: string) => {}
  let subscribed = true
  // Keeps the manager's listener in `renew`, so the test can play a renewal, and notes when the
  // manager lets go of it.
  const credentials = {
    current: () => 'first',
    subscribe: (listener: (token: string) => void) => {
      renew = listener
      return () => {
        subscribed = false
      }
    },
  }
  const server = await startOwnedServer(manager, { ...playing(), credentials })
  renew('second')
  // The played runtime repeats on its error output what it was given, which is why these lines are
  // logged as errors.
  const given = (accessToken: string) => `error: given ${JSON.stringify({ type: 'desktop_credentials', accessToken })}`
  await expect
    .poll(() => lines)
    .toEqual(expect.arrayContaining([given('first'), given('second'), 'error: key undefined']))
  server.close()
  expect(subscribed).toBe(false)
})

test('changed program files fail the start in words', async () => {
  const { manager, root, playing, tokens } = setUp()
  writeFileSync(join(root, 'build', 'patched-runtime', 'letta.js'), '// changed')
  await expect(startOwnedServer(manager, playing())).rejects.toThrow(/integrity check failed/)
  // The failed check must leave no secret behind, and with nothing launched even a strict wait of
  // 0 ms succeeds.
  expect(tokens()).toEqual([])
  await manager.whenStoppedStrict(0)
})
