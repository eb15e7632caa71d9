// What the walk through the application doesn't meet: the account's connectors, failures, and answers that come late.
import { fireEvent, screen, within } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { Connector, ConnectorTool } from '../../bridge/requests/connectors.ts'
import { type Replies, sampleAgent } from '../store/fixture/bridge.ts'
import { after, button, failure, openScreen, press, submit, type } from '../ui/fixture/screen.tsx'
import { schemaSizeLabel, sizeLabel } from './cards/tool-sizes.ts'
import { CATALOG } from './catalog/catalog.ts'
import { ConnectorsView } from './connectors-view.tsx'
import { firstDraft, inputOf } from './forms/server-draft.ts'

/**
 * The id doubles as the name and gives the URL, so a test can find a card by the same word it
 * checks in the calls. `change` is spread last and overrides any default.
 */
const connector = (id: string, change: Partial<Connector> = {}): Connector => ({
  id,
  name: id,
  where: 'computer',
  kind: 'url',
  command: '',
  args: [],
  url: `https://${id}.example`,
  envKeys: [],
  headerKeys: [],
  agentIds: [],
  tools: [],
  preset: null,
  enabledTools: null,
  defaultVoice: null,
  voiceModel: null,
  signedIn: false,
  ...change,
})

/**
 * Off, with 100 tokens and in one shared group, unless `change` says otherwise. Eleven of these
 * make the 1.1k that a test below expects.
 */
const tool = (name: string, change: Partial<ConnectorTool> = {}): ConnectorTool => ({
  id: name,
  name,
  description: '',
  enabled: false,
  tokens: 100,
  group: 'Tools',
  ...change,
})

/**
 * A test's own replies are spread last and replace these defaults.
 */
const open = (connectors: Connector[], replies: Replies = {}) =>
  openScreen(<ConnectorsView />, {
    listAgents: () => [sampleAgent('anna'), sampleAgent('ben')],
    // Cloned on each call, so each load gets new objects, and the screen can't share or change
    // those of the test.
    listConnectors: () => ({ connectors: structuredClone(connectors), lettaError: null }),
    listConnectorImports: () => [],
    saveConnector: () => connector('new'),
    removeConnector: () => {},
    ...replies,
  })

/**
 * Returns a function, so the rejection is made only when the call happens. A promise rejected
 * beforehand could be reported as unhandled.
 */
const refused = (message: string) => () => Promise.reject(new Error(message))
/**
 * Gives the attribute's text, which can be 'mixed' besides 'true' and 'false'.
 */
const ticked = (name: string | RegExp) => screen.getByRole('checkbox', { name }).getAttribute('aria-checked')
/** By its label: without a browser, a click on the box would count for both. */
const tick = (name: string | RegExp) =>
  after(() => fireEvent.click(screen.getByRole('checkbox', { name }).closest('label')!))
const shows = (text: string) => expect(document.body.textContent).toContain(text)

test('sizes, and the names that are proposed', () => {
  // These sit around the points where the format changes: 9,949 rounds down to 9.9k, while 9,999
  // rounds up but keeps its decimal.
  expect([999, 1000, 9949, 9999, 12_345].map(sizeLabel)).toEqual(['999', '1.0k', '9.9k', '10.0k', '12k'])
  // An empty list, only an unknown size, and a known one next to an unknown one: one case for each
  // wording.
  expect([[], [{ tokens: 0 }], [{ tokens: 5 }, { tokens: Number.NaN }]].map(schemaSizeLabel)).toEqual([
    'About 0 estimated schema tokens',
    'Schema size unavailable for 1 tool',
    'About 5 estimated schema tokens, plus 1 tool with unknown schema size',
  ])
  // The expected names drop the scope and the extension of a package, and take the last folder of
  // a Windows path.
  const programs = ['npx -y @a/notes.js', 'serve C:\\Users\\me\\Documents'].map(commandLine => ({
    kind: 'command' as const,
    commandLine,
  }))
  const names = [{ url: ' https://mcp.linear.app/mcp' }, ...programs].map(
    typed => inputOf({ ...firstDraft(), ...typed }, 'anna').name,
  )
  expect(names).toEqual(['linear', 'notes', 'Documents'])
  // Counts hosts and not entries, so two entries on one host would make the number fall short.
  expect(new Set(CATALOG.map(({ url }) => new URL(url).host)).size).toBe(33)
})

