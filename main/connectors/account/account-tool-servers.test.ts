/*
 * Drives the account's connectors through the public calls, against a fixture cloud or a small
 * HTTP server whose answers a test controls. The first test follows the evidence a listing leaves:
 * which changes it permits, and what makes it void. The others check that a list that is
 * incomplete or refused is reported as such, while the connectors of this computer stay visible.
 */
import { expect, onTestFinished, test } from 'vitest'
import { createAgentClient } from '#letta-client'
import { startCloud } from '../../../platform/cloud/index.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { serveOnLoopback } from '../../../platform/loopback.fixture.ts'
import { AGENT, connectorsFixture } from '../fixture/connectors.ts'

const UNVERIFIED = 'Attachment state is not verified for this account. Refresh connectors before changing tools.'

const onAccount = (baseUrl: string, token: string) =>
  connectorsFixture({ cloudAccess: async () => ({ baseUrl, token }) }, { backend: 'cloud', apiKey: `raw:${token}` })

test('tools of the account are changed only as the newest listing showed them', async () => {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const apiKey = cloud.createApiKey()
  const client = createAgentClient({ backend: 'cloud', apiKey, baseUrl: cloud.apiUrl })
  onTestFinished(() => client.close())
  const agent = await client.createAgent({ name: 'Wren' })
  // As JSON the schema is 40 characters, for which 10 tokens are expected below. The second tool
  // has no name and no schema, so it shows its id and counts 0.
  const tools = [{ id: 't1', name: 'find', json_schema: { a: 'b'.repeat(32) } }, { id: 't2' }]
  cloud.plant({
    toolServers: [
      { id: 's1', server_name: 'Notes', mcp_server_type: 'stdio', tools },
      { id: 's2', server_name: 'Empty', tools: [] },
    ],
  })
  const { connectors, add, settings } = onAccount(cloud.apiUrl, apiKey)
  add({ url: 'https://here.example' })
  // Every call makes a new listing and so voids the discovery id of the one before.
  const list = async () => (await connectors.listConnectors(agent)).connectors
  const listing = async () => (await list())[0]!.cloudDiscovery!.discoveryId
  const attach = (tool: string, discoveryId: string, agentId = agent) =>
    connectors.setLettaToolAttached(agentId, tool, true, discoveryId)

  const first = await listing()
  // These two refusals come before any request and leave the evidence alone, so the same id still
  // works for t1.
  await expect(attach('other', first)).rejects.toThrow(UNVERIFIED)
  await expect(attach('t1', first, 'another')).rejects.toThrow(UNVERIFIED)
  await attach('t1', first)
  expect(await list()).toMatchObject([
    {
      id: 'letta:s1',
      kind: 'command',
      agentIds: [agent],
      tools: [
        { name: 'find', enabled: true, tokens: 10 },
        { name: 't2', enabled: false, tokens: 0 },
      ],
      cloudDiscovery: { catalog: 'success', attachment: 'partial', error: null },
    },
    { cloudDiscovery: { catalog: 'success', attachment: 'unknown' } },
    { where: 'computer' },
  ])
  // The listing just above replaced the evidence, though t2 was in the first one as well.
  await expect(attach('t2', first)).rejects.toThrow(UNVERIFIED)

  const second = await listing()
  cloud.fail(`PATCH /v1/agents/${agent}/tools/attach/t2`, { status: 503 }, 1)
  await expect(attach('t2', second)).rejects.toThrow('Could not confirm the tool change.')
  // The failed change has removed the evidence, so this is refused without asking the service;
  // only a new listing helps.
  await expect(attach('t2', second)).rejects.toThrow(UNVERIFIED)

  // Both run at once for the same companion. The later one takes over the evidence, and the
  // earlier ends with an error but keeps this computer's connector.
  const [older, newer] = await Promise.all([connectors.listConnectors(agent), listing()])
  expect(older).toMatchObject({
    connectors: [{ where: 'computer' }],
    lettaError: 'The account or discovery request changed. Please retry.',
  })
  // The key is part of the identity that the evidence was stored under, so the newest listing no
  // longer counts.
  settings.updateSettings({ apiKey: 'another-key' })
  await expect(attach('t2', newer)).rejects.toThrow(UNVERIFIED)
})

// `page` gets the cursor as a number, 0 for the first request, which has none. The short pages
// give the ids 1, 2 and 3 and then an empty page.
test.each<[string, (after: number) => unknown, string | null]>([
  ['short pages', after => (after < 3 ? [{ id: `${after + 1}` }] : []), null],
  ['a page that repeats', () => [{ id: '1' }], 'The attachment list did not advance. Please retry.'],
  ['no end', after => [{ id: `${after + 1}` }], 'The attachment list exceeded the bounded discovery limit'],
  ['a tool without an id', () => [{ id: ' ' }], 'The tool list was not a valid catalog.'],
])('an attachment list with %s', async (_what, page, failure) => {
  const { url } = await serveOnLoopback((request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://account')
    const isAttachments = pathname.startsWith('/v1/agents')
    // Servers and catalog get the same answer, a record with the id 3. As the short pages include
    // 3, the server's single tool is attached and the state is 'on'.
    response.end(JSON.stringify(isAttachments ? page(Number(searchParams.get('after'))) : [{ id: '3' }]))
  })
  const { connectors } = await onAccount(url, 'the-token').connectors.listConnectors(AGENT)
  expect(connectors[0]!.cloudDiscovery).toMatchObject(
    failure
      ? { attachment: 'unknown', error: expect.stringContaining(`Agent attachments unavailable: ${failure}`) }
      : { attachment: 'on', error: null },
  )
})

test('an account that refuses or falls silent hides nothing of this computer', async () => {
  let silent = 0
  const { url } = await serveOnLoopback((request, response) => {
    // The refusal repeats the token on purpose: slice(7) drops "Bearer " from the header, and the
    // message must show [redacted] in its place.
    if (silent === 0) return void response.writeHead(500).end(`Who is ${request.headers.authorization!.slice(7)}?`)
    // Starts a body and leaves it open, so the time limit must cover reading the answer and not
    // just its beginning.
    response.write('[')
    silent += 1
  })
  const { connectors, add, clock } = onAccount(url, 'the-token')
  add({ url: 'https://here.example' })
  expect(await connectors.listConnectors(AGENT)).toMatchObject({
    connectors: [{}],
    lettaError: 'Ruror Oviva said 500: Who is [redacted]?',
  })
  silent = 1
  const listing = connectors.listConnectors(AGENT)
  // Servers and attachments are asked at once, which raises the count from 1 to 3. The clock may
  // move only after that, or the limits might not be running yet.
  await eventually(() => expect(silent).toBeGreaterThan(2))
  clock.advance(30_000)
  expect(await listing).toMatchObject({
    connectors: [{}],
    lettaError: expect.stringContaining("didn't answer in time"),
  })
})
