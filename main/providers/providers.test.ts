import { beforeEach, expect, test, vi } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import { TestServer } from '../../platform/letta-runtime/server.fixture.ts'
import { ProviderChecks } from './provider-checks.ts'
import { modelServer, providersFixture } from './providers.fixture.ts'
import type { Providers } from './providers.ts'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  return () => {
    vi.restoreAllMocks()
    vi.unstubAllEnvs()
  }
})

const SERVER = 'openai-compatible'
const shown = async (providers: Providers, id = SERVER) =>
  (await providers.listProviders()).find(provider => provider.id === id)!

test('a model server is connected, its models come when they can be used, and one of them answers', async () => {
  const { live, providers, models } = await providersFixture()
  const { baseUrl } = await modelServer({ key: 'open sesame' })
  expect(await shown(providers)).toMatchObject({ connections: [], oauth: false, authMethods: [] })
  expect(await shown(providers)).not.toHaveProperty('check')

  const fields = { baseUrl: ` ${baseUrl} `, apiKey: ' open sesame ' }
  const after = await providers.connectProvider({ providerId: SERVER, fields })
  expect(after.find(({ id }) => id === SERVER)).toMatchObject({
    check: 'verified',
    connections: [{ name: SERVER, authType: 'api', baseUrl }],
  })
  expect(await models.listModels()).toEqual([])
  const [model] = await models.listModels(true)
  expect(model).toEqual({
    id: `${SERVER}/small`,
    handle: `${SERVER}/small`,
    label: 'small',
    contextWindow: 9000,
    reasoning: [],
    source: { kind: 'key', label: `Your ${SERVER} connection on this computer` },
  })

  const client = await live.connection.ensureClient()
  const session = client.resumeSession(await client.createAgent({ name: 'Wren', model: model!.handle }))
  await session.send('Hi', { otid: 'sent' })
  expect(JSON.stringify(await Array.fromAsync(session.stream()))).toContain('Hello!')
  await session.close()

  const left = await providers.disconnectProvider({ providerId: SERVER, providerName: SERVER })
  expect(left.find(({ id }) => id === SERVER)!.connections).toEqual([])
  expect(live.settings.providerCheck(SERVER)).toBeNull()
  await expect(providers.disconnectProvider({ providerId: SERVER })).rejects.toThrow('isn’t connected')
})

test('an update keeps the stored key, and takes none to another address', async () => {
  const { providers, models } = await providersFixture()
  const [company, other] = [await modelServer({ key: 'right' }), await modelServer({ key: 'right' })]
  const update = (fields: Record<string, string>) => providers.connectProvider({ providerId: 'openai', fields })
  const address = async () => (await shown(providers, 'openai')).connections[0]?.baseUrl
  const usable = async () => (await models.listModels(true)).map(({ handle }) => handle)

  await update({ apiKey: 'right', baseUrl: company.baseUrl })
  await update({ apiKey: '', baseUrl: company.baseUrl })
  await eventually(async () => expect(await usable()).toContain('openai/small'))
  await expect(update({ apiKey: 'wrong', baseUrl: company.baseUrl })).rejects.toThrow('refused that key')
  // Without an address it would be the vendor's own.
  for (const baseUrl of [other.baseUrl, '']) {
    await expect(update({ apiKey: '', baseUrl })).rejects.toThrow('Enter the key for the new one.')
  }
  expect(await address()).toBe(company.baseUrl)
})

test('only a server that answers counts as working', async () => {
  const clock = new ManualClock()
  const { providers, settings } = await providersFixture({ clock })
  const server = await modelServer({ key: 'right' })
  const connect = async (apiKey = '') => {
    const fields = { baseUrl: server.baseUrl, apiKey }
    const all = await providers.connectProvider({ providerId: SERVER, fields })
    return all.find(({ id }) => id === SERVER)!.check
  }
  await expect(connect('wrong')).rejects.toThrow('refused that key, so it wasn’t saved')
  server.is('web page')
  await expect(connect('right')).rejects.toThrow('has no list of models')
  server.is('broken')
  expect(await connect('right')).toBe('unchecked')
  server.is('gibberish')
  expect(await connect('right')).toBe('unreachable')

  server.is('silent')
  server.asked.length = 0
  const connecting = connect('right')
  await expect.poll(() => server.asked).toHaveLength(1)
  clock.advance(7999)
  expect(clock.waits).toContain(1)
  clock.advance(1)
  expect(await connecting).toBe('unreachable')

  server.is('well')
  expect((await shown(providers)).check).toBe('unchecked')
  expect(await connect('right')).toBe('verified')
  // A quick check has no key, and a refusal is an answer too.
  expect((await shown(providers)).check).toBe('verified')

  server.is('gibberish')
  const seen = [(await shown(providers)).check, (await shown(providers)).check, (await shown(providers)).check]
  expect(seen).toEqual(['verified', 'unreachable', 'unreachable'])
  expect(settings.providerCheck(SERVER)).toBe('verified')
  server.is('well')
  expect((await shown(providers)).check).toBe('verified')
  server.is('gibberish')
  expect((await shown(providers)).check).toBe('verified')
})

