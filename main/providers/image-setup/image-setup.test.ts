/*
 * Runs ImageSetup as the app would, with played programs in place of Codex and Grok, a local
 * server for the release and a clock that is moved by hand. setUp joins these and collects the
 * events that ImageSetup sends. Its `start` begins an install or a sign-in and gives a view of
 * that session's events alone. Since the work goes on in the background, the tests poll for the
 * state they expect before they take the next step.
 */
import { readdirSync } from 'node:fs'
import { expect, onTestFinished, test } from 'vitest'
import type { AppEvent } from '../../../bridge/events.ts'
import { ManualClock } from '../../../bridge/manual-clock.fixture.ts'
import { listProcesses } from '../../../ground/programs/process-tree.ts'
import { serveOnLoopback } from '../../../platform/loopback.fixture.ts'
import { installCodex } from './codex-install.ts'
import type { Play } from './fixture/played-program.ts'
import { playedComputer } from './fixture/played-programs.ts'
import { fetchFrom, packRelease } from './fixture/played-release.ts'
import { ImageSetup } from './image-setup.ts'

type SetupEvent = Extract<AppEvent, { type: 'imagesetup.update' | 'imagesetup.finished' }>

/** The first `stalls` downloads stop halfway. */
async function setUp({ stalls = 0 } = {}) {
  const played = await playedComputer({ LETTA_API_KEY: 'secret', LETTA_SERVER_TOKEN: 'secret' })
  const { bytes, digest } = packRelease(played.home)
  const { url } = await serveOnLoopback((_request, response) => {
    // A stalled answer promises twice the bytes it sends and is never ended, so the progress
    // stands at exactly 0.5 until the download is stopped.
    const body = stalls-- > 0 ? Buffer.alloc(bytes.length) : null
    response.writeHead(200, { 'content-length': bytes.length * (body ? 2 : 1) })
    if (body) response.write(body)
    else response.end(bytes)
  })
  const clock = new ManualClock()
  // The real installer runs with the options that ImageSetup gives it; just the digest and the
  // fetch are exchanged for those of the packed release.
  const setup = new ImageSetup(played.computer, clock, options =>
    installCodex({ ...options, digest, deps: { fetch: fetchFrom(url) } }),
  )
  // Waits for the end as well, so that no played program outlives its test.
  onTestFinished(() => {
    setup.cancelAllImageSetup()
    return setup.whenEnded()
  })
  const told: SetupEvent[] = []
  setup.initImageSetup(event => void told.push(event as SetupEvent))
  function start(...what: Parameters<ImageSetup['startImageSetup']>) {
    const { sessionId } = setup.startImageSetup(...what)
    const events = () => told.filter(event => event.sessionId === sessionId)
    const states = () => events().flatMap(event => ('state' in event ? event.state : []))
    return {
      sessionId,
      events,
      states,
      shows: (state: object) => expect.poll(() => states().at(-1)).toMatchObject(state),
      ends: (end: object) => expect.poll(() => events().at(-1)).toMatchObject(end),
    }
  }
  const running = async () =>
    (await listProcesses()).filter(({ pid }) => played.runs().some(run => run.pids.includes(pid)))
  return { ...played, setup, clock, start, running }
}

test('Codex is installed and signed in by a code, and gets none of our secrets', async () => {
  const { setup, start, play, runs, installGrok } = await setUp()
  expect((await setup.imageConnectStatus()).codex).toMatchObject({ installed: false, detail: "Codex isn't installed." })
  expect(() => start('login')).toThrow("Set up image generation first: Codex isn't installed yet.")
  const install = start('install')
  // While the install runs, a second start joins it and gets the same session, even though it
  // asked for a sign-in.
  expect(start('login').sessionId).toBe(install.sessionId)
  await install.ends({ ok: true })
  // The list is compared whole, so a repeated message would fail here.
  expect(install.states().map(({ message }) => message)).toEqual([
    'Downloading Codex… 0%',
    'Downloading Codex… 100%',
    'Codex is ready. Next, sign in with ChatGPT.',
  ])

  // `held` keeps the played sign-in open, so that its address and code can be seen before play({})
  // lets it finish.
  play({ held: true })
  const login = start('login', 'device')
  await login.shows({ phase: 'waiting', url: 'https://auth.openai.com/codex/device', code: 'ABCD-12345' })
  play({})
  await login.ends({ ok: true })
  await login.shows({ phase: 'done', url: null, code: null, message: 'ChatGPT is connected.' })
  installGrok()
  expect(await setup.imageConnectStatus()).toMatchObject({
    codex: { supported: true, source: 'managed', version: '0.167.0', authMode: 'chatgpt', busy: false },
    grok: { installed: true, signedIn: false },
  })
  // setUp gave both variables the value 'secret', so one search covers them.
  expect(JSON.stringify(runs())).not.toContain('secret')
})

