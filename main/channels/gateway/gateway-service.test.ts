/*
 * Runs the gateway service against real child processes while a manual clock decides when retries
 * and time limits fall due. Most tests use a small played child that writes back whatever lines
 * the request holds, so each test scripts its own answers, noise or silence. They follow one
 * service through start, failure, retry, stop and restart, and look at its status, its lease on
 * disk and its processes. One test drives the relay alone between two sockets, and the last two
 * use the real gateway through the channels fixture. Process events arrive in real time, so a test
 * waits with `soon` for a state before it advances the clock.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'
import { ManualClock } from '../../../bridge/manual-clock.fixture.ts'
import { processExists } from '../../../ground/programs/process-tree.ts'
import { ana, answeredWith } from '../../../platform/messengers/fixture/messengers.ts'
import { channelsFixture, soon } from '../channels.fixture.ts'
import { type GatewayParts, GatewayService } from './gateway-service.ts'
import { gatewayLeasePath } from './lease.ts'
import { startRelay } from './relay.ts'

vi.setConfig({ testTimeout: 90_000 })

/** Says what the command's `lines` say, with ID for the request's id. */
const PLAYED = `
require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
  const { requestId, command } = JSON.parse(line)
  for (const piece of command.command.lines ?? []) process.stdout.write(piece.replace('ID', requestId))
  if (command.command.complain) console.error(command.command.complain)
})
process.on('message', message => console.log('CHANNEL_GATEWAY_EVENT ' + JSON.stringify(message)))
process.send?.({ type: 'desktop_credentials_ready' })
console.log('CHANNEL_GATEWAY_READY\\r\\nCHANNEL_GATEWAY_READY')`
/**
 * Nothing has to listen here: the played `launch` ignores the relay's URL, so its child never
 * connects.
 */
const TARGET = { url: 'ws://127.0.0.1:1', token: 'token', env: {} }

function playedService(parts: Partial<GatewayParts> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'gateway-'))
  const clock = new ManualClock(Date.now())
  const children: ChildProcess[] = []
  // An object, so that a test can swap the script for the next launch; a child that already runs
  // keeps its own.
  const play = { script: PLAYED }
  const launch: GatewayParts['launch'] = ({ credentials }) => {
    // With `ipc` the child has `process.send`. Without credentials it has none, which is why the
    // script calls it with `?.`.
    const stdio = ['pipe', 'pipe', 'pipe', ...(credentials ? ['ipc'] : [])] as never
    children.push(spawn(process.execPath, ['-e', play.script], { stdio }))
    return children.at(-1)!
  }
  const service = new GatewayService({ clock, home: () => home, park: () => [], launch, ...parts })
  onTestFinished(() => {
    // SIGKILL, because some tests leave children that would run forever.
    for (const child of children) child.kill('SIGKILL')
    rmSync(home, { recursive: true, force: true })
  })
  // One response line with the literal `ID`, which the played child replaces with the id of the
  // request that brought it.
  const answered = (response: object) => [
    `CHANNEL_GATEWAY_RESPONSE ${JSON.stringify({ requestId: 'ID', ...response })}\n`,
  ]
  return {
    service,
    clock,
    children,
    play,
    answered,
    lease: gatewayLeasePath(home),
    status: service.status.channelServiceStatus,
    // The reply has no `ping_response` type, so it also relies on the fallback to the first
    // record.
    ping: () => service.gatewayRequest('ping', { lines: answered({ response: { messages: [{ pong: 1 }] } }) }),
  }
}

