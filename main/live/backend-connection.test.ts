// The connection with real runtimes behind it, and the plug pulled at the worst moments.

import { readFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { startCloud } from '../../platform/cloud/index.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import { TestServer } from '../../platform/letta-runtime/server.fixture.ts'
import { liveFixture } from './live.fixture.ts'
import { shutdownForQuit } from './shutdown.ts'
import type { Turn } from './turn.ts'

// Drives the live connection against real runtime processes and against servers and clouds started
// for the purpose, and checks what becomes of it when it is cancelled, killed, reconfigured or
// shut. The fixture supplies the connection with its settings, runtime and recorded events, and
// small helpers kill the process or wait for it. Replies are stubs that startedTurn puts into
// live.turns and that note how they were ended. Where restarts are at stake, a ManualClock holds
// them back until it is advanced.
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Vitest runs a function returned from beforeEach as cleanup after the test, which here gives
  // the console back.
  return () => void vi.restoreAllMocks()
})

type Fixture = Awaited<ReturnType<typeof liveFixture>>

/** Waits until the runtime's process listens, as a connect in progress finds it. */
const listening = ({ runtime }: Fixture) => new Promise<void>(resolve => runtime.once('ready', () => resolve()))
/**
 * SIGKILL can't be caught, so the runtime has no chance to say goodbye. A process must be running,
 * or reading its pid throws.
 */
const kill = async ({ runtimes }: Fixture) => process.kill((await runtimes())[0]!.pid, 'SIGKILL')
const statuses = ({ eventsOf }: Fixture) => eventsOf('connection').map(({ state }) => state.status)
/**
 * Both endings become plain text, and the rejection is handled from the start. A connect may thus
 * fail while the test awaits something else without counting as an unhandled rejection.
 */
const outcome = (work: Promise<unknown>) =>
  work.then(
    () => 'fine',
    (error: Error) => error.message,
  )

const CANCELLED = 'The runtime connection was cancelled.'
const RESTARTING = 'The Letta runtime is restarting. Try again in a moment.'

describe('a connect', () => {
  test('is shared by everybody who asks meanwhile, and quietly fails for all when it is cancelled', async () => {
    const fixture = await liveFixture()
    const { connection } = fixture.live
    const [one, other] = await Promise.all([connection.ensureClient(), connection.ensureClient()])
    expect(one).toBe(other)
    expect(await fixture.runtimes()).toHaveLength(1)
    await connection.disconnect()

    // Neither ask is awaited here, so the disconnect meets both while they are still connecting.
    const asking = [outcome(connection.ensureClient()), outcome(connection.ensureClient())]
    await connection.disconnect()
    expect(await Promise.all(asking)).toEqual([CANCELLED, CANCELLED])
    // The first connect accounts for connecting and ready, the cancelled one for the last
    // connecting. Neither disconnect nor cancellation adds a status of its own.
    expect(statuses(fixture)).toEqual(['connecting', 'ready', 'connecting'])
  })

  test('fails when the runtime is killed in its middle, says how it ended and leaves nothing behind', async () => {
    const fixture = await liveFixture({ env: { LETTA_FAULTS: 'agent_list silent' } })
    const { connection } = fixture.live
    const asking = outcome(connection.ensureClient())
    // The helper subscribes to an event that comes once, so it has to be called right after the
    // ask. A ready emitted earlier would be missed and the wait wouldn't end.
    await listening(fixture)
    await kill(fixture)
    expect(await asking).toMatch(/^The runtime /)
    // The state keeps the very message that the asker received.
    expect(connection.getConnection()).toEqual({ status: 'error', backend: 'local', error: await asking })
    await fixture.runtime.whenStoppedStrict(5000)
    await expect(fixture.live.control.connect()).rejects.toThrow('Not connected to Letta.')
  })

  test('gives way to a reconnect, whose runtime stays', async () => {
    const fixture = await liveFixture({ env: { LETTA_FAULTS: 'agent_list slow 700' } })
    const { connection } = fixture.live
    const first = outcome(connection.ensureClient())
    await listening(fixture)
    // Two reconnects in a row overtake the first connect. That one ends as cancelled, both
    // reconnects settle, and a single runtime is left.
    const second = connection.reconnect()
    const third = connection.reconnect()
    expect(await first).toBe(CANCELLED)
    await second
    expect(await third).toMatchObject({ status: 'ready' })
    expect(await fixture.runtimes()).toHaveLength(1)
    expect(await (await connection.ensureClient()).agents.list()).toEqual([])
  })

  test.each(['a connect', 'a reconnect'])('during %s the application can be quit', async moment => {
    const fixture = await liveFixture({ env: { LETTA_FAULTS: 'agent_list slow 5000' } })
    const { live, runtime } = fixture
    const asking = outcome(live.connection.ensureClient())
    await listening(fixture)
    // In the plain case this is null, and awaiting it further down passes at once.
    const reconnecting = moment === 'a reconnect' ? live.connection.reconnect() : null
    // The slow list keeps the connect unfinished, so quitting has to cancel it. Afterwards no
    // runtime is left and a new ask is refused.
    await shutdownForQuit(live, runtime, { cancel: [], close: [], reopen: [] }, 10_000)
    expect(await asking).toBe(CANCELLED)
    await reconnecting
    expect(await fixture.runtimes()).toEqual([])
    await expect(live.connection.ensureClient()).rejects.toThrow('Tallowmere is closing.')
  })
})

