/*
 * Checks the tools that a companion gets from its connectors: how they are named and described,
 * which are switched on, and what happens when one is called. A scripted client plays the server,
 * so a test can change its tools, its answers or the moment of connecting and then look at the
 * calls that arrived. Many tests take a tool first and change the connector afterwards, because a
 * call has to follow the settings of its own moment and not those of the listing. Listing also
 * leaves traces, such as default choices and the owners of plain names, so the order of the steps
 * matters.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import type { ToolServerTool } from '#letta-client'
import type { MissingTools } from '../../../bridge/records/chat.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { AGENT, connectorsFixture, textOf } from '../fixture/connectors.ts'
import { plainTool, scriptedClient } from '../fixture/played-servers.ts'
import { serverWithClientIds } from '../fixture/sign-in-servers.ts'
import { nameTools } from './tool-names.ts'

/**
 * The connector added here comes first in the list, ahead of what a test adds later, and its tools
 * are the ones named mcp__notes__.
 */
function withTools(tools?: ToolServerTool[], preset?: string) {
  const client = scriptedClient(tools)
  const fixture = connectorsFixture({ connect: client.connect })
  return { ...fixture, client, id: fixture.add({ url: 'https://notes.example', preset }) }
}

test('names are plain where they can be, never clash, and do not depend on the order', () => {
  const entries = [
    { connector: { id: '1', name: ' My Notes! ' }, serverName: 'find a.note' },
    { connector: { id: '2', name: 'Заметки' }, serverName: 'read' },
    { connector: { id: '3', name: '日記' }, serverName: 'read' },
    { connector: { id: '3', name: '日記' }, serverName: 'long'.repeat(20) },
  ]
  // A name in Cyrillic or Japanese leaves nothing for the key, so `connector` stands in and a
  // digest of 16 hex digits keeps the two `read` tools apart. The 80 letters of the last one are
  // cut to 31: 16 for mcp__connector__, 31, an underscore and 16 make 64 characters.
  const names = nameTools(entries)
  expect(names).toEqual([
    'mcp__my_notes__find_a_note',
    expect.stringMatching(/^mcp__connector__read_[0-9a-f]{16}$/),
    expect.stringMatching(/^mcp__connector__read_[0-9a-f]{16}$/),
    expect.stringMatching(/^mcp__connector__long.{27}_[0-9a-f]{16}$/),
  ])
  expect(new Set(names).size).toBe(4)
  // A number handed out by position would tell the names apart too, but would fail here, since
  // each entry must keep its name wherever it stands.
  expect(nameTools(entries.toReversed())).toEqual(names.toReversed())
})

test('two accounts can be told apart by whatever names the person gave them', async () => {
  const { connectors, add } = withTools([plainTool('send', { description: 'Sends a message.' })])
  add({ name: 'Работа', url: 'https://mail.example' })
  add({ name: 'Дом', url: 'https://mail.example' })
  const tools = await connectors.connectorToolsFor(AGENT)
  // Notes can be read in the tool's name, so its description stays as it is. The Cyrillic names
  // are lost there, and the description has to carry them.
  expect(tools.map(({ name, description }) => [connectors.titleOf(name), description])).toEqual([
    ['Notes: send', 'Sends a message.'],
    ['Работа: send', 'Sends a message. Connector: Работа.'],
    ['Дом: send', 'Sends a message. Connector: Дом.'],
  ])
})

test.each([
  ['Работа', 'Дом', 'mcp__connector__send'],
  ['Gmail', 'Gmail личный', 'mcp__gmail__send'],
  ['Gmail личный', 'Gmail', 'mcp__gmail__send'],
])('two accounts can be told apart also when two companions have one each: %s and %s', async (one, other, plain) => {
  const { connectors, add } = withTools([plainTool('send')])
  const named: string[] = []
  // Each round lists before the next connector is added, so the first one has taken the plain name
  // by then. The two are never in one listing, so the clash can't be noticed there: it has to be
  // settled from what the settings remember.
  for (const [agentId, name] of [
    ['agent-2', one],
    ['agent-3', other],
  ] as const) {
    add({ name, url: 'https://mail.example', agentIds: [agentId] })
    named.push((await connectors.connectorToolsFor(agentId))[0]!.name)
  }
  expect(named.map(connectors.titleOf)).toEqual([`${one}: send`, `${other}: send`])
  expect(named[0]).toBe(plain)
  // Both have the same address and therefore the same targetDigest. Only the account that
  // insteadOfFormer compares as well tells them apart.
  expect(named[1]).not.toBe(plain)
})

