/*
 * Checks what the settings methods remember, drop and give back. Results are compared with what
 * the same object returns, what a second one made with open() returns, or what written() shows as
 * stored. Each test makes a fixture of its own, so no stored state passes between tests. Inside a
 * test the order of calls matters, since later expectations build on earlier changes.
 */
import { describe, expect, test } from 'vitest'
import type { ExecutionState } from '../../bridge/records/execution.ts'
import { DEFAULT_BACKUP_SETTINGS } from './backup-settings.ts'
import type { StoredConnector } from './connector-settings.ts'
import { settingsFixture } from './fixture/settings.ts'

describe('working folders', () => {
  test('eight recent ones are kept, the newest first', () => {
    const { settings } = settingsFixture()
    // Ten calls name nine folders. After i the list is i h g f e d c b, and a has dropped out; the
    // second c moves to the front without being doubled, which leaves c i h g f e d b.
    for (const cwd of [...'abcdefghic']) settings.rememberCwd('chat', `/${cwd}`)
    expect(settings.getSettings().recentCwds).toEqual([...'cihgfedb'].map(cwd => `/${cwd}`))
    expect(settings.getConversationCwd('chat')).toBe('/c')
    settings.forgetConversation('chat')
    expect(settings.getConversationCwd('chat')).toBeNull()
  })

  test('of more than 500 chats the one recorded first is forgotten, even if it moved since', () => {
    const conversationCwds = Object.fromEntries(Array.from({ length: 500 }, (_, n) => [`chat-${n}`, '/a']))
    const { settings } = settingsFixture({ conversationCwds })
    // chat-0 gets another folder but keeps its first place among the 500. The next chat makes 501,
    // so the cut takes chat-0 and leaves chat-1.
    settings.rememberCwd('chat-0', '/b')
    settings.rememberCwd('new', '/a')
    expect(['chat-0', 'chat-1', 'new'].map(settings.getConversationCwd)).toEqual([null, '/a', '/a'])
  })
})

test('what belongs to a connection is not seen from another one', () => {
  const { settings } = settingsFixture({ backend: 'local' })
  settings.setAwaitingModel('agent-1', true)
  settings.setProviderCheck('openai', 'verified')
  settings.updateSettings({ useRealLettaHome: true })
  expect([settings.agentsAwaitingModel(), settings.providerCheck('openai')]).toEqual([[], null])
  // Another connection is in effect here, so this must leave the first one's entry alone; after
  // the switch back agent-1 still waits.
  settings.setAwaitingModel('agent-1', false)
  settings.updateSettings({ useRealLettaHome: false })
  expect([settings.agentsAwaitingModel(), settings.providerCheck('openai')]).toEqual([['agent-1'], 'verified'])
  settings.setAwaitingModel('agent-1', false)
  settings.setProviderCheck('openai', null)
  expect([settings.agentsAwaitingModel(), settings.providerCheck('openai')]).toEqual([[], null])
})

describe('connectors', () => {
  const connector: StoredConnector = {
    id: 'c',
    name: 'Files',
    kind: 'command',
    command: 'files',
    args: ['--all'],
    agentIds: [],
    env: { KEY: 'top-secret' },
    oauth: { accessToken: 'a-token', clientId: 'us' },
  }

  test('their secrets are sealed in the file and come back open', () => {
    const { settings, open, written } = settingsFixture()
    settings.saveConnectors([connector, { ...connector, id: 'd', env: {}, oauth: undefined }])
    expect(JSON.stringify(written())).not.toMatch(/top-secret|a-token/)
    expect(written().connectors[1]).not.toHaveProperty('env')
    expect(open().loadConnectors()[0]).toEqual(connector)
    settings.clearConnectorSignIn('c')
    expect(settings.loadConnectors()[0]).toEqual({ ...connector, oauth: undefined })
  })

  // Each row gives a change to the connector, the fields stated anew as empty, and whether the
  // sealed secret survives the save. A new name keeps it. A new command drops it, so a secret
  // stated for one command doesn't pass to another.
  test.each<[string, Partial<StoredConnector>, ('env' | 'headers')[], boolean]>([
    ['another name', { name: 'Documents' }, [], true],
    ['another command', { command: 'other' }, [], false],
    ['the secret stated anew as empty', {}, ['env'], false],
  ])('a secret that cannot be opened today, and %s', (_, change, cleared, kept) => {
    const { settings, keyring, written } = settingsFixture()
    settings.saveConnectors([{ ...connector, oauth: undefined }])
    const sealed = written().connectors[0].env
    keyring.state = 'locked'
    // While the keyring is locked the connector loads without its env. Saving it back then looks
    // like a save without a secret, so saveConnectors has to carry the sealed text over by itself.
    const [loaded] = settings.loadConnectors()
    expect(loaded?.env).toBeUndefined()
    settings.saveConnectors([{ ...loaded!, ...change }], new Map([['c', cleared]]))
    expect(written().connectors[0].env).toBe(kept ? sealed : undefined)
  })

  // The counterpart of the locked case: the keyring can open the secret here, so a missing env
  // means that it was removed.
  test('a secret that can be opened and is left out is gone', () => {
    const { settings, written } = settingsFixture()
    settings.saveConnectors([connector])
    settings.saveConnectors([{ ...connector, env: undefined }])
    expect(written().connectors[0]).not.toHaveProperty('env')
  })

  test('a sign-in of an earlier version is read and removed, never written', () => {
    const { settings } = settingsFixture({ connectorOAuthStore: { old: 'raw:token' } })
    expect(settings.getConnectorOAuthValue('old')).toBe('token')
    // The second argument names the entry in the earlier store. The set that follows must have no
    // effect, which is why the last read gives null.
    settings.clearConnectorSignIn('c', 'old')
    settings.setConnectorOAuthValue('old', 'again')
    expect(settings.getConnectorOAuthValue('old')).toBeNull()
  })
})

