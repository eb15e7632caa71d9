/*
 * Runs `CloudProviders` through `accountOpener` against a cloud that is started anew for each
 * test, so catalog matching, requests and error texts are tried together. `call` reaches the same
 * account directly, to set up providers as if another program had made them, and `answerWith`
 * replaces the list that the account gives. Time limits run on a manual clock, so no test waits
 * for them. The last test needs none of this and calls `providerError` alone.
 */
import { beforeEach, expect, test } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { callerOf } from '../../platform/cloud/fixture/caller.ts'
import { type Cloud, startCloud } from '../../platform/cloud/index.ts'
import { accountOpener, providerError } from './cloud-api.ts'
import { CLOUD_CATALOG } from './cloud-catalog.ts'
import { CloudProviders } from './cloud-providers.ts'
import { modelServer } from './providers.fixture.ts'

let cloud: Cloud
let clock: ManualClock
let providers: CloudProviders
let call: ReturnType<typeof callerOf>

beforeEach(async () => {
  cloud = await startCloud()
  const token = cloud.createApiKey()
  call = callerOf(cloud, token)
  clock = new ManualClock()
  providers = new CloudProviders(accountOpener(async () => ({ baseUrl: cloud.apiUrl, token }), clock))
  // Vitest runs a function returned from `beforeEach` as cleanup after the test, which is how each
  // cloud gets closed.
  return cloud.close
})

/**
 * Pairs of listing id and connection name. Entries without a connection drop out, and the order is
 * that of the catalog, followed by the providers that stand for themselves.
 */
const connected = async () =>
  (await providers.listCloudProviders()).flatMap(({ id, connections }) => connections.map(({ name }) => [id, name]))
/**
 * Holds for one listing only; the next one shows the account's real providers again. A test that
 * needs the list twice must call this twice.
 */
const answerWith = (providers: unknown) => cloud.fail('GET /v1/providers', { text: JSON.stringify(providers) })