test('the person is told which tool is meant also where its name is too long for a model', async () => {
  const { connectors, add } = withTools([plainTool('delete_file')])
  // This name alone has 64 characters, as many as the longest tool name in the first test, so
  // nothing of delete_file fits in. The title isn't bound by that and keeps both in full.
  const name = 'github.com/modelcontextprotocol/servers/tree/main/src/filesystem'
  add({ name, url: 'https://files.example' })
  const [, tool] = await connectors.connectorToolsFor(AGENT)
  expect(tool!.name).not.toContain('delete')
  expect(connectors.titleOf(tool!.name)).toBe(`${name}: delete file`)
})

test('the runtime is told which tools change files here: none that is far away, and one that only reads at most where it is told to', async () => {
  const { connectors, add } = withTools([plainTool('a'), { ...plainTool('b'), annotations: { readOnlyHint: true } }])
  add({ name: 'Here', url: 'https://127.0.0.1:9' })
  add({ name: 'Desk', url: 'https://desk.local/mcp' })
  const tools = await connectors.connectorToolsFor(AGENT)
  // A loopback address and a .local host count as here, notes.example as far away. The hint that a
  // tool only reads turns true into `if told`, but makes no difference for the far one.
  expect(Object.fromEntries(tools.map(({ name, changesFiles }) => [name, changesFiles]))).toEqual({
    mcp__notes__a: false,
    mcp__notes__b: false,
    mcp__here__a: true,
    mcp__here__b: 'if told',
    mcp__desk__a: true,
    mcp__desk__b: 'if told',
  })
  add({ name: 'Vault', kind: 'command', commandLine: 'notes -y --vault=/home/ana/notes /srv/plans --api-key=/sesame+' })
  const [vault] = (await connectors.connectorToolsFor(AGENT)).filter(({ name }) => name.startsWith('mcp__vault'))
  // A list inside toMatchObject must match whole, so this also shows what is left out: the value
  // of --api-key starts with a slash like a path, yet isn't among the folders. The one of --vault
  // is found behind its equals sign.
  expect(vault).toMatchObject({ changesFiles: true, folders: ['/home/ana/notes', '/srv/plans'] })
  const harmless = tools.flatMap(({ name, leaves }) => (leaves === 'nothing' ? name : []))
  expect(harmless).toEqual(['mcp__notes__b', 'mcp__here__b', 'mcp__desk__b'])
})

test('what was always allowed ends with its server: another one of that name has other tool names', async () => {
  const { connectors, add, id, change } = withTools([plainTool('a')])
  const names = async () => (await connectors.connectorToolsFor(AGENT)).map(({ name }) => name)
  // This listing makes notes.example the owner of the plain names. The checks below rest on it:
  // other addresses get a digest, and the same address gets the plain name back even after its
  // connector was removed and added anew.
  expect(await names()).toEqual(['mcp__notes__a'])
  change(id, { url: 'https://other.example' })
  const [other] = await names()
  expect(other).toMatch(/^mcp__notes__a_[0-9a-f]{16}$/)
  change(id, { url: 'https://third.example' })
  expect(await names()).not.toEqual([other])
  connectors.removeConnector(id)
  add({ url: 'https://notes.example' })
  expect(await names()).toEqual(['mcp__notes__a'])
})