describe("a server of the person's own", () => {
  test('is reached at its address; without one, or without a server there, the person reads why', async () => {
    const server = await TestServer.start()
    const remote = { backend: 'remote', serverUrl: '' }
    const fixture = await liveFixture({ stored: remote })
    const { live, settings } = fixture
    await expect(live.connection.ensureClient()).rejects.toThrow('Add your Letta server URL in Settings.')

    settings.updateSettings({ serverUrl: server.url, serverToken: server.token })
    const ready = { status: 'ready', backend: 'remote', detail: server.url, providers: true }
    expect(await live.connection.reconnect()).toEqual(ready)
    // A remote server needs no process of ours: there is neither an own server nor a runtime.
    expect([live.connection.server, await fixture.runtimes()]).toEqual([null, []])

    await server.end('SIGKILL')
    expect(await live.connection.reconnect()).toEqual({
      status: 'error',
      backend: 'remote',
      error: `Could not reach the Letta server at ${server.url}. Check that it is running and that the URL is correct.`,
    })
  })

  test('that was exchanged during the connect is not taken for the other', async () => {
    const server = await TestServer.start({ env: { LETTA_FAULTS: 'agent_list slow 300' } })
    const { live, settings } = await liveFixture({ stored: { backend: 'remote', serverUrl: server.url } })
    settings.updateSettings({ serverToken: server.token })
    const asking = outcome(live.connection.ensureClient())
    // The token changes after the connect has begun with the former one. Its result would belong
    // to the earlier account, so the connect must fail and not become ready.
    settings.updateSettings({ serverToken: 'another' })
    expect(await asking).toBe('Account changed while connecting.')
  })
})

