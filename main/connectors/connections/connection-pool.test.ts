/*
 * Drives the connection pool through the connectors' own interface, partly against real servers
 * and mostly against a scripted client. The real ones show what needs a process or a socket: a
 * broken connection, a restart, an exit code. The scripted tests move a clock by hand, so that
 * limits of seconds or of an hour pass at once. They typically hold back a connect or an answer,
 * wait until it has begun, move the clock and then let go; moving it earlier would miss a limit
 * that isn't running yet. The proof is mostly in `client.connects`, which keeps the config and the
 * `closed` state of each connect.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { RefusedCallError } from '#letta-client'
import { listProcesses, processExists } from '../../../ground/programs/process-tree.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { serveOnLoopback } from '../../../platform/loopback.fixture.ts'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { AGENT, connectorsFixture, textOf, warnings } from '../fixture/connectors.ts'
import { scriptedClient } from '../fixture/played-servers.ts'
import { everythingLine, everythingOnTheWeb } from '../fixture/real-servers.ts'

function scripted() {
  const client = scriptedClient()
  const fixture = connectorsFixture({ connect: client.connect })
  // The lower-case `authorization` shows that a token replaces it whatever its case, and `X-Own`
  // that other headers stay.
  const id = fixture.add({ url: 'https://notes.example/mcp', headersText: 'authorization: Basic old\nX-Own: 1' })
  /** Connects end when the test lets them. */
  function holdConnects(): () => void {
    // Once released, the promise stays resolved, so later connects pass at once although the hook
    // is still in place.
    const { promise, resolve } = Promise.withResolvers<void>()
    client.beforeConnect = () => promise
    return resolve
  }
  // An entry appears when a connect begins, so this also counts those that are held, and those
  // that have since closed.
  const connected = (count: number) => eventually(() => expect(client.connects).toHaveLength(count))
  return { ...fixture, client, id, holdConnects, connected }
}

test.each(['stdio', 'streamableHttp', 'sse'] as const)(
  "the protocol's example server is used over %s",
  async transport => {
    const { connectors, add, tool } = connectorsFixture()
    const where =
      transport === 'stdio'
        ? { kind: 'command' as const, commandLine: everythingLine }
        : { kind: 'url' as const, url: (await everythingOnTheWeb(transport)).url }
    // The unsaved input takes the way that never joins the pool; the stored connector below takes
    // the pooled one.
    expect(await connectors.testConnectorInput({ name: '', agentIds: [], ...where })).toContainEqual(
      expect.objectContaining({ name: 'echo', enabled: true, group: 'Tools' }),
    )
    expect(await connectors.testConnector(add(where))).toContainEqual(
      expect.objectContaining({ name: 'get-sum', group: 'Get' }),
    )
    expect(textOf(await (await tool('get-sum')).call({ a: 2, b: 3 }))).toContain('5')
    expect((await (await tool('get-tiny-image')).call()).content).toContainEqual(
      expect.objectContaining({ mimeType: 'image/png' }),
    )
    // An argument of the wrong type comes back as a result with `isError`; the call itself doesn't
    // reject.
    expect(await (await tool('get-sum')).call({ a: 'two' })).toMatchObject({ isError: true })
  },
  60_000,
)

test.each(['streamableHttp', 'sse'] as const)(
  'a call ends when its server dies over %s',
  { timeout: 60_000 },
  async transport => {
    const { add, tool } = connectorsFixture()
    const { url, pullPlug } = await everythingOnTheWeb(transport)
    add({ url })
    const slow = await tool('trigger-long-running-operation')
    const endless = slow.call({ duration: 600, steps: 1 })
    // A second call that completes shows that the server is answering while the endless one is
    // open. Without it the plug might be pulled before the first call was sent, which would be
    // another failure.
    expect(textOf(await slow.call({ duration: 1, steps: 1 }))).toContain('completed')
    pullPlug()
    expect(textOf(await endless)).toBe(
      'The call failed; its outcome may be unknown. It was not retried. The connection broke before the server had answered.',
    )
  },
)

