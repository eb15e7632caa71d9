// Sign-ins with the real program, whose SIGN_IN_PLAY says how each goes.

import { beforeEach, expect, test, vi } from 'vitest'
import type { AppEvent, SignInState } from '../../bridge/events.ts'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { listProcesses } from '../../ground/programs/process-tree.ts'
import { callerOf } from '../../platform/cloud/fixture/caller.ts'
import { startCloud } from '../../platform/cloud/index.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import { TestServer } from '../../platform/letta-runtime/server.fixture.ts'
import { providersFixture } from './providers.fixture.ts'

const CHATGPT = 'openai-codex-oauth'

// Vitest runs the returned function after each test, so the silenced console doesn't outlast it.
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  return () => void vi.restoreAllMocks()
})

/**
 * Starts the providers fixture with the given play and gathers the sign-in events in "told", in
 * the order in which they arrive. The play is set after the options are spread, so an "env" among
 * them is replaced as a whole.
 */
async function signInFixture(play: string, options: Parameters<typeof providersFixture>[0] = {}) {
  const fixture = await providersFixture({ ...options, env: { SIGN_IN_PLAY: play } })
  const { providerSignIns, providers, folder } = fixture
  const told: Extract<AppEvent, { type: 'signin.update' | 'signin.finished' }>[] = []
  providerSignIns.initProviderSignIn(event => void told.push(event as (typeof told)[number]))
  return {
    ...fixture,
    told,
    start: async (providerId = CHATGPT) => (await providerSignIns.startProviderSignIn(providerId)).sessionId,
    /** How a sign-in ended. */
    end: (sessionId: string) =>
      eventually(() => {
        // The count must be exactly one: none means that the sign-in is still going, and two would
        // mean that its end was told twice.
        const ends = told.filter(event => event.type === 'signin.finished' && event.sessionId === sessionId)
        expect(ends).toHaveLength(1)
        return ends[0]
      }),
    /** What the window shows, once it fits. */
    shows: (fits: (state: SignInState) => unknown) =>
      eventually(() => {
        // The latest update counts, whichever sign-in it belongs to, so this suits tests with one
        // sign-in at a time.
        const last = told.findLast(event => event.type === 'signin.update')
        expect(last && fits(last.state)).toBeTruthy()
        return last!.state
      }),
    // The folder in the command line sets this fixture's programs apart from others on the
    // machine, and " connect " sets the sign-ins apart from its other programs.
    running: async () =>
      (await listProcesses()).filter(({ command }) => command.includes(folder) && command.includes(' connect ')),
    connections: async (id = CHATGPT) =>
      (await providers.listProviders()).find(provider => provider.id === id)!.connections.map(({ name }) => name),
  }
}

test('a sign-in shows its link and code, and its models can be used as soon as it has ended', async () => {
  const { start, end, told, shows, providers, models, running } = await signInFixture('split')
  const sessionId = await start()
  const state = await shows(({ code }) => code)
  expect(state).toMatchObject({
    providerId: CHATGPT,
    url: expect.stringMatching(/^http:\/\/127\.0\.0\.1:\d+\/device$/),
    code: expect.stringMatching(/^[\dA-F]{4}-[\dA-F]{4}$/),
    prompt: null,
  })
  expect(await end(sessionId)).toEqual({ type: 'signin.finished', sessionId, ok: true })
  // No update may follow the end, or the window would show a sign-in that is already over.
  expect(told.at(-1)!.type).toBe('signin.finished')
  // As the window asks: both at once.
  const [listed, found] = await Promise.all([providers.listProviders(), models.listModels(true)])
  // The empty object matches a connection with any content, but the list must hold exactly one.
  expect(listed.find(({ id }) => id === CHATGPT)).toMatchObject({ check: 'verified', connections: [{}] })
  expect(found[0]).toMatchObject({ source: { kind: 'plan', label: 'Your ChatGPT plan' }, reasoning: expect.any(Array) })
  // The end is told only once, and by now the program behind it must be gone as well.
  expect(await running()).toEqual([])
})

test('a question without a line feed is asked, and its answer is taken', async () => {
  const { start, end, shows, providerSignIns } = await signInFixture('ask')
  const sessionId = await start()
  expect((await shows(({ prompt }) => prompt)).prompt).toBe('Which workspace? (blank for the first)')
  providerSignIns.answerProviderSignIn(sessionId, 'garden')
  // The answer has to come back in the program's own output, which shows that it reached the
  // program and wasn't just accepted here.
  await shows(({ lines }) => lines.includes('Workspace: garden'))
  expect(await end(sessionId)).toMatchObject({ ok: true })
  // Thrown at once and not through a promise, hence the plain function around the call.
  expect(() => providerSignIns.answerProviderSignIn(sessionId, 'more')).toThrow('This sign-in has already ended.')
})

test('a failure is told in the words of the program, and connects nothing', async () => {
  const { start, end, connections, program } = await signInFixture('fail')
  expect(await end(await start())).toMatchObject({ ok: false, error: 'Sign-in failed: the provider refused it.' })
  expect(await connections()).toEqual([])
  // These are turned down by the start itself, so there is no session and no end to wait for.
  for (const id of ['openai', 'github-copilot', 'claude-subscription', 'nobody']) {
    await expect(start(id)).rejects.toThrow("This provider can't be signed in to from Tallowmere yet.")
  }
  // With a path that doesn't exist the program can't be started. The start still gives a session,
  // and the failure arrives as its end.
  Object.assign(program, { executable: '/nowhere/node' })
  expect(await end(await start())).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^Could not start sign-in: .*ENOENT/),
  })
})