describe('Ruror Oviva', () => {
  // Sets up two different credentials, one as the sign-in's token and one as the stored apiKey, so
  // that a test can tell which was used. With renew a test replaces the token and tells the
  // listeners; null stands for a sign-in that yields none.
  async function cloudFixture(signedIn: boolean) {
    const cloud = await startCloud()
    onTestFinished(cloud.close)
    let token: string | null = cloud.createApiKey()
    const renewals = new Set<(token: string) => void>()
    const fixture = await liveFixture({
      stored: { backend: 'cloud', apiBaseUrl: cloud.apiUrl },
      lettaSignIn: {
        // The variable is read at each call, so a token set by renew counts from the next ask on.
        currentLettaAccessToken: async () => token,
        onLettaAccessToken(listener) {
          renewals.add(listener)
          return () => renewals.delete(listener)
        },
      },
    })
    fixture.settings.updateSettings({ apiKey: cloud.createApiKey() })
    const credential = { kind: 'oauth', accessToken: token, refreshToken: 'r', expiresAt: Date.now() + 1e6 } as const
    if (signedIn) fixture.settings.saveLettaCredential(credential)
    // Linux shows here the environment that a process was started with, its entries separated by
    // NUL characters.
    const environment = async () => readFileSync(`/proc/${(await fixture.runtimes())[0]!.pid}/environ`, 'utf8')
    const renew = (next: string | null) => {
      token = next
      for (const listener of renewals) listener(next ?? '')
    }
    return { ...fixture, cloud, environment, renew }
  }

  test.each([true, false])('serves its companions through the own runtime (signed in: %s)', async signedIn => {
    const { live, newCompanion, environment, renew } = await cloudFixture(signedIn)
    await newCompanion('Ana')
    const { connection } = live
    expect((await (await connection.ensureClient()).agents.list()).map(({ name }) => name)).toEqual(['Ana'])
    expect(connection.getConnection()).toMatchObject({ status: 'ready', detail: 'Ruror Oviva', providers: true })
    // The key may belong to another account: who is signed in never works with it.
    expect(/^LETTA_API_KEY=./m.test((await environment()).replaceAll('\0', '\n'))).toBe(!signedIn)
    // In the link the key must be missing altogether. The process may still carry it empty, since
    // the pattern above asks for at least one character after the equals sign.
    const link = connection.cloudLink!
    expect('LETTA_API_KEY' in link.backend.env).toBe(!signedIn)
    if (!signedIn) return
    // The link was fetched before the renewal and must give the new token without another connect.
    renew('renewed')
    expect([link.token(), link.backend.credentials?.current()]).toEqual(['renewed', 'renewed'])
  })

  test('tells two computers of one name apart, and knows each again', async () => {
    const [one, other] = await Promise.all([cloudFixture(false), cloudFixture(false)])
    // Each call reconnects before it reads the id from the runtime's environment, so calling it
    // twice for one fixture compares the ids of two connects.
    const deviceOf = async ({ live, environment }: typeof one) => {
      await live.connection.reconnect()
      return /LETTA_RUNTIME_ENVIRONMENT_DEVICE_ID=([^\0]+)/.exec(await environment())?.[1]
    }
    const device = await deviceOf(one)
    // Its settings may have been copied from a computer of another name.
    expect(device).toContain(hostname())
    expect(await deviceOf(one)).toBe(device)
    // Both fixtures run on the same host, so the host's name alone can't account for the
    // difference.
    expect(await deviceOf(other)).not.toBe(device)
  })

  test('is not entered with the key when the sign-in cannot be renewed', async () => {
    const { live, renew, runtimes } = await cloudFixture(true)
    // The stored apiKey is still there, yet the connect must fail and start no runtime instead of
    // falling back on it.
    renew(null)
    await expect(live.connection.ensureClient()).rejects.toThrow(
      "Tallowmere couldn't renew your Letta sign-in just now.",
    )
    expect(await runtimes()).toEqual([])
  })

  test('is entered once there is a network, when there was none at the start', async () => {
    const { live, cloud, renew } = await cloudFixture(true)
    renew(null)
    await cloud.close()
    await expect(live.connection.ensureClient()).rejects.toThrow()
    // The new cloud takes the old port because the stored address still points there.
    const back = await startCloud({ port: Number(new URL(cloud.apiUrl).port) })
    onTestFinished(back.close)
    // Nobody calls ensureClient again: the news of a token has to bring about the connect by
    // itself.
    renew(back.createApiKey())
    await eventually(() => expect(live.connection.getConnection().status).toBe('ready'))
  })

  test('is entered also when the network came while the first connect failed', async () => {
    const { live, cloud, renew } = await cloudFixture(true)
    renew(null)
    await expect(live.connection.ensureClient()).rejects.toThrow()
    // Here the cloud was up all along and only the token was missing, so its arrival after the
    // failure must be enough.
    renew(cloud.createApiKey())
    await eventually(() => expect(live.connection.getConnection().status).toBe('ready'))
  })

  test('keeps this computer as a place for turns over a reconnect, not over a change', async () => {
    const { live, settings, serve } = await cloudFixture(true)
    // The spaces around the name are deliberate; it is expected to be offered as "Desk".
    settings.updateSettings({ reachableComputer: true, computerName: ' Desk ' })
    const offers: (string | null)[] = []
    serve({
      setComputerListener: (_backend, on, identity) => offers.push(on ? identity!.name : null),
    })
    await live.connection.ensureClient()
    await eventually(() => expect(offers).toEqual(['Desk']))
    await live.connection.reconnect()
    // The reconnect offers the computer a second time with no null between, so the place wasn't
    // withdrawn meanwhile.
    await eventually(() => expect(offers).toEqual(['Desk', 'Desk']))
    settings.updateSettings({ apiKey: 'another' })
    await live.connection.disconnect()
    // Once the key has changed, the disconnect does withdraw it: the last offer is null.
    expect(offers.at(-1)).toBeNull()
  })
})

/** A reply as the connection sees it. */
function startedTurn(live: Fixture['live'], conversationId: string, state: Partial<Turn> = {}) {
  // Collects in order how the reply was ended, so that a test can compare both the kind of ending
  // and its sequence.
  const ends: unknown[] = []
  const turn = {
    conversationId,
    stopped: false,
    finished: false,
    handoffBlocked: false,
    // A second finish does nothing, and neither does one on a reply whose handoff is blocked; that
    // one can only be let go through detach. A stopped reply notes "stopped" in place of the
    // error.
    finish(error?: string) {
      if (turn.finished || turn.handoffBlocked) return
      turn.finished = true
      live.turns.delete(conversationId)
      ends.push(turn.stopped ? 'stopped' : error)
    },
    detach() {
      live.turns.delete(conversationId)
      ends.push('let go')
    },
    closeSession: () => void ends.push('closed'),
    ...state,
  } as Turn
  live.turns.set(conversationId, turn)
  return { turn, ends }
}
/**
 * A client of its own marks a reply as running somewhere other than on the local runtime.
 */