test.each(['streamableHttp', 'sse'] as const)(
  'a server that was started anew over %s takes the next call, and one that is off is found out',
  { timeout: 60_000 },
  async transport => {
    const { connectors, add, tool } = connectorsFixture()
    const server = await everythingOnTheWeb(transport)
    const id = add({ url: server.url })
    // The tool is fetched before the restart, so the call below has to get past a connection whose
    // server is gone.
    const sum = await tool('get-sum')
    const { pullPlug } = await server.restart()
    expect(textOf(await sum.call({ a: 2, b: 3 }))).toBe('The sum of 2 and 3 is 5.')
    pullPlug()
    // On a busy computer the system takes a last connection for a server that is gone.
    await eventually(() => expect(connectors.testConnector(id)).rejects.toThrow('ECONNREFUSED'))
    // Here the connect itself fails before the call is sent, so the text can say that nothing was
    // done. A connection that breaks during a call leaves the outcome unknown.
    expect(textOf(await sum.call({ a: 2, b: 3 }))).toMatch(/^The call failed; nothing was done\. .*ECONNREFUSED/)
  },
)

test('a failure is told in words, and without what was sent', async () => {
  const { connectors } = connectorsFixture()
  const { url } = await serveOnLoopback((request, response) => {
    // The body repeats the key that was sent: 210 characters, the 30 of the header, then 151 more.
    // These 391 exceed the 300 that the last check allows, so that one answer tests both the
    // redaction and the shortening.
    const said = `${'word '.repeat(42)}${request.headers['x-own']} ${'more '.repeat(30)}`
    response.writeHead(Number(request.url!.slice(1))).end(said)
  })
  // `target` is spread last, so its own `headersText` replaces the default one.
  const failureOf = (target: { url: string; headersText?: string } | { commandLine: string }) =>
    connectors
      .testConnectorInput({
        name: '',
        agentIds: [],
        kind: 'url' in target ? 'url' : 'command',
        headersText: 'X-Own: open sesame and then some more',
        ...target,
      })
      .catch(error => error.message)
  expect(await failureOf({ url: `${url}/401` })).toBe('It needs you to sign in first. Use Sign in.')
  // With the same status 401 the advice depends on whether an Authorization header was configured:
  // without one it is to sign in, with one to check the key.
  const headersText = 'Authorization: Bearer mistyped'
  expect(await failureOf({ url: `${url}/401`, headersText })).toBe('It refused the key. Check the API key.')
  expect(await failureOf({ commandLine: 'no-such-program x' })).toBe(
    `Couldn't start "no-such-program". Is it installed?`,
  )
  expect(await failureOf({ commandLine: `"${process.execPath}" -e process.exit(3)` })).toBe(
    'The program ended by itself (exit code 3).',
  )
  // The script doesn't exist at first, so Node itself fails with code 1 and its error text; the
  // same command line then runs the script written below.
  const script = join(temporaryFolder(), 'server.mjs')
  const program = `"${process.execPath}" "${script}"`
  expect(await failureOf({ commandLine: program })).toMatch(
    /^The program ended by itself \(exit code 1\): Error.*: Cannot find module/,
  )
  // The output mentions signing in, yet has to be shown as it is and not become the advice to sign
  // in. Setting `exitCode` instead of calling `exit` lets the error output be written before the
  // program ends.
  writeFileSync(script, "console.error('Set NOTES_FOLDER first, or sign in with OAuth.'); process.exitCode = 2")
  expect(await failureOf({ commandLine: program })).toBe(
    'The program ended by itself (exit code 2): Set NOTES_FOLDER first, or sign in with OAuth.',
  )
  // This relies on nothing listening on that port.
  expect(await failureOf({ url: 'http://127.0.0.1:4019' })).toMatch(/^The server couldn't be reached .*ECONNREFUSED/)
  const refusal = await failureOf({ url: `${url}/500` })
  expect(refusal).toMatch(/^HTTP status 500.*\[redacted\]/)
  expect(refusal).toHaveLength(300)
})

test('one connection serves everybody until its configuration changes or it has been idle', async () => {
  const { connectors, client, id, change, clock } = scripted()
  // Both ask at the same time, and the second joins the connect that the first began.
  await Promise.all([connectors.testConnector(id), connectors.testConnector(id)])
  // The idle limit is 600 seconds. After 599 the connector is used, which starts the count anew,
  // so 1198 seconds in all still leave the first connection open.
  clock.advance(599_000)
  await connectors.testConnector(id)
  clock.advance(599_000)
  expect(client.connects).toMatchObject([{ closed: false }])

  change(id, { oauth: { accessToken: 'new', clientId: 'c' } })
  await connectors.testConnector(id)
  // The new token changes the digest of the config, so the pool retires the first connection. No
  // call runs over it, so it closes before the next one opens.
  expect(client.connects.map(({ closed }) => closed)).toEqual([true, false])
  expect(client.connects[1]!.config).toHaveProperty('headers', { 'X-Own': '1', Authorization: 'Bearer new' })
  clock.advance(600_000)
  await eventually(() => expect(client.connects[1]!.closed).toBe(true))
})

test('a call runs on when another one fails, when the sign-in is renewed and when it takes long, and not for ever', async () => {
  const { client, connectors, id, change, clock, tool } = scripted()
  const answers: PromiseWithResolvers<{ content: [] }>[] = []
  // Each call waits in `answers` until the test settles it. An abort rejects it with the signal's
  // reason, as the pool's time limit and Stop need.
  client.answer = (_name, _args, { signal } = {}) => {
    const answer = Promise.withResolvers<{ content: [] }>()
    signal?.addEventListener('abort', () => answer.reject(signal.reason))
    answers.push(answer)
    return answer.promise
  }
  const closed = () => client.connects.map(connect => connect.closed)
  const refused = (await tool('echo')).call()
  await eventually(() => expect(answers).toHaveLength(1))
  // `pop` also empties the list, so the later lengths of 2 and 3 count only the calls that follow.
  // A refusal tells that the server is well, so the connection stays.
  answers.pop()!.reject(new RefusedCallError('Give a path'))
  expect(textOf(await refused)).toBe('The call failed; nothing was done. Give a path')
  await connectors.testConnector(id)
  expect(closed()).toEqual([false])

  const stop = new AbortController()
  const calls = [(await tool('echo')).call(), (await tool('echo')).call({}, stop.signal)]
  await eventually(() => expect(answers).toHaveLength(2))
  // Eleven minutes exceed the idle limit of ten, but a connection with running calls isn't idle
  // and stays open.
  clock.advance(11 * 60_000)
  stop.abort(new Error('Stopped'))
  await calls[1]
  expect(closed()).toEqual([false])
  // Nobody knows whether it still serves, so others get a new one.
  await connectors.testConnector(id)
  expect(closed()).toEqual([false, false])
  answers[0]!.resolve({ content: [] })
  expect(textOf((await calls[0])!)).toBe('(no output)')
  // The first connection was already set aside when the other call was stopped. It closes now that
  // its last call has ended.
  await eventually(() => expect(closed()).toEqual([true, false]))

  const long = (await tool('echo')).call()
  await eventually(() => expect(answers).toHaveLength(3))
  change(id, { oauth: { accessToken: 'new', clientId: 'c' } })
  await connectors.testConnector(id)
  expect(closed()).toEqual([true, false, false])
  // The hour ends the long call and with it the second connection. The third has been idle for
  // longer than ten minutes, so it closes too.
  clock.advance(60 * 60_000)
  expect(textOf(await long)).toContain("It didn't answer within an hour.")
  await eventually(() => expect(closed()).toEqual([true, true, true]))
})

test('a test asks the server though it is connected, and gives up a connection that fails or stays silent', async () => {
  const { connectors, client, id, change, clock, tool } = scripted()
  const echo = await tool('echo')
  const opened = () => client.connects.length
  // It never answers; only the abort at the time limit ends it.
  client.refresh = signal =>
    new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason), { once: true }))
  const silent = async () => {
    const testing = connectors.testConnector(id)
    const refused = expect(testing).rejects.toThrow("It didn't answer within a minute.")
    // Lets the pending promises run, so that the refresh and its limit have begun before the clock
    // moves.
    await new Promise(setImmediate)
    clock.advance(60_000)
    await refused
  }
  const { promise, resolve } = Promise.withResolvers<{ content: [] }>()
  // Every call shares this promise, so once it is resolved the later calls are answered at once.
  client.answer = () => promise
  const call = echo.call()
  await eventually(() => expect(client.calls).toHaveLength(1))
  // It works on a call, and may be unable to answer anything else.
  await silent()
  resolve({ content: [] })
  await call
  await echo.call()
  expect(opened()).toBe(1)
  // No call is running this time, so silence counts against the connection and the next call opens
  // a second one.
  await silent()
  await echo.call()
  expect(opened()).toBe(2)

  client.refresh = async () => {
    // The person gives it another key while it is asked.
    change(id, { headers: { 'X-Own': '2' } })
    throw new Error('HTTP status 503')
  }
  await connectors.testConnector(id)
  // The pool reads the connector again after the failed refresh, so the retry already carries the
  // new key.
  expect(client.connects.slice(2)).toMatchObject([{ config: { headers: { 'X-Own': '2' } } }])
  // The refresh still fails, and now the one retry fails as well, so its error reaches the caller.
  client.beforeConnect = () => Promise.reject(new Error('HTTP status 503'))
  await expect(connectors.testConnector(id)).rejects.toThrow('HTTP status 503')
})

