/*
 * Tests the main side of the bridge without a running Electron. The mock keeps each listener that
 * `registerIpc` hands over in a map, and `ask` calls it as the page would, so a request takes the
 * whole way: frame check, rules, lock, handler, reply. The tests share the mock's state: listeners
 * are cleared before each test, the environment and `isPackaged` are put back after it, and the
 * windows are set by the test that needs them.
 */
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Refusal } from '../../bridge/refusal.ts'
import type { IpcReply } from '../../bridge/reply.ts'
import type { Handlers } from '../../bridge/request.ts'
import type { requestSchemas } from '../../bridge/requests/index.ts'
import { MutationGate } from '../recovery/mutation-gate.ts'
import { connectorHandlers } from './handlers/connectors.ts'
import { signInHandlers } from './handlers/sign-in.ts'
import {
  broadcast,
  getUIPath,
  isAppUrl,
  looksChanged,
  namesFile,
  registerIpc,
  requireDesktopFileAccess,
  type ServeNeeds,
} from './serve.ts'
import type { Services } from './services.ts'

type Listener = (event: { senderFrame: { url: string } | null }, ...args: unknown[]) => Promise<IpcReply>

/**
 * `vi.mock` is lifted above the imports, so what its factory uses must be hoisted as well.
 */
const electron = vi.hoisted(() => ({
  channels: new Map<string, unknown>(),
  windows: [] as { isDestroyed(): boolean; webContents: { send(...message: unknown[]): void } }[],
  app: { isPackaged: false },
}))
vi.mock('electron', () => ({
  app: electron.app,
  BrowserWindow: { getAllWindows: () => electron.windows },
  ipcMain: { handle: (channel: string, listener: unknown) => electron.channels.set(channel, listener) },
}))

/**
 * Made from the same path that `isAppUrl` compares with, so `ask` passes the frame check.
 */
const page = pathToFileURL(getUIPath()).href
const ask = (name: string, ...args: unknown[]) => askFrom({ url: page }, name, ...args)
/**
 * A name that wasn't served has no listener in the map: the call then throws a TypeError instead
 * of giving a refusal.
 */
const askFrom = (senderFrame: { url: string } | null, name: string, ...args: unknown[]) =>
  (electron.channels.get(`app:${name}`) as Listener)({ senderFrame }, ...args)

/**
 * Lets each change run at once and leaves failures as they are. A test replaces only the need that
 * it is about.
 */
const unguarded: ServeNeeds = { withRecoveryMutation: run => run(), describeStorageFailure: failure => failure }
const serve = (handlers: Handlers<typeof requestSchemas>, needs: Partial<ServeNeeds> = {}) =>
  registerIpc(handlers, { ...unguarded, ...needs })

beforeEach(() => electron.channels.clear())
afterEach(() => {
  vi.unstubAllEnvs()
  electron.app.isPackaged = false
})

test('a request is answered by its handler, with the values that passed the rules', async () => {
  serve({
    getConversationAgent: id => `agent of ${id}`,
    stopTurn: async () => {},
    getAppVersion: () => Promise.reject(new Error('503 {"detail":"Not now."}')),
    deleteCalendarEvent: () => Promise.reject(Object.assign(new Error('ENOSPC: write'), { code: 'ENOSPC' })),
  })
  // The rules trim the id before the handler gets it: ' c ' becomes 'c'.
  expect(await ask('getConversationAgent', ' c ')).toEqual({ ok: true, value: 'agent of c' })
  // `toEqual` overlooks properties that are undefined, so the reply's empty `value` needn't be
  // named.
  expect(await ask('stopTurn', 'c')).toEqual({ ok: true })
  // `describeError` takes the `detail` out of the JSON that follows the status.
  expect(await ask('getAppVersion')).toMatchObject({ ok: false, error: 'Not now.' })
  expect(await ask('deleteCalendarEvent', 'e')).toMatchObject({ error: expect.stringMatching(/^The disk is full/) })
  // Without its id the request fails at the rules, before the handler is called.
  expect(await ask('stopTurn')).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^Invalid stopTurn request: /),
  })
})

test('a handler that no rules describe never runs', async () => {
  const undescribed = vi.fn()
  // The cast is needed because the types refuse such a name. A channel is opened for it all the
  // same, and the refusal comes from `isRequestName` when it is asked.
  serve({ undescribed } as Partial<Handlers<typeof requestSchemas>>)
  expect(await ask('undescribed')).toEqual({ ok: false, error: 'Unknown request.', outcome: 'not-done' })
  expect(undescribed).not.toHaveBeenCalled()
})