test('a vendor is asked about its key', async () => {
  const invalidOpenAi = '{"error": {"code" : "invalid_api_key"}}'
  const invalidClaude = '{"error":{"type":\n"authentication_error"}}'
  const cases: [string, Record<string, string>, number, string, string, string?][] = [
    ['openai', { apiKey: ' k ' }, 200, '', 'verified', 'https://api.openai.com/v1/models'],
    ['openai', { apiKey: 'k' }, 401, invalidOpenAi, 'rejected', 'https://api.openai.com/v1/models'],
    ['openai', { apiKey: 'k' }, 401, '{"error":{"code":"missing_scope"}}', 'unchecked', expect.any(String)],
    ['openai', { apiKey: 'k' }, 403, invalidOpenAi, 'unchecked', expect.any(String)],
    ['openai', { apiKey: 'k', baseUrl: 'https://other.example' }, 200, '', 'unchecked'],
    ['openai', { apiKey: ' ' }, 200, '', 'unchecked'],
    ['anthropic', { apiKey: 'k' }, 401, invalidClaude, 'rejected', 'https://api.anthropic.com/v1/models'],
    ['anthropic', { apiKey: 'sk-ant-oat01-x' }, 401, invalidClaude, 'unchecked'],
    ['openrouter', { apiKey: 'k' }, 401, '', 'rejected', 'https://openrouter.ai/api/v1/key'],
    ['ollama', {}, 200, '', 'verified', 'http://localhost:11434/v1/models'],
    ['lmstudio', { baseUrl: 'HTTP://other:1/v1//' }, 404, '', 'unchecked', 'HTTP://other:1/v1/models'],
    ['openai-compatible', { baseUrl: 'file:///etc' }, 200, '', 'unchecked'],
    ['openai-compatible', {}, 200, '', 'unchecked'],
    ['google', { apiKey: 'k' }, 200, '', 'unchecked'],
  ]
  for (const [id, fields, status, body, result, url] of cases) {
    const http = vi.fn(async () => new Response(body, { status }))
    expect([id, fields, await new ProviderChecks(http).checkProvider(id, fields)]).toEqual([id, fields, result])
    expect(http.mock.calls.map(([url]: unknown[]) => url)).toEqual(url ? [url] : [])
  }
  // Many leave "/v1" out.
  const http = async (url: unknown) => new Response('{}', { status: `${url}` === 'http://other/v1/models' ? 200 : 404 })
  const check = (baseUrl: string) =>
    new ProviderChecks(http as typeof fetch).checkProvider('openai-compatible', { baseUrl })
  expect([await check('http://other/'), await check('http://another')]).toEqual(['verified', 'unchecked'])
  const offline = new ProviderChecks(() => Promise.reject(new TypeError('fetch failed')))
  expect(await offline.checkProvider('openai', { apiKey: 'k' })).toBe('unchecked')
})

test('a rejected key is neither saved nor given to the runtime', async () => {
  const { providers, settings } = await providersFixture()
  const vendor = await modelServer({ key: 'good' })
  vi.stubEnv('TALLOWMERE_OPENROUTER_API_URL', new URL(vendor.baseUrl).origin)
  const connect = (apiKey: string) => providers.connectProvider({ providerId: 'openrouter', fields: { apiKey } })
  await expect(connect('bad')).rejects.toThrow(
    "OpenRouter rejected that key, so it wasn't saved. Check it was copied whole and hasn't been revoked, then try again.",
  )
  expect((await shown(providers, 'openrouter')).connections).toEqual([])
  expect(settings.providerCheck('openrouter')).toBeNull()
  await connect('good')
  expect((await shown(providers, 'openrouter')).check).toBe('verified')
})

test('a key that was typed for this computer never goes to a server that was chosen meanwhile', async () => {
  const { live, providers, settings } = await providersFixture()
  const server = await modelServer()
  server.is('silent')
  const fields = { baseUrl: server.baseUrl, apiKey: 'secret' }
  const connecting = providers.connectProvider({ providerId: SERVER, fields })
  await expect.poll(() => server.asked).toHaveLength(1)
  const { url, token } = await TestServer.start()
  settings.updateSettings({ backend: 'remote', serverUrl: url })
  live.control.setControlTarget({ url, authToken: token })
  server.close()
  await expect(connecting).rejects.toThrow('nothing was saved')
  expect((await shown(providers)).connections).toEqual([])
})

test("a server of the person's own keeps the providers, and nothing is checked from here", async () => {
  const { url, token } = await TestServer.start()
  const stored = { backend: 'remote', serverUrl: url, serverToken: `raw:${token}` }
  const { providers, models } = await providersFixture({ stored })
  const server = await modelServer()
  const fields = { baseUrl: server.baseUrl, apiKey: '' }
  await providers.connectProvider({ providerId: SERVER, fields })
  // The runtime itself looks whether its key is taken.
  expect(server.asked).toHaveLength(1)
  const provider = await shown(providers)
  expect(provider.connections).toHaveLength(1)
  expect(provider).not.toHaveProperty('check')
  expect((await models.listModels(true))[0]!.source).toEqual({
    kind: 'server',
    label: `Your Letta server · ${SERVER}`,
  })
})