test('a sign-in ends when it is cancelled, replaced or out of time, with its program', async () => {
  // Time moves only when the test says so, which lets the time limit pass without waiting.
  const clock = new ManualClock()
  const { start, end, shows, told, running, providerSignIns } = await signInFixture('endless', { clock })
  const cancelled = await start()
  await shows(({ code }) => code)
  providerSignIns.cancelProviderSignIn(cancelled)
  // Cancelling twice does no harm: the second call finds nothing to end and doesn't throw.
  providerSignIns.cancelProviderSignIn(cancelled)
  // The session counts as ended as soon as it is cancelled, before its program is gone. That is
  // why the list of programs is checked only after whenEnded.
  expect(() => providerSignIns.answerProviderSignIn(cancelled, '')).toThrow('This sign-in has already ended.')
  await providerSignIns.whenEnded()
  expect(await running()).toEqual([])
  // Whoever cancels knows it already, so no end is told.
  expect(told.filter(({ type }) => type === 'signin.finished')).toEqual([])

  // Either may come through first.
  const both = await Promise.all([start(), start()])
  // Of two sign-ins started together one replaces the other. The first end to arrive belongs to
  // the replaced one, since the other goes on until its time is up.
  const replaced = await Promise.any(both.map(end))
  const left = both.find(sessionId => sessionId !== replaced!.sessionId)!
  expect(replaced).toMatchObject({ ok: false, error: 'Sign-in did not complete.' })
  // The replaced program is gone and the remaining one still runs, which the time limit below
  // needs.
  expect(await running()).toHaveLength(1)
  // Fifteen minutes are 900,000 milliseconds, enough to reach the limit.
  clock.advance(15 * 60_000)
  expect(await end(left)).toMatchObject({ ok: false, error: 'Sign-in timed out. Try again.' })
  await providerSignIns.whenEnded()
  expect(await running()).toEqual([])
  // One end for the replaced sign-in and one for the one out of time; the cancelled one adds none.
  expect(told.filter(({ type }) => type === 'signin.finished')).toHaveLength(2)
})

test('nothing is left when the application quits, not even of a sign-in that was just starting', async () => {
  const { start, running, told, providerSignIns } = await signInFixture('endless')
  await start()
  // Not awaited on purpose: the cancellation on the next line has to meet this sign-in while it is
  // still starting.
  const starting = start()
  providerSignIns.cancelAllProviderSignIns()
  // The start is rejected and gives no session, so nobody waits for an end that won't be told.
  await expect(starting).rejects.toThrow('Tallowmere is closing.')
  await providerSignIns.whenEnded()
  expect(await running()).toEqual([])
  expect(told.filter(({ type }) => type === 'signin.finished')).toEqual([])
  // After cancelling all, new sign-ins are refused until this call.
  providerSignIns.reopen()
  await start()
  expect(await running()).toHaveLength(1)
  // The play never ends by itself, so its program would outlast the test without this.
  providerSignIns.cancelAllProviderSignIns()
  await providerSignIns.whenEnded()
})

test('on Ruror Oviva the account is connected', async () => {
  const cloud = await startCloud()
  const apiKey = cloud.createApiKey()
  const stored = { backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: `raw:${apiKey}` }
  const { start, end, connections, models } = await signInFixture('confirm', { stored })
  // The cloud lists this provider under another id than the local runtime does, so the default of
  // the helper doesn't fit.
  expect(await end(await start('codex'))).toMatchObject({ ok: true })
  expect(await connections('codex')).toEqual(['chatgpt-plus-pro'])
  // Asked of the cloud itself, so the connection is known to be stored there and not only listed
  // by the application.
  expect((await callerOf(cloud, apiKey)('GET /v1/providers')).body).toHaveLength(1)
  expect((await models.listModels(true))[0]!.source).toEqual({ kind: 'plan', label: 'Your ChatGPT plan' })
  await cloud.close()
})

test("on a server of the person's own a sign-in counts when that server has it", async () => {
  const elsewhere = await TestServer.start()
  const stored = { backend: 'remote', serverUrl: elsewhere.url, serverToken: `raw:${elsewhere.token}` }
  const { start, end, live, settings, program, providers } = await signInFixture('confirm', { stored })
  // The same play succeeds elsewhere in these tests. Here the server in use doesn't have the new
  // connection, so the sign-in doesn't count.
  expect(await end(await start())).toMatchObject({ ok: false, error: 'Sign-in did not complete.' })

  // This server shares the runtime home with the sign-in program, so it can see what the program
  // stores.
  const here = await TestServer.start({ home: program.effectiveRuntimeHome() })
  settings.updateSettings({ serverUrl: here.url, serverToken: here.token })
  // The changed address and token are put to use by a new connection, which must stand before the
  // provider calls below.
  await live.connection.reconnect()
  // Clears what the first attempt may have left in the shared home, so that the success below is
  // owed to the new sign-in.
  await providers.disconnectProvider({ providerId: CHATGPT })
  expect(await end(await start())).toMatchObject({ ok: true })
})