const elsewhere = { executionClient: {} } as Partial<Turn>

test('a lost runtime ends the replies that ran on it, comes back by itself, and is given up in the end', async () => {
  const restartClock = new ManualClock()
  const fixture = await liveFixture({ restartClock })
  const { live, runtime, eventsOf } = fixture
  const { connection } = live
  const newRuntimes: string[] = []
  fixture.serve({ clearQuarantineForNewRuntime: identity => newRuntimes.push(identity) })
  await fixture.newCompanion('Wren')
  // This reply is already stopped, yet the restart message is expected below. The stub notes that
  // message only if stopped is false at finish, so the connection has to clear the flag before it.
  const here = startedTurn(live, 'here', { stopped: true })
  const away = startedTurn(live, 'away', elsewhere)
  const preparation = new AbortController()
  live.preparingTurns.set('new:1', preparation)
  // Bound to the control generation of this moment, the lifetime must be aborted when the runtime
  // is lost.
  const lifetime = live.connectionLifetime(live.control.controlGeneration())

  await kill(fixture)
  await fixture.event(({ type }) => type === 'connection' && connection.getConnection().status === 'connecting')
  await eventually(() => expect(runtime.restartCount).toBe(1))
  expect(here.ends).toEqual(['The Letta runtime restarted. Send your message again.'])
  expect(away.ends).toEqual([])
  // The reply elsewhere outlives the loss and is still listed while the connection restarts.
  expect(connection.getConnection()).toMatchObject({ status: 'connecting', activeRemoteConversationIds: ['away'] })
  expect([preparation.signal.aborted, lifetime.signal.aborted, live.preparingTurns.size]).toEqual([true, true, 0])
  await expect(connection.ensureClient()).rejects.toThrow(RESTARTING)

  // Until the clock moves the restart is only due, which is why the ask above was refused.
  restartClock.advance(1000)
  await eventually(() => expect(connection.getConnection().status).toBe('ready'))
  expect((await (await connection.ensureClient()).agents.list()).map(({ name }) => name)).toEqual(['Wren'])
  expect(await live.control.serverBackend()).toBe('local')
  // One entry stands for the first runtime and one for its replacement.
  expect(newRuntimes).toEqual(['local', 'local'])

  // The count begins at 2 because the first kill came above. Kills 2 to 4 are each followed by a
  // restart; after the fifth the loop breaks, as none will come. Being ready in between doesn't
  // reset the count.
  for (let failure = 2; failure <= 5; failure++) {
    await kill(fixture)
    if (failure === 5) break
    await eventually(() => expect(runtime.restartCount).toBe(failure))
    restartClock.advance(30_000)
    await eventually(() => expect(connection.getConnection().status).toBe('ready'))
  }
  const reason = 'The runtime failed 5 times in a row. Check the log, then start it again.'
  await eventually(() => expect(connection.getConnection()).toMatchObject({ status: 'error', error: reason }))
  // An ordinary ask doesn't revive a runtime that was given up; only the explicit reconnect that
  // follows does.
  await expect(connection.ensureClient()).rejects.toThrow(`${reason} Press Reconnect to start it again.`)
  expect(await connection.reconnect()).toMatchObject({ status: 'ready' })
  expect(eventsOf('connection').at(-1)?.state.status).toBe('ready')
})

test('a reconnect does not wait for the restart that is due, and nothing else starts then', async () => {
  const restartClock = new ManualClock()
  const fixture = await liveFixture({ restartClock })
  const { connection } = fixture.live
  await connection.ensureClient()
  await kill(fixture)
  await eventually(() => expect(fixture.runtime.restartCount).toBe(1))
  // The restart clock hasn't moved, so this runtime can't come from the restart that is due.
  expect(await connection.reconnect()).toMatchObject({ status: 'ready' })
  const [started] = await fixture.runtimes()
  // Now the time of that restart passes. The pid must stay the same, which shows that it neither
  // added a runtime nor replaced this one.
  restartClock.advance(60_000)
  expect(await (await connection.ensureClient()).agents.list()).toEqual([])
  expect((await fixture.runtimes()).map(({ pid }) => pid)).toEqual([started!.pid])
})