test('a switch shows its wish at once, and goes back with the reason when it fails', async () => {
  // Held open so that the switch can be looked at between the click and the answer.
  const stored = Promise.withResolvers<void>()
  const { calls } = await open([connector('notes', { agentIds: ['ben'] })], {
    setConnectorAgents: () => stored.promise,
  })
  expect(screen.queryByText(/All computer connectors/)).toBeNull()
  await tick('On for anna')
  // The whole list of companions is sent: ben was there already and has to stay when anna is
  // added.
  expect([ticked('On for anna'), calls('setConnectorAgents')]).toEqual(['true', [['notes', ['ben', 'anna']]]])
  await after(() => stored.reject(new Error('The disk is full.')))
  expect(ticked('On for anna')).toBe('false')
  // The same text is expected twice, as `useCardActions` gives a failure both to the card and to
  // the list.
  expect(screen.getAllByRole('alert').map(alert => alert.textContent)).toEqual([
    'The disk is full.',
    'The disk is full.',
  ])
})

// Two answers for anna are held back, the storing and the reload, and arrive only after ben has
// been chosen.
test('for another companion the switch for all stops, and nothing of the last one is shown', async () => {
  const stored = Promise.withResolvers<void>()
  const late = Promise.withResolvers<{ connectors: Connector[]; lettaError: string }>()
  const { calls, store, replies } = await open(
    [connector('a', { agentIds: ['anna'] }), connector('b'), connector('c')],
    {
      setConnectorAgents: () => stored.promise,
    },
  )
  // Mixed, because only one of the three connectors is on for anna.
  expect(ticked(/^All computer/)).toBe('mixed')
  await tick(/^All computer/)
  // Has to be in place before the refresh, so that anna's load hangs while ben's is answered at
  // once.
  replies.listConnectors = id => (id === 'anna' ? late.promise : { connectors: [], lettaError: null })
  await press('Refresh connectors')
  await after(() => store.setState({ agentId: 'ben' }))
  await after(() => {
    stored.resolve()
    late.resolve({ connectors: [connector('late')], lettaError: 'Late' })
  })
  // Only `b` was asked: `a` was on already, and the run stopped before it came to `c`.
  expect(calls('setConnectorAgents')).toEqual([['b', ['anna']]])
  shows('No connectors yet.')
})

test("the account's large catalog asks first, and is locked while its state is not verified", async () => {
  // Eleven tools are one more than `BIG_CATALOG_TOOLS` allows, which brings up the question. The
  // first is already on.
  const tools = Array.from({ length: 11 }, (_, index) => tool(`t${index}`, { enabled: index === 0 }))
  const cloudDiscovery = { discoveryId: 'first', catalog: 'success', attachment: 'partial', error: null } as const
  const { calls, replies } = await open([connector('crm', { where: 'letta', tools, cloudDiscovery })], {
    // The second tool to be switched is refused, in the middle of the run.
    setLettaToolAttached: (_agent, id) => (id === 't2' ? refused('Could not confirm.')() : undefined),
  })
  await tick('On for anna (some tools)')
  expect(screen.getByRole('alertdialog').textContent).toContain(
    'Switch on all 11 tools from crm for anna? About 1.1k estimated',
  )
  await press('Switch on all 11 tools')
  // `t0` is skipped as it is on, `t1` goes through, `t2` fails and nothing after it is tried. Each
  // call carries the id of the discovery that the list came with.
  expect(calls('setLettaToolAttached')).toEqual([
    ['anna', 't1', true, 'first'],
    ['anna', 't2', true, 'first'],
  ])
  // One load on opening and one after the failure, since part of the tools had been switched by
  // then.
  expect(calls('listConnectors')).toHaveLength(2)
  shows('Could not confirm.')

  // From here the state can't be confirmed, so neither a single tool nor the main switch may send
  // anything. The count below stays at 2.
  replies.listConnectors = refused('No answer.')
  await press('Refresh connectors')
  await press(/Letta account/)
  shows('Could not refresh attachment state.')
  shows('Attachment unknown for 11 tools')
  await tick(/^t5/)
  await tick('On for anna')
  expect(calls('setLettaToolAttached')).toHaveLength(2)
})