test('the first listing chooses what fits the budget; tools that come later are off', async () => {
  const huge = plainTool('huge', { description: 'x'.repeat(100_000) })
  // Three ways of writing the same first word, which must end up in one group.
  const pages = ['pullRequest_get', 'pullRequest.list', 'pullRequest-close'].map(name => plainTool(name))
  const { connectors, id, stored, change } = withTools([huge, plainTool('creative_get_view_state'), ...pages])
  // This choice has no defaultsVersion, so the first listing replaces it with the defaults.
  change(id, { enabledTools: ['huge'] })
  // The description's 100,000 characters account for about 25,000 of the tokens, at four
  // characters each, and that is too much to be on by default. Five tools are served but four
  // expected: creative_get_view_state isn't offered at all.
  expect(await connectors.testConnector(id)).toMatchObject([
    { name: 'huge', enabled: false, group: 'Tools', tokens: 25_015 },
    ...pages.map(({ name }) => ({ name, enabled: true, group: 'Pull Request' })),
  ])
  expect(stored(id)).toMatchObject({ defaultsVersion: 2, enabledTools: pages.map(({ name }) => name) })
  // From here on the choice is the person's own, so `huge` is given in spite of its size, while
  // `gone`, which the server doesn't have, is passed over.
  connectors.setConnectorTools(id, ['gone', 'huge'])
  expect((await connectors.connectorToolsFor(AGENT)).map(({ name }) => name)).toEqual(['mcp__notes__huge'])
  expect(await connectors.connectorToolsFor('another')).toEqual([])
})

test('the person is told when an update of the server has left none of the chosen tools', async () => {
  const { connectors, client, id } = withTools([plainTool('search'), plainTool('fetch')])
  const reply = async () => {
    const missing: string[] = []
    const tools = await connectors.connectorToolsFor(AGENT, ({ reason }) => missing.push(reason))
    return [...tools.map(({ name }) => name), ...missing]
  }
  // The first reply stores the default choice, search and fetch. Without it the renamed tools
  // below would count as a first listing and be switched on.
  await reply()
  client.tools.splice(0, 2, plainTool('notes-search'), plainTool('notes-fetch'))
  expect(await reply()).toEqual(['It has other tools now, and they are switched off. Choose them under Connectors.'])
  connectors.setConnectorTools(id, ['notes-search'])
  expect(await reply()).toEqual(['mcp__notes__notes-search'])
  // Nothing chosen is a choice as well, so no tools and no reason are given, unlike above, where
  // chosen names had vanished.
  connectors.setConnectorTools(id, [])
  expect(await reply()).toEqual([])
})

test('a server that has no tools yet leaves the choice open', async () => {
  const { connectors, client, id } = withTools([])
  expect(await connectors.testConnector(id)).toEqual([])
  // The tool turns up only at the second test. Had the empty list been stored as the choice, `a`
  // would count as one that came later and be off.
  client.refresh = async () => void client.tools.push(plainTool('a'))
  expect(await connectors.testConnector(id)).toMatchObject([{ name: 'a', enabled: true }])
})

