/*
 * Drives the providers panel and the sign-ins through the rendered screen, with a bridge whose
 * replies each test sets and may swap halfway. Most tests are about order in time: promises are
 * held open and settled late, so that an old answer meets a newer state. The calls recorded by the
 * bridge show what was really sent, and the page shows what the person would see. The search order
 * is checked directly on its function.
 */
import { act, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { SignInState } from '../../bridge/events.ts'
import type { ProviderField, ProviderSummary } from '../../bridge/records/providers.ts'
import { sampleSettings } from '../store/fixture/bridge.ts'
import { after, failure, openScreen, press, type } from '../ui/fixture/screen.tsx'
import { LettaSignIn } from './letta-sign-in.tsx'
import { findProviders } from './provider-order.ts'
import { ProvidersPanel } from './providers-panel.tsx'

/**
 * A provider with nothing to fill in and no connection; each test adds only what it is about.
 */
const provider = (id: string, change: Partial<ProviderSummary> = {}): ProviderSummary => ({
  id,
  name: id,
  description: '',
  oauth: false,
  fields: [],
  authMethods: [],
  connections: [],
  ...change,
})
const ready = { status: 'ready', detail: '', providers: true } as const
const connections = [{ name: 'mine', authType: 'api' as const, baseUrl: null }]
/**
 * Required and not secret unless told otherwise. The label equals the key, so tests find the input
 * by its key.
 */
const field = (key: string, required = true): ProviderField => ({
  key,
  label: key,
  placeholder: null,
  secret: false,
  required,
})

test('what is in use comes first, then the best known, then the rest by name', () => {
  const providers = [
    provider('zeta'),
    provider('beta'),
    provider('ollama', { name: 'Ollama on this computer' }),
    provider('gone', { unavailable: 'Not here.' }),
    provider('codex'),
    provider('kept', { unavailable: 'Not here.', connections }),
  ]
  const ids = (search: string) => findProviders(providers, search).map(({ id }) => id)
  // The ranks are 0 for "kept", as its connection outweighs being unavailable, 2 for "codex", 10
  // for "ollama", 100 for "beta" and "zeta", which then go by name, and 1000 for "gone".
  expect(ids('')).toEqual(['kept', 'codex', 'ollama', 'beta', 'zeta', 'gone'])
  // The outer spaces split off empty terms, which occur in any text. "this" is found in the name,
  // whatever its case.
  expect(ids(' THIS  oll ')).toEqual(['ollama'])
})

test('a provider is connected with the fields of the way that was chosen; a refusal keeps what was typed', async () => {
  const way = (id: string, fields: ProviderField[]) => ({ id, label: `By ${id}`, description: '', fields })
  // The methods have different fields, so the call shows whether the chosen one decided what was
  // sent.
  const ways = provider('cloudy', {
    authMethods: [way('key', [field('apiKey')]), way('profile', [field('profile'), field('region', false)])],
  })
  const { calls, replies, store } = await openScreen(<ProvidersPanel />, {
    listProviders: () => [ways],
    connectProvider: () => Promise.reject(new Error('It refused this key.')),
  })
  await press('cloudy')
  // The first method is chosen at the start, and its required key is still empty.
  expect(screen.getByRole('button', { name: 'Connect' })).toHaveProperty('disabled', true)
  await press(/^By profile/, 'radio')
  type('profile', ' me ')
  await press('Connect')
  // The refusal leaves the row open with its form, so the second press below needs no typing.
  expect(failure()).toBe('It refused this key.')
  const connected = () => [{ ...ways, connections, check: 'unreachable' as const }]
  // Connecting and listing now agree, so a list read after the connection can't undo what the row
  // shows.
  Object.assign(replies, { connectProvider: connected, listProviders: connected })
  await press('Connect')
  const sent = { providerId: 'cloudy', authMethodId: 'profile', fields: { profile: ' me ', region: '' } }
  // Both attempts send the same. The spaces around "me" are kept, the untouched optional field
  // goes as an empty string, and the other method's key is left out.
  expect(calls('connectProvider')).toEqual([[sent], [sent]])
  // The mark is part of the button's name, and success has closed the row.
  const row = screen.getByRole('button', { name: 'cloudy Saved, server not answering' })
  expect(row.getAttribute('aria-expanded')).toBe('false')

  // The server was started meanwhile.
  replies.listProviders = () => [{ ...ways, connections }]
  // Opening the row reads the list again. The new entry has no check, so the mark turns to
  // "Connected".
  await press(/^cloudy/)
  await screen.findByRole('button', { name: 'cloudy Connected' })

  replies.disconnectProvider = () => Promise.reject(new Error('Still in use.'))
  await press('Disconnect')
  expect(calls('disconnectProvider')).toEqual([[{ providerId: 'cloudy', providerName: 'mine' }]])
  // A refused removal is told inside the row, which stays open.
  expect(failure()).toBe('Still in use.')

  // What was asked when the row was opened comes only after the change.
  const late = Promise.withResolvers<ProviderSummary[]>()
  replies.listProviders = () => late.promise
  // Closes the row and opens it again, which starts a read that stays pending on the promise
  // above.
  await press(/^cloudy/)
  await press(/^cloudy/)
  Object.assign(replies, { disconnectProvider: () => [ways], listProviders: () => [ways] })
  await press('Disconnect')
  // The late list still holds the connection that was just removed. Taking it would bring the
  // connection back.
  await act(async () => late.resolve(connected()))
  // The bare name means that no mark is left in the header.
  expect(screen.getByRole('button', { name: /^cloudy/ }).textContent).toBe('cloudy')

  // Another list comes while the provider is still asked about the key, and the models only much later.
  const slow = Promise.withResolvers<ProviderSummary[]>()
  // The models never arrive, so the mark has to appear without waiting for them.
  Object.assign(replies, { connectProvider: () => slow.promise, listModels: () => new Promise(() => {}) })
  await press(/^By profile/, 'radio')
  type('profile', 'me')
  await press('Connect')
  // This list is read after the connection was asked for and doesn't hold it yet. The answer to
  // the connection comes last and must still count.
  await act(() => store.getState().readProviders())
  await act(async () => slow.resolve(connected()))
  expect(screen.getByRole('button', { name: /^cloudy/ }).textContent).toMatch(/Saved/)
})

test('an update begins with the stored address, and needs no key that is stored', async () => {
  // The key is required and secret, and the stored connection is of the "api" type, so the form is
  // complete without it.
  const server = provider('openai', {
    fields: [{ ...field('apiKey'), secret: true }, field('baseUrl', false)],
    connections: [{ name: 'work', authType: 'api', baseUrl: 'https://models.company.example' }],
  })
  const { calls } = await openScreen(<ProvidersPanel />, {
    listProviders: () => [server],
    connectProvider: () => [server],
  })
  await press(/^openai/)
  await press('Update')
  // The empty key stands for keeping the stored one, and the name makes this an update of that
  // connection. No method is sent, as the provider has none.
  expect(calls('connectProvider')).toEqual([
    [{ providerId: 'openai', providerName: 'work', fields: { apiKey: '', baseUrl: 'https://models.company.example' } }],
  ])
})

test('who goes on to another provider while the first is being connected keeps what they type there', async () => {
  // Both have a field with the same label, so the lookup at the end works only while a single form
  // is open.
  const two = ['first', 'second'].map(id => provider(id, { fields: [field('apiKey')] }))
  const connecting = Promise.withResolvers<ProviderSummary[]>()
  await openScreen(<ProvidersPanel />, { listProviders: () => two, connectProvider: () => connecting.promise })
  await press('first')
  type('apiKey', 'one')
  await press('Connect')
  await press('second')
  type('apiKey', 'two')
  // The first form is off the page by now. Were its success still announced, the second row could
  // close with what was typed in it.
  await act(async () => connecting.resolve(two))
  expect(screen.getByLabelText('apiKey')).toHaveProperty('value', 'two')
})

/**
 * A state in which the program has said nothing yet, with the parts a test needs laid over it.
 */
const said = (state: Partial<SignInState>): SignInState => ({
  providerId: 'plan',
  url: null,
  code: null,
  prompt: null,
  lines: [],
  ...state,
})

test('a sign-in shows each step, takes answers, and listens to no other one', async () => {
  // Held open, so that an event can come before the reply that names the session.
  const started = Promise.withResolvers<{ sessionId: string }>()
  const { emit, calls, replies } = await openScreen(<ProvidersPanel />, {
    listProviders: () => [provider('plan', { oauth: true })],
    startProviderSignIn: () => started.promise,
    answerProviderSignIn: () => {},
    cancelProviderSignIn: () => {},
  })
  await press('plan')
  await press('Sign in with plan')
  expect(screen.getByText('Starting sign-in…')).toBeTruthy()
  // The program may speak before the window knows its session.
  await after(() => emit({ type: 'signin.update', sessionId: 's', state: said({ code: 'AB-12', url: 'https://x' }) }))
  // The reply names the session, and the update that was kept until then is shown at once.
  await after(() => started.resolve({ sessionId: 's' }))
  expect(screen.getByText('AB-12')).toBeTruthy()
  // Were this taken for the own session, the failure would end the sign-in and the prompt below
  // would not appear.
  await after(() => emit({ type: 'signin.finished', sessionId: 'other', ok: false, error: 'Not mine.' }))
  await after(() => emit({ type: 'signin.update', sessionId: 's', state: said({ prompt: 'Paste the code' }) }))
  type('Paste the code', ' 77 ')
  await press('Send')
  // The answer is trimmed on its way, unlike the fields of the connection form.
  expect(calls('answerProviderSignIn')).toEqual([['s', '77']])
  // Without an error in the event, the default sentence is shown.
  await after(() => emit({ type: 'signin.finished', sessionId: 's', ok: false }))
  expect(failure()).toBe('Sign-in did not complete.')

  replies.startProviderSignIn = () => ({ sessionId: 's2' })
  await press('Try again')
  await after(() => emit({ type: 'signin.finished', sessionId: 's2', ok: true }))
  expect(screen.getByText('Signed in. plan models are ready to use.')).toBeTruthy()
  // Both sessions ended by their own "finished" event, so there was no program left to cancel.
  expect(calls('cancelProviderSignIn')).toEqual([])
})

test('a sign-in that is left behind ends, even when it had only begun', async () => {
  const started = Promise.withResolvers<{ sessionId: string }>()
  const { calls, replies } = await openScreen(<ProvidersPanel />, {
    listProviders: () => [provider('plan', { oauth: true })],
    startProviderSignIn: () => started.promise,
    cancelProviderSignIn: () => {},
  })
  await press('plan')
  await press('Sign in with plan')
  // There is no session to name yet, so the cancelling can't reach the program at this point.
  await press('Cancel')
  await after(() => started.resolve({ sessionId: 'late' }))
  // The reply came after the end, and the program it names is stopped then.
  expect(calls('cancelProviderSignIn')).toEqual([['late']])
  replies.startProviderSignIn = () => ({ sessionId: 'next' })
  await press('Sign in with plan')
  // Pressing the header closes the row. That takes the sign-in off the page, which cancels it as
  // well.
  await press('plan')
  expect(calls('cancelProviderSignIn')).toEqual([['late'], ['next']])
})

test('a Letta sign-in shows its failures but not its cancelling', async () => {
  const waiting = vi.fn(() => Promise.withResolvers<never>())
  let current = waiting()
  const { calls, get } = await openScreen(<LettaSignIn settings={sampleSettings()} />, {
    // Each sign-in gets a promise of its own and makes it the current one, so cancelling rejects
    // the very promise that is being waited for.
    signInWithLetta: () => (current = waiting()).promise,
    cancelLettaSignIn: () => current.reject(new Error('Sign-in was cancelled.')),
  })
  current.promise.catch(() => {})
  await press('Sign in with Letta')
  await press('Cancel')
  // The cancelled sign-in was rejected like a failed one, yet its message must not show.
  expect(failure()).toBeUndefined()
  await press('Sign in with Letta')
  await after(() => current.reject(new Error('Sign-in timed out. Try again.')))
  expect(failure()).toBe('Sign-in timed out. Try again.')
  expect(calls('signInWithLetta')).toHaveLength(2)
  act(() => get().setNotice(null))
})

test("a key that is typed outlasts a lost connection; another account's list comes late, and is not shown", async () => {
  const slow = Promise.withResolvers<ProviderSummary[]>()
  const { emit, replies } = await openScreen(<ProvidersPanel />, {
    listProviders: () => [provider('mine', { fields: [field('Key')] })],
  })
  await press('mine')
  type('Key', 'sk-half')
  // The connection drops and returns on the same backend, so the half-typed key has to survive the
  // list being read again.
  await after(() => emit({ type: 'connection', state: { status: 'connecting', backend: 'local' } }))
  await after(() => emit({ type: 'connection', state: { ...ready, backend: 'local' } }))
  expect(screen.getByLabelText<HTMLInputElement>('Key').value).toBe('sk-half')

  // From here on, the list for the local backend stays unanswered while the backend changes.
  replies.listProviders = () => slow.promise
  await after(() => emit({ type: 'connection', state: { status: 'connecting', backend: 'local' } }))
  await after(() => emit({ type: 'connection', state: { ...ready, backend: 'local' } }))
  replies.listProviders = () => Promise.reject(new Error('Ruror Oviva is busy.'))
  await after(() => emit({ type: 'connection', state: { ...ready, backend: 'cloud' } }))
  // The local list arrives when another backend is in use. It must neither replace the failure nor
  // show its provider.
  await after(() => slow.resolve([provider('mine')]))
  expect([failure(), screen.queryByRole('button', { name: 'mine' })]).toEqual([
    expect.stringContaining('Ruror Oviva is busy.'),
    null,
  ])
  replies.listProviders = () => [provider('theirs')]
  // Reads the list once more, now for the backend in use, and the failure gives way to its
  // providers.
  await press('Retry')
  expect(screen.getByRole('button', { name: 'theirs' })).toBeTruthy()
})