test('only the page of the application is answered', async () => {
  const getAppVersion = vi.fn(() => '1')
  serve({ getAppVersion })
  // A frame that has gone can throw when its address is read. That must end as a refusal in the
  // reply, not as a rejected call.
  const gone = {
    get url(): string {
      throw new Error('Render frame was disposed')
    },
  }
  for (const frame of [null, gone, { url: 'https://example.org/' }, { url: 'about:blank' }]) {
    expect(await askFrom(frame, 'getAppVersion')).toEqual({
      ok: false,
      error: 'Blocked IPC from an untrusted frame.',
      outcome: 'not-done',
    })
  }
  expect(getAppVersion).not.toHaveBeenCalled()
})

// The first two rows name files with "~", "[" and "%" in both spellings. In the first, the bare
// "%" before "/" isn't followed by two hex digits, so it is read as "%25". An escaped slash, or
// another host on Linux, makes the conversion throw, which counts as no match. Only Windows
// ignores the case of letters.
test.each([
  ['darwin', '/com~apple~CloudDocs/[a] 100%/é.html', 'file:///com~apple~CloudDocs/[a]%20100%/%C3%A9.html', true],
  ['darwin', '/com~apple/[a] 100%/i.html', 'file:///com%7Eapple/%5Ba%5D%20100%25/i.html?a#b', true],
  ['linux', '/a#b/i.html', 'file:///a%23b/i.html', true],
  ['linux', '/a/i.html', 'file:///A/i.html', false],
  ['linux', '/a/i.html', 'file:///a%2Fi.html', false],
  ['linux', '/a/i.html', 'file://elsewhere/a/i.html', false],
  ['linux', '/a/i.html', 'https://example.org/a/i.html', false],
  ['win32', 'c:\\Users\\ANA~1\\i.html', 'file:///C:/Users/ANA~1/i.html', true],
  ['win32', '\\\\Server\\share\\i.html', 'file://server/share/i.html', true],
  ['win32', 'C:\\a\\i.html', 'file:///D:/a/i.html', false],
  ['win32', 'C:\\a\\i.html', 'file://elsewhere/C:/a/i.html', false],
] as const)('on %s, whether %s is at %s', (platform, path, url, same) => {
  expect(namesFile(url, path, platform)).toBe(same)
})

test('the page is known by its address', () => {
  // A query or a fragment isn't part of the file's path, so both addresses still name the page.
  expect([page, `${page}?a=1`, `${page}#b`].every(isAppUrl)).toBe(true)
  const others = [page.replace('index', 'other'), `${page}/x`, 'http://localhost:5173/', 'nonsense', '']
  expect(others.some(isAppUrl)).toBe(false)

  vi.stubEnv('ELECTRON_RENDERER_URL', 'http://localhost:5173')
  // For the development server only the origin counts: any path passes, another port doesn't.
  expect(isAppUrl('http://localhost:5173/any?thing')).toBe(true)
  expect(isAppUrl('http://localhost:5174/')).toBe(false)
  // A packaged application ignores the variable, even with a usable address in it.
  electron.app.isPackaged = true
  expect(isAppUrl('http://localhost:5173/')).toBe(false)

  electron.app.isPackaged = false
  for (const useless of ['file:///tmp', 'http', 'http://']) {
    vi.stubEnv('ELECTRON_RENDERER_URL', useless)
    expect(others.some(isAppUrl)).toBe(false)
  }
})

test('while a recovery copy is made, only what reads, and what stops or answers a reply, is served', async () => {
  const refusal = 'A recovery copy is being created.'
  // The lock given here turns down whatever reaches it, so a request succeeds only if it goes
  // round the lock: `getAppVersion` because it only reads, the other four because `serve.ts` lists
  // them as free.
  serve(
    {
      getAppVersion: () => '1',
      stopTurn() {},
      respondApproval() {},
      listHistory: () => [],
      renameConversation: vi.fn(),
      restoreBackupCopy: vi.fn(),
    },
    { withRecoveryMutation: () => Promise.reject(new Refusal(refusal, { reason: 'retry-later' })) },
  )
  const served = [
    await ask('getAppVersion'),
    await ask('stopTurn', 'c'),
    // The recovery may be waiting for just this reply.
    await ask('respondApproval', 'c', 'r', { behavior: 'allow' }),
    await ask('restoreBackupCopy', 't'),
    await ask('listHistory', 'a'),
  ]
  expect(served.every(reply => reply.ok)).toBe(true)
  // The lock refuses before the handler has begun, hence 'not-done'; the reason is carried over
  // from the refusal.
  const held = { ok: false, error: refusal, outcome: 'not-done', reason: 'retry-later' }
  expect(await ask('renameConversation', 'c', 'title')).toEqual(held)
})