test('requests share one child, and each gets its own answer or failure', async () => {
  const { service, children, answered, ping, clock } = playedService()
  // Fails before a child is made, as there is no target yet.
  await expect(ping()).rejects.toThrow('Not connected to the runtime.')
  service.setGatewayTarget(TARGET, false)
  // Turns a failure into its message, so that answers and failures fit in one comparison.
  const ask = (lines: string[]) => service.gatewayRequest('x', { lines }).catch(error => error.message)
  const messages = (...messages: object[]) => answered({ response: { messages } })
  const [whole] = messages({ type: 'other' }, { type: 'x_response', n: 1 })
  // Broken JSON and noise are both ignored, which leaves this request pending until its time runs
  // out.
  const unanswered = ask(['CHANNEL_GATEWAY_RESPONSE {\n', 'noise\n'])
  // The first request writes its line in two pieces, cut after 20 characters, and must still get
  // one whole answer.
  expect(
    await Promise.all([
      ask([whole!.slice(0, 20), whole!.slice(20)]),
      ask(messages()),
      ask(messages({ success: false })),
      ask(messages({ success: false, error: 'No.' })),
      ask(answered({ error: 'Broken.' })),
    ]),
  ).toEqual([{ type: 'x_response', n: 1 }, 'No reply to x.', 'x failed.', 'No.', 'Broken.'])
  // The command limit exactly. The answered requests have cancelled their timers, so this one
  // alone expires, and the gateway stays open.
  clock.advance(30_000)
  expect([await unanswered, children.length]).toEqual(["The channel service didn't answer (x).", 1])

  const log = vi.spyOn(console, 'log')
  // Has no `lines`, so it gets no answer and is still pending when the shutdown comes. The token
  // in its complaint must not reach the log.
  const cutOff = service.gatewayRequest('x', { complain: 'GET /bot123456:AAE0fGhIjKlMnOpQrStUvWxYz012345678/getMe' })
  await soon(() => log.mock.calls).toEqual([['[channels] GET /bot[redacted]/getMe']])
  const stopped = service.shutdownGateway()
  await expect(cutOff).rejects.toThrow('The channel service was stopped.')
  await stopped
  await expect(ping()).rejects.toThrow('Tallowmere is closing.')
})

test('failed starts wait longer each time, and a request gets in between only after a gap', async () => {
  const { service, clock, play, status, ping, lease, children } = playedService()
  // Ends before the ready line, so each start counts as a failed attempt and the delay grows.
  play.script = 'process.exit(3)'
  service.setGatewayTarget(TARGET, true)
  // The four delays, then the last one again. Each must show in the status before the clock moves
  // on to that retry.
  for (const delay of [5_000, 15_000, 60_000, 300_000, 300_000]) {
    await soon(status).toMatchObject({ state: 'failed', nextRetryAt: clock.now() + delay })
    clock.advance(delay)
  }
  // The advance in the last round set off a sixth start; its failure is the one that waits now.
  await soon(() => clock.waits).toEqual([300_000])
  play.script = PLAYED
  // One second short of the 15-second gap since that failure, so the request is refused without a
  // start, although the retry itself is minutes away.
  clock.advance(14_000)
  await expect(ping()).rejects.toThrow(
    "isn't running (The channel service stopped (code 3).). Tallowmere will try again",
  )
  // The gap is now exactly 15 seconds, which is enough: the request drops the planned retry and
  // starts the child itself.
  clock.advance(1_000)
  expect(await ping()).toEqual({ pong: 1 })
  await expect(service.recoverChannelService()).rejects.toThrow('The channel service is running.')

  // The next child will run but say nothing. The one killed here had been ready, which reset the
  // count, so its failure is back at five seconds.
  play.script = 'setInterval(() => {}, 1000)'
  children.at(-1)!.kill('SIGKILL')
  await soon(status).toMatchObject({
    reason: 'The channel service stopped (code null).',
    nextRetryAt: clock.now() + 5_000,
  })
  clock.advance(5_000)
  // The retry has launched the silent child, and the start limit is the only timer left.
  await soon(() => clock.waits).toEqual([60_000])
  clock.advance(60_000)
  await soon(status).toMatchObject({ reason: "The channel service didn't start in time." })
  // The lease is released after the child has ended, so once it is gone the process must be gone
  // too.
  await soon(() => existsSync(lease)).toBe(false)
  expect(processExists(children.at(-1)!.pid!)).toBe(false)
})

