/*
 * Checks how typed forms, pasted JSON and Claude's own files become stored connectors, and which
 * values survive a later change. Apart from the two parsers, which are called directly, the tests
 * go through connectorsFixture and read back what was stored. Steps within a test build on each
 * other, because they share one fixture and its settings.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { AGENT, connectorsFixture } from '../fixture/connectors.ts'
import { claudeDesktopConfigPath } from './claude-servers.ts'
import { parseLines, splitCommand } from './connector-form.ts'

test('a command line and lines of variables are read as a person types them', () => {
  // A quote groups words only at the start of a token, so x="a b" falls apart into x="a and b",
  // and the second loses its closing quote. The apostrophe inside it's stays.
  expect(splitCommand(`"C:\\My Tools\\run.exe"  --name 'two words' it's x="a b"`)).toEqual({
    command: 'C:\\My Tools\\run.exe',
    args: ['--name', 'two words', "it's", 'x="a', 'b'],
  })
  // A line counts only with a name before its first separator, which =a and :b lack. A is given
  // twice: the later line wins, and is cut at its first = so that 1=2 remains.
  expect(parseLines('=a\r\nnothing\n  :b\n A : one \nA=1=2\nAuthorization: Bearer t')).toEqual({
    A: '1=2',
    Authorization: 'Bearer t',
  })
})

test('keys, sign-in and choices stay with their server, and no value is listed or written in the clear', async () => {
  const { connectors, add, change, stored, path } = connectorsFixture()
  const url = 'https://notes.example/sse'
  const id = add({ url, headersText: 'X-Key: first-secret' })
  const other = add({ commandLine: 'python server.py', envText: 'KEY=second-secret' })
  const own = { oauth: { accessToken: 'third-secret', clientId: 'c' }, enabledTools: ['a'], voiceModel: 'm' }
  change(id, own)

  // The address ends in /sse, so its transport was sse already, and stating it leaves the target
  // the same. That is why the header, which this form leaves out, and the other choices stay.
  add({ id, name: ' Renamed ', url, transport: 'sse' })
  expect(stored(id)).toMatchObject({ ...own, name: 'Renamed', headers: { 'X-Key': 'first-secret' } })
  const listed = await connectors.listConnectors(AGENT)
  expect(listed).toMatchObject({
    connectors: [
      { id: other, envKeys: ['KEY'] },
      { id, headerKeys: ['X-Key'], signedIn: true },
    ],
    lettaError: null,
  })
  expect(JSON.stringify(listed) + readFileSync(path, 'utf8')).not.toContain('-secret')

  // With http it counts as another target: the id stays, but header, sign-in and choices go.
  add({ id, url, transport: 'http' })
  expect(stored(id)).toEqual({ id, name: 'Notes', kind: 'url', url, transport: 'http', agentIds: [AGENT] })
  add({ id: other, commandLine: 'python server.py', envText: '' })
  expect(stored(other).env).toBeUndefined()
  expect(add({ id: 'unknown', url })).not.toBe('unknown')
  expect(() => add({ url: ` ${url}` })).toThrow('The web address should start with https://')
  expect(() => add({ commandLine: ' ' })).toThrow('Type the command that starts it')
})

test('a locked keyring loses no key, and saves no new one', () => {
  const { connectors, add, stored, keyring } = connectorsFixture()
  const id = add({ commandLine: 'server', envText: 'KEY=secret' })
  keyring.state = 'locked'
  // This saves the list again while the keyring is locked. KEY has to come through that unharmed,
  // as the last check shows.
  connectors.setConnectorAgents(id, [])
  expect(() => add({ commandLine: 'other', envText: 'KEY=new' })).toThrow('nothing was saved')
  keyring.state = 'open'
  expect(stored(id)).toMatchObject({ agentIds: [], env: { KEY: 'secret' } })
})

test('pasted servers are added in one go', () => {
  const { connectors, settings } = connectorsFixture()
  // `both` has a command, which goes before its url, and ODD is dropped because a record can't be
  // a variable's value. `odd` has no web address and `none` is no record, so neither is added.
  const servers = {
    both: { command: 'npx', args: ['-y', 7], url: 'https://a.example', env: { PORT: 80, ODD: {} } },
    web: { serverUrl: 'https://b.example/sse', type: 'Streamable-HTTP', headers: { A: 'b' } },
    odd: { url: 'file:///etc' },
    none: null,
  }
  expect(connectors.addConnectorsFromJson(JSON.stringify({ servers }), [AGENT])).toEqual(['both', 'web'])
  expect(settings.loadConnectors()).toMatchObject([
    { kind: 'command', args: ['-y', '7'], env: { PORT: '80' }, agentIds: [AGENT] },
    { kind: 'url', url: 'https://b.example/sse', transport: 'http', headers: { A: 'b' } },
  ])
  expect(() => connectors.addConnectorsFromJson('"a": {}', [])).toThrow("That isn't valid JSON.")
  for (const empty of ['[]', 'null', '{}'])
    expect(() => connectors.addConnectorsFromJson(empty, [])).toThrow('No servers found.')
})

test("servers are copied from Claude's files with their keys, and an odd entry spoils no other", async () => {
  const { connectors, add, home, settings } = connectorsFixture()
  expect(await connectors.listImports()).toEqual([])
  const desktop = claudeDesktopConfigPath({ home, platform: 'linux', environment: {} })
  mkdirSync(dirname(desktop), { recursive: true })
  const odd = { none: null, number: { command: 5 }, file: { url: 'file:///etc' } }
  writeFileSync(
    desktop,
    JSON.stringify({ mcpServers: { ...odd, notes: { command: 'run', args: 'x', env: { KEY: 'k' } } } }),
  )
  writeFileSync(
    join(home, '.claude.json'),
    JSON.stringify({ mcpServers: { web: { type: 'sse', url: 'https://w.example' } } }),
  )
  add({ name: 'NOTES', url: 'https://n.example' })
  expect(await connectors.listImports()).toEqual([
    { from: 'Claude Desktop', name: 'notes', kind: 'command', summary: 'run', already: true },
    { from: 'Claude Code', name: 'web', kind: 'url', summary: 'https://w.example', already: false },
  ])
  // `number` has no usable command and `web` belongs to Claude Code, so of these three only
  // `notes` is found.
  const picks = ['notes', 'number', 'web'].map(name => ({ from: 'Claude Desktop', name }))
  // Not awaited yet: Meanwhile is saved while the files are being read, and must still stand ahead
  // of the copy once the import appends.
  const copied = connectors.importConnectors(picks, [AGENT])
  add({ name: 'Meanwhile', url: 'https://m.example' })
  expect(await copied).toBe(1)
  expect(settings.loadConnectors()).toMatchObject([
    {},
    { name: 'Meanwhile' },
    { command: 'run', args: [], env: { KEY: 'k' } },
  ])
})