test('tools are picked by group, and a voice by its name or id', async () => {
  // Four groups are one more than are always shown, so the three that are off get folded. A alone
  // is exactly at the limit of 25,000 and gives no warning; C's single token crosses it.
  const tools = [
    tool('text_to_speech', { group: 'A', enabled: true, tokens: 25_000 }),
    ...['B', 'C', 'D'].map(group => tool(group.toLowerCase(), { group, tokens: 1 })),
  ]
  const { calls } = await open([connector('voice')], {
    testConnector: () => tools,
    setConnectorTools: refused('Not stored.'),
    setConnectorVoice: () => {},
  })
  await press(/This computer/)
  expect(document.body.textContent).not.toContain("That's a lot.")
  await press('More tools · 3 groups, 3 tools, all off')
  await tick('C')
  // The tick stays although storing was refused, because the picker doesn't undo its change.
  expect([calls('setConnectorTools'), ticked('C'), failure()]).toEqual([
    [['voice', ['text_to_speech', 'c']]],
    'true',
    'Not stored.',
  ])
  shows("That's a lot.")
  // Twenty characters, which pass as an id even with spaces around them. The extra `b` makes 21,
  // so that text counts as a name.
  const id = 'a1'.repeat(10)
  for (const typed of [` ${id} `, `${id}b`]) {
    type('Voice name or ID', typed)
    await submit('Voice name or ID')
  }
  expect(calls('setConnectorVoice').map(([, voice]) => voice)).toEqual([
    { id, name: id },
    { id: '', name: `${id}b` },
  ])
  // Storing a voice loads the list again but doesn't ask the server for its tools a second time.
  expect(calls('testConnector')).toHaveLength(1)
})

test('an entry of the catalog that fails leaves nothing behind; one that needs a token opens the form', async () => {
  // This connector has Granola's URL but no preset, so only the URL can mark the tile as added.
  const { calls } = await open([connector('mine', { url: 'https://mcp.granola.ai/mcp' })], {
    signInConnector: refused('Sign-in was cancelled.'),
  })
  type('Search connectors', 'NOTES everyday')
  const catalog = within(screen.getByRole('region', { name: 'Browse connectors' }))
  // The search finds Notion and Granola, in this order; the second is disabled.
  expect(catalog.getAllByRole<HTMLButtonElement>('button').map(({ disabled }) => disabled)).toEqual([false, true])
  await press(/Notion/)
  // The connector had been saved as `new` before the sign-in failed, so it is removed again.
  expect([failure(), calls('removeConnector')]).toEqual(['Sign-in was cancelled.', [['new']]])

  type('Search connectors', 'repos')
  await press(/GitHub/)
  // Typed with the prefix and with spaces; the header must still hold `Bearer` just once.
  type('Access token', ' Bearer abc ')
  await press('Add')
  // The first save was Notion's, so GitHub's is at index 1.
  expect(calls('saveConnector')[1]).toMatchObject([
    { name: 'GitHub', preset: 'github', headersText: 'Authorization: Bearer abc' },
  ])
  expect(screen.queryByRole('form')).toBeNull()
})

test('a form that fails stays open with what was typed', async () => {
  // Both have the same name, so only `from` can tell which one was picked.
  const candidates = ['Claude Desktop', 'Claude Code'].map(from => ({
    from,
    name: 'notes',
    kind: 'url' as const,
    summary: '',
    already: false,
  }))
  const { calls } = await open([], {
    listConnectorImports: () => candidates,
    importConnectors: refused('There is no keychain.'),
    checkPrograms: () => ({ uvx: false }),
    testConnector: refused('It needs uv.'),
  })
  await press(/Copy from Claude 2 found/)
  await tick(/from Claude Code/)
  await press('Copy 1')
  expect([failure(), calls('importConnectors')]).toEqual([
    'There is no keychain.',
    [[[{ from: 'Claude Code', name: 'notes' }], ['anna']]],
  ])
  await press('Cancel')

  await press(/ElevenLabs voice/)
  await press('Use an API key instead', 'radio')
  shows("uv isn't installed yet.")
  // Disabled while the key is empty. Once it is typed, the press goes through although uv is
  // missing.
  expect(button('Connect').disabled).toBe(true)
  type('ElevenLabs API key', ' sk_1 ')
  await press('Connect')
  expect(calls('saveConnector')).toMatchObject([[{ envText: 'ELEVENLABS_API_KEY=sk_1', preset: 'elevenlabs-key' }]])
  // The form shows why the test failed, and the connector saved for it is gone.
  expect([failure(), calls('removeConnector')]).toEqual(['It needs uv.', [['new']]])
})