test('a stop wins over a start, and a child that won’t end blocks its successor until it does', async () => {
  // Every attempt to end the child fails, as if it had outlived both signals.
  const { service, play, status, ping, lease, children, clock } = playedService({
    terminate: () => Promise.reject(new Error('It lives on.')),
  })
  play.script = 'setInterval(() => {}, 1000)'
  service.setGatewayTarget(TARGET, false)
  const waiting = ping()
  // Waits for the launch, so that the shutdown meets a start that already has a child and hangs at
  // the ready line.
  await soon(() => children).toHaveLength(1)
  await expect(service.shutdownGateway()).rejects.toThrow('It lives on.')
  await expect(waiting).rejects.toThrow('The channel service was stopped.')
  // Neither the start limit nor a retry is left, but the lease stays because the child still runs.
  expect([status().state, clock.waits, existsSync(lease)]).toEqual(['off', [], true])

  service.reopenGatewayAfterFailedQuit()
  play.script = PLAYED
  // The new start first awaits the end of the old child, and fails with that error before
  // launching anything.
  await expect(ping()).rejects.toThrow('It lives on.')
  // The exit releases the lease and clears the failed stop, so the retry five seconds later gets
  // through.
  children[0]!.kill()
  await once(children[0]!, 'exit')
  clock.advance(5_000)
  await soon(status).toMatchObject({ state: 'running' })
})

test('a lease that changed under a gateway doesn’t hold up its stop, and blocks the next start', async () => {
  const { service, status, ping, lease, clock } = playedService()
  service.setGatewayTarget(TARGET, false)
  await ping()
  // This test's own process is named as owner and child, so both are alive; the different nonce
  // makes it somebody else's lease.
  const record = { ownerPid: process.pid, childPid: process.pid, startNonce: 'another' }
  writeFileSync(join(lease, 'owner.json'), JSON.stringify(record))
  // Resolves although the release fails: that is merely logged, and the changed record stays.
  await service.shutdownGateway()
  service.reopenGatewayAfterFailedQuit()
  await expect(ping()).rejects.toThrow('Another Tallowmere is running the channel service')
  expect(status()).toMatchObject({ state: 'blocked', nextRetryAt: clock.now() + 300_000 })
  // A blocked service has a gap of 60 seconds between request starts, so 59 are too few.
  clock.advance(59_000)
  await expect(ping()).rejects.toThrow("isn't running")

  // Gives the id of a process that did exist and has ended.
  const gone = spawn(process.execPath, ['-e', ''])
  await once(gone, 'exit')
  writeFileSync(join(lease, 'owner.json'), JSON.stringify({ ...record, ownerPid: gone.pid, childPid: gone.pid }))
  // 59 and 241 seconds make the 300 of the blocked retry, which now finds both processes gone and
  // moves the lease aside.
  clock.advance(241_000)
  await soon(status).toMatchObject({ state: 'running', recovered: expect.stringMatching(/both exited; .*\.stale-/) })
})

test('the child gets the sign-in when it asks, and each renewal while it runs', async () => {
  const { service } = playedService()
  const events: unknown[] = []
  // Stands in for the sign-in's subscribers; its size shows whether the gateway has ended its
  // subscription.
  const renewals = new Set<(token: string) => void>()
  const subscribe = (listener: (token: string) => void) => {
    renewals.add(listener)
    return () => renewals.delete(listener)
  }
  service.setGatewayEventListener(event => events.push(event))
  service.setGatewayTarget({ ...TARGET, credentials: { current: () => 'first', subscribe } }, true)
  // The ready event and the echoed first token. The subscription is in place by then, so the
  // renewal below reaches the child.
  await soon(() => events).toHaveLength(2)
  for (const renewed of renewals) renewed('second')
  // The played child reports each message it receives as an event, so these are the tokens that
  // really arrived.
  await soon(() => events).toEqual([
    { type: 'tallowmere_gateway_ready' },
    ...['first', 'second'].map(accessToken => ({ type: 'desktop_credentials', accessToken })),
  ])
  await service.shutdownGateway()
  expect(renewals.size).toBe(0)
})