test('a provider of the account is connected, gets another key, and goes', async () => {
  const server = await modelServer({ key: 'good' })
  const connect = (fields: Record<string, string>) =>
    providers.connectCloudProvider({ providerId: 'openai-compatible', fields })
  // The blank address is trimmed to '' and nothing is stored to fall back on, so this fails before
  // anything is checked or created.
  await expect(connect({ apiKey: 'good', baseUrl: ' ' })).rejects.toThrow('Fill in the required fields.')
  // The key is optional for this entry, so the empty one passes the field check and is refused
  // only when the account tries it. Creation comes after that check, hence the empty list below.
  await expect(connect({ baseUrl: server.baseUrl })).rejects.toThrow('That key was rejected. Check it and try again.')
  expect(await connected()).toEqual([])

  const listed = await connect({ baseUrl: server.baseUrl, apiKey: ' good ' })
  expect(listed.map(({ id }) => id)).toEqual(CLOUD_CATALOG.map(({ id }) => id))
  expect(listed.find(({ id }) => id === 'openai-compatible')).toEqual({
    id: 'openai-compatible',
    name: 'OpenAI-compatible API',
    description: 'Any server that speaks the OpenAI Chat Completions API',
    oauth: false,
    fields: [
      expect.objectContaining({ key: 'baseUrl', secret: false, required: true }),
      { key: 'apiKey', label: 'API key', placeholder: null, secret: true, required: false },
    ],
    authMethods: [],
    connections: [{ name: 'lc-openai-compatible', authType: 'api', baseUrl: server.baseUrl }],
  })
  // The second connect finds the first by its catalog name and updates it, so one connection
  // remains instead of two.
  await connect({ baseUrl: server.baseUrl, apiKey: 'good' })
  expect(await connected()).toEqual([['openai-compatible', 'lc-openai-compatible']])

  // What isn't typed again stays, and a key that is stored for one address is never used at another.
  await connect({ baseUrl: server.baseUrl, apiKey: '' })
  // An empty address falls back to the stored one. The call before it, with an empty key and an
  // unchanged address, sends no update at all.
  await connect({ baseUrl: '', apiKey: 'good' })
  const elsewhere = await modelServer({ key: 'good' })
  // The address is new, so the stored key isn't kept and an empty one is checked, which this
  // server refuses. The next line shows that the old address survived.
  await expect(connect({ baseUrl: elsewhere.baseUrl, apiKey: '' })).rejects.toThrow('That key was rejected.')
  expect(JSON.stringify(await providers.listCloudProviders())).toContain(server.baseUrl)

  // One that was made elsewhere is updated under its own name, which companions know.
  const work = { name: 'work-server', provider_type: 'openai', api_key: 'good', base_url: server.baseUrl }
  // Neither its name nor its address fits an entry, so it falls to `openai-compatible`, the one
  // `openai` entry without an address of its own.
  await call('POST /v1/providers', work)
  const update = (apiKey: string, baseUrl = server.baseUrl) =>
    providers.connectCloudProvider({
      providerId: 'openai-compatible',
      providerName: work.name,
      fields: { baseUrl, apiKey },
    })
  // `providerName` is looked up before the catalog's name; otherwise this would touch
  // `lc-openai-compatible`, which is connected too.
  await update('')
  const other = await modelServer({ key: 'better' })
  await update('better', other.baseUrl)
  expect((await providers.listCloudProviders()).find(({ id }) => id === 'openai-compatible')!.connections).toEqual([
    expect.objectContaining({ name: 'lc-openai-compatible', baseUrl: server.baseUrl }),
    expect.objectContaining({ name: 'work-server', baseUrl: other.baseUrl }),
  ])
  await providers.disconnectCloudProvider({ providerId: 'openai-compatible', providerName: work.name })

  const gone = { providerId: 'openai-compatible', providerName: 'lc-openai-compatible' }
  await providers.disconnectCloudProvider(gone)
  expect(await connected()).toEqual([])
  await expect(providers.disconnectCloudProvider(gone)).rejects.toThrow('That connection is already gone.')
  // One signs in by OAuth, one is unavailable and one isn't in the catalog; all are refused before
  // the account is opened.
  for (const providerId of ['codex', 'claude-subscription', 'account:1']) {
    await expect(providers.connectCloudProvider({ providerId, fields: { apiKey: 'k' } })).rejects.toThrow(
      "This provider can't be connected that way.",
    )
  }
})

test('what was connected elsewhere is found under its entry, or stands for itself', async () => {
  // Name, type and address. What is left out vanishes in the JSON and is read back as '', so "of
  // no kind" has an empty type.
  const account: [string, string?, string?][] = [
    ['claude-subscription', 'anthropic_oauth'],
    ['My Claude', 'anthropic_oauth'],
    ['work', 'openai', 'https://api.openai.com/v1'],
    ['home', 'openai'],
    ['cloudy', 'ollama_cloud', 'https://elsewhere.example'],
    ['router', 'openrouter'],
    ['of no kind'],
  ]
  answerWith(account.map(([name, provider_type, base_url], id) => ({ id: `p${id}`, name, provider_type, base_url })))
  expect(await connected()).toEqual([
    ['claude-subscription', 'claude-subscription'],
    ['openai', 'work'],
    ['openai-compatible', 'home'],
    ['ollama-cloud', 'cloudy'],
    ['account:p1', 'My Claude'],
    ['account:p5', 'router'],
    ['account:p6', 'of no kind'],
  ])

  const body = { name: 'plan', provider_type: 'anthropic_oauth', api_key: 'x', signed_in: true }
  await call('POST /v1/providers', body)
  const own = (await providers.listCloudProviders()).at(-1)!
  expect(own).toMatchObject({
    name: 'plan',
    description: 'Connected to your Letta account (anthropic_oauth)',
    connections: [{ name: 'plan', authType: 'oauth', baseUrl: null }],
  })
  // With an `account:` id the provider is found by that id alone; the name plays no part.
  await providers.disconnectCloudProvider({ providerId: own.id, providerName: 'plan' })
  expect(await connected()).toEqual([])
})