describe('execution states and moves', () => {
  const states = { chat: { conversationId: 'chat', revision: 1 } as ExecutionState }

  test('wait while another backend is in use, until their account changes', () => {
    // Cloud is in use with revision A, and remote has B. What is saved under A must be out of
    // sight under B and come back with A.
    const { settings, open, written } = settingsFixture({
      backend: 'cloud',
      connectionRevisions: { cloud: 'A', remote: 'B' },
      connectionRevision: 'A',
    })
    settings.saveConversationExecution('A', states)
    settings.saveConversationMoves('A', { chat: { phase: 'attached' } })
    const change = (update: Parameters<typeof settings.updateSettings>[0]) => {
      settings.updateSettings(update)
      const scope = settings.getSettings().connectionRevision
      return [settings.loadConversationExecution(scope), settings.loadConversationMoves(scope)]
    }
    expect(change({ backend: 'remote' })).toEqual([{}, {}])
    expect(open().loadConversationExecution('B')).toEqual({})
    expect(change({ backend: 'cloud' })).toEqual([states, { chat: { phase: 'attached' } }])
    expect(written().setAside).toBeUndefined()

    change({ backend: 'remote' })
    // This switch back brings another API key, so cloud gets a new revision. What waited for A
    // belongs to the former account and is dropped instead of restored.
    expect(change({ backend: 'cloud', apiKey: 'of another account' })).toEqual([{}, {}])
    settings.saveConversationExecution(settings.getSettings().connectionRevision, states)
    expect(change({ apiKey: 'of a third one' })).toEqual([{}, {}])
    expect(written().setAside).toBeUndefined()
  })

  test('what was learned of an old account is not stored for the new one', () => {
    const { settings, written } = settingsFixture({ backend: 'local' })
    // The scope passed in is not the revision in effect, so the save is ignored and the stored
    // settings stay as they were.
    settings.saveConversationExecution('of the past', states)
    expect(written()).toEqual({ backend: 'local' })
  })
})

describe('channels', () => {
  test('forgetting a Discord bot leaves another whose id begins the same', () => {
    const entries = { 'bot:1': 'chat-1', 'bot2:1': 'chat-2' }
    const { settings, written } = settingsFixture({ discordServerChats: entries, discordChannelChats: entries })
    for (const bot of ['bot', 'bot2']) {
      settings.setChannelChatModeSetting(bot, 'server')
      settings.setDiscordChannelMuted(bot, 'room', true)
      settings.setDiscordListeningBaseline(bot, ['room'])
    }
    // bot2 loses its chats but keeps its mutes and baseline, and its mode becomes main. bot loses
    // its entries in all five maps. Both chat maps end empty because they held one entry for each
    // bot.
    settings.forgetDiscordChatTargets('bot2')
    settings.forgetDiscordAccount('bot')
    expect(written()).toEqual({
      discordServerChats: {},
      discordChannelChats: {},
      channelChatModes: { bot2: 'main' },
      discordMutedChannels: { bot2: ['room'] },
      discordListeningBaselines: { bot2: ['room'] },
    })
    settings.setDiscordChannelMuted('bot2', 'room', false)
    expect([settings.discordMutedChannels(), settings.discordMutedChannels('bot2')]).toEqual([[], []])
  })

  test('the last 200 declined codes are kept, each at its first place', () => {
    const { settings } = settingsFixture({ declinedPairings: Array.from({ length: 200 }, (_, n) => `code-${n}`) })
    // With code-200 there are 201, so code-0 drops out. Declining code-1 again leaves it in place,
    // now the first; were it moved to the end, the list would begin with code-2.
    settings.declinePairingCode('code-200')
    settings.declinePairingCode('code-1')
    expect(settings.declinedPairings()).toHaveLength(200)
    expect(settings.declinedPairings()[0]).toBe('code-1')
  })

  test('a bot token is recognised without being stored', () => {
    // The spaces around the token must not count. The salt goes into the HMAC as its 64 characters
    // of text, not as the 32 bytes they spell.
    const { settings } = settingsFixture({ channelTokenSalt: 'ab'.repeat(32) })
    // echo -n token | openssl dgst -sha256 -hmac <the salt>
    expect(settings.channelTokenFingerprint(' token ')).toBe('e74065a941512b9ae5dec1bc25652239')
    const fresh = settingsFixture()
    expect(fresh.settings.channelTokenFingerprint('token')).toBe(fresh.open().channelTokenFingerprint('token'))
    expect(fresh.written().channelTokenSalt).toMatch(/^[0-9a-f]{64}$/)
  })
})