test('the relay takes only its secret path, adds the token, and keeps early frames in order and kind', async () => {
  const runtime = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  await once(runtime, 'listening')
  const got: unknown[] = []
  runtime.on('connection', (socket, { headers }) => {
    socket.on('message', (data, binary) => got.push([headers.authorization, String(data), binary]))
  })
  const relay = await startRelay({ url: `ws://127.0.0.1:${(runtime.address() as AddressInfo).port}`, token: 'secret' })
  onTestFinished(() => runtime.close(relay.close))
  // One character more makes it another path, which the relay refuses.
  await expect(once(new WebSocket(`${relay.url}0`), 'open')).rejects.toThrow('401')
  const gateway = new WebSocket(relay.url)
  await once(gateway, 'open')
  // Sent as soon as the socket opens, when the relay's own connection to the runtime may still be
  // on its way. The Buffer must arrive as a binary frame, the string as text.
  gateway.send('one')
  gateway.send(Buffer.from('two'))
  await soon(() => got).toEqual([
    ['Bearer secret', 'one', false],
    ['Bearer secret', 'two', true],
  ])
  // Dropping the runtime's side must also close the gateway's side.
  for (const socket of runtime.clients) socket.terminate()
  await once(gateway, 'close')
})

test('the real gateway comes back after a kill, and doesn’t start over accounts that can’t be checked', async () => {
  const { ask, setUp, telegram, clock, gatewayPid, root } = await channelsFixture()
  const bot = telegram.newBot()
  await setUp('telegram', bot.token)
  const lock = join(root, 'telegram/accounts.json.tallowmere-write-lock')
  // With this lock in place the accounts can't be checked, so the retry must fail instead of
  // starting.
  mkdirSync(lock)
  process.kill(gatewayPid(), 'SIGKILL')
  // Written while no gateway runs; the answer at the end shows that the message wasn't lost.
  bot.write(ana, answeredWith('telegram', 'Back again'))
  await soon(ask.getChannelServiceStatus).toMatchObject({ state: 'failed' })
  clock.advance(5_000)
  await soon(() => ask.getChannelServiceStatus().reason).toBe(
    "The channel service didn't start: couldn't check which bots belong here (Cannot lock telegram accounts before gateway startup).",
  )

  // Dates the lock back by 61 seconds. It no longer stops the start, as the next failure is about
  // Discord.
  utimesSync(lock, 0, Date.now() / 1000 - 61)
  mkdirSync(join(root, 'discord'))
  writeFileSync(join(root, 'discord/accounts.json'), '{"accounts":[null]}')
  await expect(ask.recoverChannelService()).rejects.toThrow('Cannot verify discord accounts')
  rmSync(join(root, 'discord/accounts.json'))
  expect(await ask.recoverChannelService()).toMatchObject({ state: 'running' })
  await soon(() => bot.textsIn(ana.id)).toEqual(['Back again'])
  // The check leaves nothing behind in the folder, such as a lock of its own.
  expect(readdirSync(join(root, 'discord'))).toEqual([])
})

test('a gateway that ignores the polite signal is killed before its lease goes', async () => {
  const { ask, live, gatewayPid } = await channelsFixture({ fault: 'stop ignore' })
  await ask.listChannels()
  const first = gatewayPid()
  // Brings a second gateway while the first ignores the signal to stop; afterwards the first must
  // be gone and the second alive.
  await live.connection.reconnect()
  await ask.listChannels()
  expect([processExists(first), processExists(gatewayPid())]).toEqual([false, true])
})