// A sign-in that ends well isn't enough: the account is looked at afterwards, and an API key or
// Amazon Bedrock makes it a failure. 'Oh.' is no error that readCodexLogin knows, so the general
// sentence is shown.
test.each<[Play, RegExp]>([
  [{ fails: 'Error: no port left', leavesChild: true }, /^no port left$/],
  [{ fails: 'Oh.\n' }, /^The sign-in didn't finish/],
  [{ signsInWith: '' }, /still reports no account/],
  [{ signsInWith: 'an API key' }, /Images will be billed to that key/],
  [{ signsInWith: 'Amazon Bedrock' }, /not with a ChatGPT account \(Signed in with Amazon Bedrock\)/],
])('a sign-in fails with %j', async (how, error) => {
  const { start, play, installCodex, running } = await setUp()
  installCodex()
  play(how)
  const login = start('login')
  await login.ends({ ok: false, error: expect.stringMatching(error) })
  await login.shows({ phase: 'error' })
  // Ends the child that the first row leaves running.
  for (const { pid } of await running()) process.kill(pid, 'SIGKILL')
})

test('an install that follows a cancelled one at once keeps its files, and the cancelled one says nothing more', async () => {
  // The first two downloads stall, one to time out and one to be cancelled; the third gets the
  // whole archive.
  const { setup, start, clock, computer } = await setUp({ stalls: 2 })
  const slow = start('install')
  await slow.shows({ progress: 0.5, message: 'Downloading Codex… 50%' })
  clock.advance(1_200_000)
  await slow.ends({ ok: false, error: 'The download took too long and was stopped.' })

  const cancelled = start('install')
  await cancelled.shows({ progress: 0.5 })
  // This session is over already, so cancelling it must not touch the one that is running now.
  setup.cancelImageSetup(slow.sessionId)
  expect((await setup.imageConnectStatus()).codex.busy).toBe(true)
  setup.cancelImageSetup(cancelled.sessionId)
  // Started while the cancelled install may still be clearing away. Both use the same .part folder
  // and archive path, so a late clean-up would take the new one's files if they overlapped.
  const next = start('install')
  expect(next.events()).toEqual([])
  await next.ends({ ok: true })
  // Its last event is still the half-finished download: no end is told after a cancel.
  expect(cancelled.events().at(-1)).toMatchObject({ state: { progress: 0.5 } })
  expect(readdirSync(computer.managedCodexRoot)).toEqual(['0.167.0-x86_64-unknown-linux-musl'])
})

test('a sign-in that takes too long goes with all it started, and the quit ends a silent status check too', async () => {
  const { setup, start, play, clock, installCodex, running, runs } = await setUp()
  installCodex({ native: true })
  play({ held: true, stubborn: true })
  const login = start('login')
  await login.shows({ message: 'Finish signing in to ChatGPT in your browser.' })
  clock.advance(960_000)
  await login.ends({ ok: false, error: 'The sign-in timed out. Try again.' })

  // The played program is still held, so the check gets no answer and, after 30 seconds on the
  // clock, counts as not signed in.
  const timedOut = setup.imageConnectStatus()
  clock.advance(30_000)
  expect((await timedOut).codex.detail).toBe('Not signed in')
  // The count shows when the next check's program has really started; cancelling earlier would not
  // try the ending of a running one.
  const before = runs().length
  const silent = setup.imageConnectStatus()
  await expect.poll(() => runs().length).toBeGreaterThan(before)
  setup.cancelAllImageSetup()
  expect(() => start('login')).toThrow('Tallowmere is closing.')
  await Promise.all([silent, setup.whenEnded()])
  expect(await running()).toEqual([])
})

test("on a computer without a release nothing is installed, and the person's own Codex is found", async () => {
  const { setup, start, computer, installCodex } = await setUp()
  // Changed after ImageSetup was built, so the computer has to be read at each start. There is no
  // release for "linux ia32", but the person's own package is found without a triple.
  computer.arch = 'ia32'
  expect(() => start('install')).toThrow("this kind of computer (linux ia32), so Tallowmere can't set it up here.")
  installCodex()
  expect((await setup.imageConnectStatus()).codex).toMatchObject({ supported: false, installed: true, source: 'user' })
})