test('the follow-up identity is derived anew only for another home or revision', () => {
  const { settings } = settingsFixture({ backend: 'local' })
  // Each call of derive uses up one id, so the ids tell when it ran: first is reused for the same
  // home, second comes with /home, and third after useRealLettaHome has renewed the revisions.
  const ids = ['first', 'second', 'third'].values()
  const derive = () => ids.next().value!
  const seen = [settings.localFollowupIdentity(null, derive), settings.localFollowupIdentity(null, derive)]
  seen.push(settings.localFollowupIdentity('/home', derive))
  settings.updateSettings({ useRealLettaHome: true })
  expect([...seen, settings.localFollowupIdentity('/home', derive)]).toEqual(['first', 'first', 'second', 'third'])
})

test('backup settings begin with their defaults and are stored whole', () => {
  const { settings, written } = settingsFixture()
  settings.backupSettings().lastRun.agent = 'a change that nobody stored'
  expect(settings.backupSettings()).toEqual(DEFAULT_BACKUP_SETTINGS)
  expect(settings.updateBackupSettings({ daily: true })).toEqual({ ...DEFAULT_BACKUP_SETTINGS, daily: true })
  // What was left out comes back with the next backup, which is a full one.
  const lastFull = { a: '2026-01-01T00:00:00.000Z' }
  expect(settings.updateBackupSettings({ includePictures: false, lastFull }).lastFull).toEqual(lastFull)
  // The step from false to true empties lastFull; turning pictures off had kept the dates given
  // along with it.
  expect(settings.updateBackupSettings({ includePictures: true }).lastFull).toEqual({})
  expect(written().backup).toEqual({ ...DEFAULT_BACKUP_SETTINGS, daily: true })
})

test('a null counts as missing', () => {
  const keys = ['recentCwds', 'conversationCwds', 'awaitingModel', 'providerChecks', 'connectors', 'channelJustMe']
  keys.push('connectionRevisions', 'conversationExecution', 'setAside', 'localFollowupIdentity', 'backup', 'agentIds')
  // The calls below must cope with these nulls both when they read a field and when they add to
  // it.
  const { settings } = settingsFixture(Object.fromEntries(keys.map(key => [key, null])))
  settings.rememberCwd('chat', '/a')
  settings.setAwaitingModel('agent', true)
  settings.setProviderCheck('openai', 'verified')
  settings.setChannelJustMe('bot', true)
  settings.setAgentId('agent')
  expect(settings.getSettings()).toMatchObject({ recentCwds: ['/a'], agentId: 'agent', connectionRevision: 'initial' })
  expect([settings.agentsAwaitingModel(), settings.channelJustMe('bot')]).toEqual([['agent'], true])
  expect([settings.loadConnectors(), settings.loadConversationExecution('initial')]).toEqual([[], {}])
  expect(settings.localFollowupIdentity(null, () => 'id')).toBe('id')
  expect(settings.backupSettings()).toEqual(DEFAULT_BACKUP_SETTINGS)
})

test('the tray hint comes once, and the GIF name stays', () => {
  const { settings, open } = settingsFixture()
  // The calls run from left to right: the first stores that the hint was shown, and the object
  // opened after it reads that.
  expect([settings.takeTrayHint(), open().takeTrayHint()]).toEqual([true, false])
  expect(settings.gifCustomerId()).toBe(open().gifCustomerId())
})