test('a late failure of a sign-in leaves the connector that works by now, and "Cancel" leaves none', async () => {
  // Stands for what is stored. The replies read it on each call, so changing it changes the next
  // load.
  const listed: Connector[] = []
  let signIn = Promise.withResolvers<void>()
  const { calls, replies } = await open([], {
    listConnectors: () => ({ connectors: structuredClone(listed), lettaError: null }),
    // `push` returns the new length, so one less is the index of the connector just added.
    saveConnector: () => listed[listed.push(connector('new', { agentIds: ['anna'] })) - 1]!,
    signInConnector: () => signIn.promise,
  })
  const add = async () => {
    await press(/^Add a server/)
    type('Server URL', 'https://tools.example/mcp')
    await press('Sign in', 'radio')
    await press('Add')
  }
  await add()
  // The browser's page was lost, and the person signed in on the card.
  listed[0] = { ...listed[0]!, signedIn: true }
  await after(() => signIn.reject(new Error('Sign-in timed out.')))
  // No removal, because the stored connector was signed in by the time the first attempt failed.
  expect([failure(), calls('removeConnector')]).toEqual(['Sign-in timed out.', []])
  await press('Cancel')

  listed.length = 0
  // A new promise is needed before the second round, as the first is already rejected. This one
  // never settles, so "Cancel" comes while the sign-in is still waiting.
  signIn = Promise.withResolvers()
  replies.removeConnector = () => void (listed.length = 0)
  await add()
  await press('Cancel')
  expect([screen.queryByRole('form'), calls('removeConnector')]).toEqual([null, [['new']]])
})

test('a card shows a sign-in that ended after it was opened anew, and "Refresh connectors" asks the servers', async () => {
  const listed = [connector('notes'), connector('shut'), connector('other', { signedIn: true })]
  const { calls, emit, replies } = await open([], {
    listConnectors: () => ({ connectors: structuredClone(listed), lettaError: null }),
    testConnector: refused('It needs you to sign in first. Use Sign in.'),
  })
  const card = (name: string) => screen.getByRole('article', { name })
  // The first button of a card opens and closes it.
  const turn = (name: string) => after(() => fireEvent.click(within(card(name)).getAllByRole('button')[0]!))
  // `notes` is left open, while `shut` is opened and closed again, so both have met the refusal.
  await turn('notes')
  await turn('shut')
  await turn('shut')
  listed[0] = { ...listed[0]!, signedIn: true }
  listed[1] = { ...listed[1]!, signedIn: true }
  replies.testConnector = () => [tool('find')]
  const reads = calls('listConnectors').length
  await after(() => emit({ type: 'connector.signedIn', connectorId: 'other' }))
  // `other` was already listed as signed in, so its event is no news and causes no load.
  expect(calls('listConnectors')).toHaveLength(reads)
  await after(() => emit({ type: 'connector.signedIn', connectorId: 'notes' }))
  expect([card('notes'), card('shut')].map(({ textContent }) => /It needs you/.test(textContent))).toEqual([
    false,
    false,
  ])
  expect(card('notes').textContent).toContain('What it can do:')

  await turn('shut')
  await turn('shut')
  const asked = calls('testConnector').length
  replies.testConnector = refused('HTTP status 503')
  await press('Refresh connectors')
  // Only the open card asks its server; the two closed ones wait until they are opened.
  expect(calls('testConnector').slice(asked)).toEqual([['notes']])
  // The tools found earlier stay visible beside the new error.
  expect(card('notes').textContent).toMatch(/What it can do:.*HTTP status 503/)
  replies.testConnector = () => []
  // Opening the card after the refresh asks again, and the empty answer replaces its earlier
  // tools.
  await turn('shut')
  expect(card('shut').textContent).toContain('Connected, but it has no tools.')
})

test('the home town is saved when it differs, and shows what is stored', async () => {
  const { calls, replies } = await open([])
  await after(() => fireEvent.click(within(screen.getByRole('region', { name: 'Weather' })).getByRole('switch')))
  const field = screen.getByLabelText<HTMLInputElement>('Home town')
  async function leave(town: string): Promise<void> {
    type('Home town', town)
    await after(() => fireEvent.blur(field))
  }
  await leave('Leith')
  // Trimmed, this equals the stored town, so no second call is made. The last two calls are the
  // weather switch and the first town.
  await leave(' Leith ')
  expect(calls('updateSettings').slice(-2)).toEqual([[{ weather: true }], [{ homeTown: 'Leith' }]])
  replies.updateSettings = refused('The disk is full.')
  await leave('Perth')
  // The refused town gives way to the one that is stored.
  expect(field.value).toBe('Leith')
})