// Each row holds settings laid over a local backend and the pair that setGatewayTarget should
// receive: a value from the target's environment, undefined where there is no target, and whether
// to start now.
test.each([
  ['is led to the runtime, and started only where channels were used', {}, ['1', false]],
  ['starts with the runtime then', { channelsUsed: true }, ['1', true]],
  [
    'has no place beside another computer',
    { channelsUsed: true, backend: 'cloud', executionComputer: { deviceId: 'desk', name: 'Desk' } },
    [undefined, false],
  ],
])('the channel gateway %s', async (_case, stored, expected) => {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const { live, settings, serve } = await liveFixture({
    stored: { backend: 'local', ...stored, apiBaseUrl: cloud.apiUrl },
  })
  settings.updateSettings({ apiKey: cloud.createApiKey() })
  const told: unknown[][] = []
  serve({
    setGatewayTarget: (target, startNow) => told.push([target?.env.LETTA_LOCAL_BACKEND_EXPERIMENTAL, startNow]),
  })
  await live.connection.ensureClient()
  // The whole list is compared, so a connect has to tell the gateway exactly once.
  expect(told).toEqual([expected])
  await live.connection.disconnect()
  // The disconnect takes the target away, also where none had been given.
  expect(told).toEqual([expected, [undefined, false]])
})

test('a disconnect ends each reply as it must, and forgets what belonged to the connection', async () => {
  const { live, eventsOf, serve } = await liveFixture({ stored: { backend: 'remote' } })
  // Four replies that differ only in their state, so that one disconnect shows the ending of each
  // kind.
  const turns = {
    running: startedTurn(live, 'running'),
    stopping: startedTurn(live, 'stopping', { stopped: true }),
    handedOff: startedTurn(live, 'handedOff', { handoffBlocked: true }),
    elsewhere: startedTurn(live, 'elsewhere', elsewhere),
  }
  const controller = new AbortController()
  const observer = vi.fn()
  live.destinationTurns.set('sent', {
    account: 'a',
    controller,
    activity: '',
    observer,
    acceptanceUnknown: false,
    stopped: false,
    release: async () => {},
  })
  live.lastReplies.set('running', 'Hello')
  live.agentNames.set('agent', 'Wren')
  live.preparingActivity.set('waiting', 'Busy somewhere else')
  // A watch that ends tells the window only where no handed-over message will.
  const handedOver: number[] = []
  // The size is noted at the moment of the call. The expected [0] means that it comes once, after
  // destinationTurns has been emptied.
  serve({ releaseAllMoveDestinations: () => handedOver.push(live.destinationTurns.size) })

  await live.connection.disconnect({ reason: 'Cut off.' })
  expect([handedOver, live.preparingActivity.size]).toEqual([[0], 0])
  // The reason reaches only the running reply. The one elsewhere notes "stopped" though it began
  // without that flag, so the disconnect must set it before finish. The handed-off reply is let go
  // and its session isn't closed.
  expect(Object.fromEntries(Object.entries(turns).map(([name, { ends }]) => [name, ends]))).toEqual({
    running: ['Cut off.', 'closed'],
    stopping: ['stopped', 'closed'],
    handedOff: ['let go'],
    elsewhere: ['stopped', 'closed'],
  })
  expect(controller.signal.aborted).toBe(true)
  expect(observer).toHaveBeenCalledOnce()
  // The names of companions survive a disconnect; replies and their last texts don't.
  expect([live.turns.size, live.destinationTurns.size, live.lastReplies.size, live.agentNames.size]).toEqual([
    0, 0, 0, 1,
  ])
  // A disconnect sends no connection event, even when it is given a reason.
  expect(eventsOf('connection')).toEqual([])

  // With failConnection, by contrast, the message stays readable as the connection's error.
  await live.connection.failConnection('Your sign-in has expired.')
  expect(live.connection.getConnection()).toMatchObject({ status: 'error', error: 'Your sign-in has expired.' })
})

// An address counts only for the backend that uses it: local ignores apiBaseUrl, remote takes
// serverUrl, and cloud takes apiBaseUrl or else the default.
test.each([
  [{ backend: 'local', apiBaseUrl: 'https://mine' }, 'local'],
  [{ backend: 'remote', serverUrl: 'ws://nas:4500' }, 'remote ws://nas:4500'],
  [{ backend: 'cloud' }, 'cloud https://usual'],
  [{ backend: 'cloud', apiBaseUrl: 'https://mine' }, 'cloud https://mine'],
])('the runtime of %o is named %s', async (stored, name) => {
  const { live } = await liveFixture({ stored, defaultApiUrl: () => 'https://usual' })
  // No connect comes before this, so the name has to follow from the settings alone.
  expect(live.connection.runtimeIdentity()).toBe(name)
})