test('a message waits a few seconds for a silent server, and the next ones not at all until it answers', async () => {
  const { connectors, client, id, change, clock, holdConnects, connected } = scripted()
  const reply = async () => {
    const missing: string[] = []
    const tools = await connectors.connectorToolsFor(AGENT, ({ reason }) => missing.push(reason))
    return [tools.length, ...missing]
  }
  const release = holdConnects()
  const first = reply()
  await connected(1)
  clock.advance(4999)
  // An already settled value wins the race unless `first` has settled, so this shows that the
  // message still waits after 4999 ms.
  expect(await Promise.race([first, 'waits'])).toBe('waits')
  clock.advance(1)
  const silent = [0, "It hasn't answered yet."]
  expect(await first).toEqual(silent)
  // The wait counts from the start of the connect, which is 5000 ms old by now, so nothing is left
  // for this message.
  expect(await reply()).toEqual(silent)
  // 5000 and 55,000 ms make up the connect limit of a minute, so the release below comes too late.
  clock.advance(55_000)
  const testing = connectors.testConnector(id)
  release()
  await expect(testing).rejects.toThrow('within a minute')

  // It is tried again beside the message, and its tools are there once it answers.
  expect(await reply()).toEqual([0, "It didn't answer within a minute."])
  await connected(2)
  await connectors.testConnector(id)
  expect(await reply()).toEqual([1])

  // After a change nobody knows yet whether it fails.
  const failAfter = (ms: number) => async () => {
    clock.advance(ms)
    throw new Error('Gone')
  }
  // Two seconds are less than the message's wait of five, so it gets the real reason. They are
  // more than the 250 ms of a quick failure, so the pool notes this one.
  client.beforeConnect = failAfter(2000)
  change(id, { url: 'https://other.example' })
  expect(await reply()).toEqual([0, 'Gone'])
  client.beforeConnect = async () => {}
  change(id, { url: 'https://notes.example/mcp' })
  expect(await reply()).toEqual([1])

  // What fails at once costs no wait.
  client.beforeConnect = failAfter(0)
  change(id, { url: 'https://other.example' })
  expect(await reply()).toEqual([0, 'Gone'])
  client.beforeConnect = async () => {}
  // The connector hasn't changed since the failure. A noted one would have been repeated here, but
  // one that took 0 ms is forgotten.
  expect(await reply()).toEqual([1])
})