test('a sign-in that waits in the browser holds back no recovery, and changes nothing during one', async () => {
  const gate = new MutationGate()
  const back = Promise.withResolvers<void>()
  const [begun, changed] = [vi.fn(), vi.fn()]
  // Stands for both sign-ins: it waits for the browser, and asks whether it may change something
  // only after that.
  async function signIn(assertMayChange: () => void) {
    begun()
    await back.promise
    assertMayChange()
    changed()
  }
  const services = {
    recovery: gate,
    lettaSignIn: { signInWithLetta: signIn },
    connectors: { signInConnector: (_: string, assertMayChange: () => void) => signIn(assertMayChange) },
  } as unknown as Services
  // The same gate serves as the lock of the requests and as the `recovery` service of the
  // handlers, so both see the one recovery.
  serve({ ...signInHandlers(services), ...connectorHandlers(services) }, gate)
  const signIns = [ask('signInWithLetta'), ask('signInConnector', 'c')]
  // The rules are loaded asynchronously, so the recovery may start only once both sign-ins are
  // seen waiting.
  await vi.waitFor(() => expect(begun).toHaveBeenCalledTimes(2))
  await gate.recoveryOperation(async () => {
    back.resolve()
    const refused = { ok: false, error: expect.stringContaining('A recovery copy is being created') }
    // Awaited inside the operation, since the sign-ins must make their check while the recovery
    // still runs.
    expect(await Promise.all(signIns)).toMatchObject([refused, refused])
  })
  expect(changed).not.toHaveBeenCalled()
})

test('a refusal says what has become of the request', async () => {
  const fail = (failure: Error) => () => Promise.reject(failure)
  serve({
    getAppVersion: fail(new Error('It only reads.')),
    stopTurn: fail(new Error('No answer came.')),
    renameConversation: fail(new Refusal('It never left.')),
    archiveConversation: fail(new Refusal('It is archived, but the list is old.', { outcome: 'done' })),
  })
  // In turn: a read that fails has changed nothing; a call without its id never begins; a plain
  // error after the start leaves the outcome open; a refusal says 'not-done' unless it names
  // another outcome, as the last one does.
  const outcomes = [
    ask('getAppVersion'),
    ask('stopTurn'),
    ask('stopTurn', 'c'),
    ask('renameConversation', 'c', 'title'),
    ask('archiveConversation', 'c'),
  ]
  expect((await Promise.all(outcomes)).map(reply => !reply.ok && reply.outcome)).toEqual([
    'not-done',
    'not-done',
    'unknown',
    'not-done',
    'done',
  ])
})

test("a failure of the follow-ups' database names what was asked", async () => {
  const locked = () => Promise.reject(new Error('database is locked'))
  // Both fail alike, but only `scanFollowups` has an entry in the table of storage operations, so
  // only its error is put into other words.
  serve(
    { scanFollowups: locked, stopTurn: locked },
    { describeStorageFailure: (_, operation) => new Error(`Intentions storage could not ${operation}.`) },
  )
  expect(await ask('scanFollowups', 'a', 'c')).toMatchObject({
    error: 'Intentions storage could not scan intentions.',
  })
  expect(await ask('stopTurn', 'c')).toMatchObject({ error: 'database is locked' })
})

test('events reach every window that still exists', () => {
  const sent: unknown[] = []
  const window = (destroyed: boolean) => ({
    isDestroyed: () => destroyed,
    webContents: { send: (...message: unknown[]) => sent.push(message) },
  })
  // The middle window is destroyed and must be skipped: two messages for three windows.
  electron.windows = [window(false), window(true), window(false)]
  const event = { type: 'menu', command: 'settings' } as const
  broadcast(event)
  expect(sent).toEqual([
    ['app:event', event],
    ['app:event', event],
  ])

  electron.windows = [window(false)]
  const looks = { me: { avatar: null }, agents: {} }
  // The same object comes back, so a caller can announce the looks and return them in one step.
  expect(looksChanged(looks)).toBe(looks)
  expect(sent.at(-1)).toEqual(['app:event', { type: 'looks.changed', looks }])
})

test('files of another computer are not shown', () => {
  expect(() => requireDesktopFileAccess({ deviceId: 'd', name: 'Attic' })).toThrow(
    "This file belongs to the execution computer (Attic). Remote file previews aren't available here yet.",
  )
  // Null stands for turns that run on this computer.
  expect(() => requireDesktopFileAccess(null)).not.toThrow()
})