test('a dead connector costs only its own tools, and a choice made during the connect stays', async () => {
  const { connectors, client, add, id, stored } = withTools([plainTool('a'), plainTool('b')])
  add({ name: 'Dead', commandLine: 'uvx dead' })
  client.beforeConnect = async ({ name }) => {
    if (name === 'Dead') throw new Error('spawn uvx ENOENT')
    // Runs in the middle of the first listing, when the defaults are still to be chosen. They must
    // not overwrite ['b'] with both tools.
    connectors.setConnectorTools(id, ['b'])
  }
  const missing: MissingTools[] = []
  const tools = await connectors.connectorToolsFor(AGENT, one => missing.push(one))
  expect(tools.map(({ name }) => name)).toEqual(['mcp__notes__b'])
  expect(stored(id).enabledTools).toEqual(['b'])
  expect(missing).toEqual([
    { connector: 'Dead', reason: expect.stringMatching(/^It needs uv, which isn't installed\./) },
  ])
})

test('what the person changes during a reply holds for its next call', async () => {
  const { connectors, client, id, tool } = withTools()
  const echo = await tool('echo')
  const refusal = "Notes isn't available to you any more: it was removed, detached, or this tool was switched off."
  connectors.setConnectorTools(id, [])
  expect(textOf(await echo.call())).toBe(refusal)
  connectors.setConnectorTools(id, ['echo'])
  expect(await echo.call()).toEqual({ content: [{ type: 'text', text: '(no output)' }] })
  connectors.setConnectorAgents(id, [])
  expect(await echo.call()).toMatchObject({ isError: true })
  connectors.removeConnector(id)
  expect(textOf(await echo.call())).toBe(refusal)
  // Of the four calls above only the second, made while echo was switched on and attached, reached
  // the server.
  expect(client.calls).toHaveLength(1)
})

test('a failed call is not made again, and the next one gets a new connection', async () => {
  const { client, tool } = withTools()
  const echo = await tool('echo')
  client.answer = () => Promise.reject(new Error('Lost with token=abc'))
  expect(await echo.call()).toEqual({
    content: [
      {
        type: 'text',
        text: 'The call failed; its outcome may be unknown. It was not retried. Lost with token=[redacted]',
      },
    ],
    isError: true,
  })
  expect(client.calls).toHaveLength(1)
  client.answer = async () => ({ content: [{ type: 'text', text: 'Your token=abc' }] })
  // In the error the word after token= was blanked. The same words in a good answer pass
  // unchanged, as this connector holds no such key.
  expect(textOf(await echo.call())).toBe('Your token=abc')
  // The failed connection is closed and the new one stays open. The closing may finish after the
  // answer has come, hence the wait.
  await eventually(() => expect(client.connects.map(({ closed }) => closed)).toEqual([true, false]))
})

test('a tool that is switched off while its server starts is not called', async () => {
  const { connectors, client, id, tool, clock } = withTools()
  const echo = await tool('echo')
  // After these ten minutes the call has to connect again, which runs the hook below. The choice
  // must therefore be checked once more after connecting, not just before it.
  clock.advance(600_000)
  client.beforeConnect = async () => connectors.setConnectorTools(id, [])
  expect(textOf(await echo.call())).toContain("isn't available to you any more")
  expect(client.calls).toEqual([])
})

// The key sits in a path, a query, a header, an argument and the password of a database address.
// It is blanked in the form in which it was written, so open%20sesame stays encoded, while the
// folders in ROOT and NAS remain readable.
test.each([
  [{ url: 'https://a.example/s/open.sesame.open.sesame/mcp' }, 'open.sesame.open.sesame'],
  [{ url: 'https://a.example/mcp?k=open%20sesame' }, 'open%20sesame'],
  [{ url: 'https://a.example', headersText: 'Authorization: Basic sesame' }, 'sesame'],
  [{ commandLine: 'notes --api-key sesame' }, 'sesame'],
  [
    { commandLine: 'notes', envText: 'DATABASE=postgres://me:sesame@db\nROOT=/usr/no-such-folder\nNAS=\\\\nas\\notes' },
    'sesame',
  ],
])('a key that a server quotes is not passed on: %j', async (input, key) => {
  const client = scriptedClient()
  const { add, tool } = connectorsFixture({ connect: client.connect })
  add(input)
  const echo = await tool('echo')
  const told = 'No [redacted] in /usr/no-such-folder, \\\\nas\\notes.'
  const text = `No ${key} in /usr/no-such-folder, \\\\nas\\notes.`
  client.answer = async () => ({ content: [{ type: 'text', text }], isError: true })
  expect(textOf(await echo.call())).toBe(told)
  // A server can quote the key in an answer marked as an error or in a failure of the call itself,
  // and both ways must be covered.
  client.answer = () => Promise.reject(new Error(text))
  expect(textOf(await echo.call())).toContain(told)
})

test('nor is a token that was renewed for the very call', async () => {
  const { client, tool, change, id, clock } = withTools()
  const echo = await tool('echo')
  const { origin } = await serverWithClientIds()
  const oauth = { accessToken: 'old', clientId: 'c', refreshToken: 'r', tokenEndpoint: `${origin}/token` }
  // The token runs out at this very moment, so the call renews it first and gets access-1. That
  // one didn't exist when the tool was listed, so the keys to blank can't be collected then.
  change(id, { oauth: { ...oauth, expiresAt: clock.now() } })
  client.answer = () => Promise.reject(new Error('Who is access-1?'))
  expect(textOf(await echo.call())).toContain('Who is [redacted]?')
})

test('every kind of content becomes text or a picture, and audio a file', async () => {
  const { client, tool, home } = withTools()
  const resource = (resource: object) => ({ type: 'resource', resource })
  client.answer = async () => ({
    content: [
      { type: 'audio', data: btoa('one') },
      resource({ blob: btoa('two'), mimeType: 'audio/mp3' }),
      resource({ blob: 'AAAA', mimeType: 'image/webp', uri: 'u' }),
      resource({ text: '', uri: 'u' }),
      resource({ blob: 'AAAA', uri: 'file:///a' }),
      { type: 'resource_link', uri: 'file:///b' },
      { type: 'novel' },
    ],
  })
  // The clock stands still, so both recordings would get the same name, and the second takes -2.
  // Colons and the dot of the time are written as hyphens.
  const start = `${home}/Music/Tallowmere/voice-2023-11-14T22-13-20-000Z`
  const text = (text: string) => ({ type: 'text', text })
  // A blob that is neither picture nor audio leaves just its address, as does a link, and the
  // unknown type `novel` leaves nothing.
  expect((await (await tool('echo')).call()).content).toEqual([
    text(`Audio saved as: ${start}.mp3`),
    text(`Audio saved as: ${start}-2.mp3`),
    { type: 'image', data: 'AAAA', mimeType: 'image/webp' },
    ...['', 'file:///a', 'file:///b'].map(text),
  ])
  expect(readFileSync(`${start}.mp3`, 'utf8')).toBe('one')
})

test('of an answer that no chat could hold the beginning is kept', async () => {
  const { client, tool } = withTools()
  const picture = (length: number) => ({ type: 'image', data: 'A'.repeat(length), mimeType: 'image/png' })
  client.answer = async () => ({
    content: [picture(40_000_000), picture(8), { type: 'text', text: 'x'.repeat(33_000_000) }, picture(8)],
  })
  const [large, small, long, last] = (await (await tool('echo')).call()).content
  const note = '[A picture is left out here: the answer is too large to keep.]'
  expect([large, small, last]).toEqual([{ type: 'text', text: note }, picture(8), { type: 'text', text: note }])
  // The whole answer may hold 32,000,000 characters. The first picture is too large and uses up
  // none of them, the second takes 8, so the text keeps 31,999,992 and loses 1,000,008. From
  // position 31,999,990 that leaves two x before the note, and no room for the last picture.
  expect(textOf({ content: [long!] }).slice(31_999_990)).toBe(
    'xx\n[1,000,008 more characters are left out here: the answer is too large to keep.]',
  )
})

test("a speaking tool gets the connector's voice unless it is told one", async () => {
  const speech = plainTool('text_to_speech', { inputSchema: { properties: { voice_id: {}, voice_name: {} } } })
  const { connectors, client, id, tool, stored } = withTools(
    [plainTool('make_outbound_call'), speech],
    'elevenlabs-key',
  )
  connectors.setConnectorVoice(id, { id: '', name: 'Rowan' })
  const speak = await tool('text_to_speech')
  // Taking the tool has listed the server and stored the defaults, which leave make_outbound_call
  // off.
  expect(stored(id).enabledTools).toEqual(['text_to_speech'])
  expect(speak.description).toBe('text_to_speech Default voice: Rowan (used unless you choose another).')
  await speak.call()
  await speak.call({ voice_name: 'Own' })
  // `speak` was taken before this change, yet its next call carries v1: the voice is looked up at
  // each call. With an id to go by, voice_name isn't sent.
  connectors.setConnectorVoice(id, { id: 'v1', name: 'Sorrel' })
  await speak.call()
  expect(client.calls.map(([, args]) => args)).toEqual([
    { voice_name: 'Rowan' },
    { voice_name: 'Own' },
    { voice_id: 'v1' },
  ])
})