test('a program starts as soon as it is added, so that the first message has its tools', async () => {
  const { connectors, client, clock, holdConnects, connected } = scripted()
  const release = holdConnects()
  connectors.addConnectorsFromJson('{ "tasks": { "command": "tasks", "env": { "KEY": "k" } } }', ['agent-2'])
  // Nobody has asked for tools yet; adding the program alone began this connect.
  await connected(1)
  clock.advance(20_000)
  release()
  await eventually(async () => expect(await connectors.connectorToolsFor('agent-2')).toHaveLength(1))
  expect(client.connects).toHaveLength(1)
})

test('what begins by itself waits longer for a server that starts slowly, and once for a silent one', async () => {
  const { connectors, clock, change, id, holdConnects, connected } = scripted()
  const gather = () => connectors.connectorToolsFor(AGENT, undefined, true)
  const release = holdConnects()
  // Also where a message has already gone without it.
  const message = connectors.connectorToolsFor(AGENT)
  await connected(1)
  clock.advance(5000)
  expect(await message).toEqual([])
  const tools = gather()
  // With the 5 seconds before, the connect is 14 seconds old, still within the longer wait that
  // runs out at 15 below.
  clock.advance(9000)
  release()
  expect(await tools).toHaveLength(1)

  change(id, { url: 'https://silent.example' })
  const answer = holdConnects()
  const first = gather()
  await connected(2)
  clock.advance(15_000)
  expect(await first).toEqual([])
  // The clock hasn't moved, so this would hang if the wait began anew. The same connect has used
  // it up.
  expect(await gather()).toEqual([])
  answer()
})

test('a connector that is removed while a schedule waits for it is not started again', async () => {
  const { connectors, client, id, holdConnects, connected } = scripted()
  const release = holdConnects()
  const tools = connectors.connectorToolsFor(AGENT, undefined, true)
  await connected(1)
  connectors.removeConnector(id)
  release()
  expect(await tools).toEqual([])
  expect(client.connects).toMatchObject([{ closed: true }])
})