test('a key goes to the account for which it was typed, though another is chosen meanwhile', async () => {
  const server = await modelServer({ key: 'good' })
  const tokens = [cloud.createApiKey('first'), cloud.createApiKey('second')]
  // Each opening takes the next token, so the connect works with the first and the later listing
  // with the second. Opening the account twice within one connect would send the key to the wrong
  // one.
  const changing = new CloudProviders(
    accountOpener(async () => ({ baseUrl: cloud.apiUrl, token: tokens.shift()! }), clock),
  )
  const fields = { baseUrl: server.baseUrl, apiKey: 'good' }
  const listed = await changing.connectCloudProvider({ providerId: 'openai-compatible', fields })
  expect(listed.flatMap(({ connections }) => connections)).toHaveLength(1)
  expect((await changing.listCloudProviders()).flatMap(({ connections }) => connections)).toEqual([])
})

test('an id from the account never leads to another address', async () => {
  // Null is read as '', so it is refused like the other three while the path is built, before any
  // DELETE is sent.
  for (const id of ['..', '.', '', null]) {
    answerWith([{ id, name: 'lc-zai', provider_type: 'zai' }])
    const removing = providers.disconnectCloudProvider({ providerId: 'zai', providerName: 'lc-zai' })
    await expect(removing).rejects.toThrow('nothing was changed')
  }
  // Encoded, the id becomes `..%2Fagents%2Fa%3Fb`, a single path segment. The cloud names it whole
  // in its refusal, which shows that it arrived undivided.
  answerWith([{ id: '../agents/a?b', name: 'lc-zai', provider_type: 'zai' }])
  const removing = providers.disconnectCloudProvider({ providerId: 'zai', providerName: 'lc-zai' })
  await expect(removing).rejects.toThrow('Provider ../agents/a?b not found.')
})

test('an account that is silent, away or confused fails the request in words', async () => {
  const speakAgain = cloud.fail('GET /v1/providers', 'silence')
  const waiting = providers.listCloudProviders()
  // The limit must be registered before the clock moves; advanced too early, it would start
  // afterwards and never run out.
  await expect.poll(() => clock.waits).toEqual([30_000])
  clock.advance(30_000)
  await expect(waiting).rejects.toThrow("Ruror Oviva didn't answer in time.")
  expect(clock.waits).toEqual([])
  speakAgain()
  // The first isn't JSON. The other two are read as an empty object, which fails as a list instead
  // of passing for an account without providers.
  for (const text of ['<html>', '{}', '']) {
    cloud.fail('GET /v1/providers', { text })
    await expect(providers.listCloudProviders()).rejects.toThrow("couldn't be read")
  }
  cloud.fail('GET /v1/providers', 'drop reply')
  await expect(providers.listCloudProviders()).rejects.toThrow("couldn't reach Ruror Oviva")
  // The refusal repeats the key that was sent, and the message must show '…' in its place.
  cloud.fail('POST /v1/providers/check', { status: 422, detail: 'No: {"api_key":"s3cret-key"}' })
  const refused = providers.connectCloudProvider({ providerId: 'zai', fields: { apiKey: 's3cret-key' } })
  await expect(refused).rejects.toThrow('No: {"api_key":"…"}')
})

test('each refusal has its words', () => {
  const rejected = 'That key was rejected. Check it and try again.'
  // A rejected key is recognized before the status is looked at, so a 401 about the key doesn't
  // ask for a new sign-in. A `detail` that isn't text leaves the raw answer, and exactly 300
  // characters pass uncut.
  const cases: [number, string, string][] = [
    [401, '{"detail":"Invalid API key"}', rejected],
    [400, 'Provider request failed (403): no', rejected],
    [401, '', "Your Letta sign-in isn't working. Sign in again in Settings."],
    [403, '{"detail":"Forbidden"}', "Ruror Oviva didn't allow this. Try signing in again."],
    [500, '', 'Ruror Oviva error (500).'],
    [500, '{"detail":["x"]}', '{"detail":["x"]}'],
    [500, 'x'.repeat(300), 'x'.repeat(300)],
    [500, 'x'.repeat(301), `${'x'.repeat(300)}…`],
  ]
  for (const [status, text, words] of cases) expect(providerError(status, text)).toBe(words)
})