test('what begins by itself has the tools also when the network comes after a failure, or while others start', async () => {
  const { connectors, client, clock, add } = scripted()
  const tools = () => connectors.connectorToolsFor(AGENT, undefined, true)
  const fail = async () => {
    // A second is long enough for the pool to note the failure, yet the next unattended gathering
    // has to try again regardless of it.
    clock.advance(1000)
    throw new Error('fetch failed')
  }
  client.beforeConnect = fail
  expect(await tools()).toEqual([])
  client.beforeConnect = async () => {}
  expect(await tools()).toHaveLength(1)

  add({ name: 'Away', url: 'https://away.example' })
  add({ name: 'Slow', commandLine: 'slow' })
  const { promise, resolve } = Promise.withResolvers<void>()
  client.beforeConnect = ({ name }) => (name === 'Slow' ? promise : fail())
  const gathering = tools()
  const began = () => client.connects.map(({ config }) => config.name)
  // Away has to begin while the network is still down. Otherwise its first connect would succeed
  // and no retry would be tested.
  await eventually(() => expect(began()).toEqual(expect.arrayContaining(['Away', 'Slow'])))
  client.beforeConnect = async () => {}
  resolve()
  expect(await gathering).toHaveLength(3)
})

test.each([
  ["It didn't answer within a minute.", ({ clock }: ReturnType<typeof scripted>) => clock.advance(60_000)],
  ['That connector is gone.', ({ connectors, id }: ReturnType<typeof scripted>) => connectors.removeConnector(id)],
  ['Tallowmere is closing.', ({ connectors }: ReturnType<typeof scripted>) => void connectors.closeConnectorsForQuit()],
])('a connect that succeeds after it was given up is closed: %s', async (failure, giveUp) => {
  const fixture = scripted()
  const release = fixture.holdConnects()
  const testing = fixture.connectors.testConnector(fixture.id)
  await fixture.connected(1)
  // The connect is still held and succeeds only after the release, when its signal is aborted. The
  // pool then has to close the server, or it would run on unowned.
  giveUp(fixture)
  release()
  await expect(testing).rejects.toThrow(failure)
  expect(fixture.client.connects).toMatchObject([{ closed: true }])
})

test('a program that ended while idle is started again, not taken for alive', async () => {
  const { add, tool, home } = connectorsFixture()
  // The folder in the command line marks this program, so that `running` finds it among the
  // processes of the computer.
  add({ commandLine: `${everythingLine} "${home}"` })
  const running = async () => (await listProcesses()).filter(({ command }) => command.includes(home))
  const sum = await tool('get-sum')
  const { pid } = (await running())[0]!
  process.kill(pid, 'SIGKILL')
  // The call must not begin before the process is gone, or it could still reach the old one.
  await eventually(() => expect(processExists(pid)).toBe(false))
  expect(textOf(await sum.call({ a: 2, b: 3 }))).toBe('The sum of 2 and 3 is 5.')
  expect(await running()).toHaveLength(1)
})

test('the quit waits for no server longer than it can, and connectors open again when it fails', async () => {
  const { connectors, client, id, add, clock, holdConnects, connected } = scripted()
  const logged = warnings()
  await connectors.testConnector(id)
  client.close = () => new Promise(() => {})
  const release = holdConnects()
  const starting = connectors.testConnector(add({ url: 'https://slow.example' })).catch(error => error.message)
  await connected(2)
  const quit = connectors.closeConnectorsForQuit()
  await expect(connectors.testConnector(id)).rejects.toThrow('Tallowmere is closing.')
  clock.advance(7000)
  // Waiting for the first warning lets the close be given up before the quit's own limit passes.
  // That is why the second warning counts 0 closes, beside the one start that is still held.
  await eventually(() => expect(logged()).toHaveLength(1))
  clock.advance(1000)
  await quit
  expect(logged()).toEqual([
    "[connectors] Notes: didn't finish closing within 7 seconds; carrying on without waiting for it",
    '[connectors] shutdown went on without confirming 1 connector start(s) and 0 connector close(s) within 8 seconds',
  ])
  // The late connection is closed before `starting` settles. With a close that never ends it would
  // wait another 7 seconds on a clock that nobody moves.
  client.close = async () => {}
  release()
  expect(await starting).toBe('Tallowmere is closing.')
  connectors.reopenConnectorsAfterFailedQuit()
  expect(await connectors.connectorToolsFor(AGENT)).toHaveLength(2)
})
