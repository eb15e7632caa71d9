/*
 * Runs the store's start-up, companion selection, chat opening, chat organisation and provider
 * change against a scripted bridge. The bridge's replies can be swapped between calls, and pushed
 * events go in through emit. Where order matters, a promise is resolved by hand, so that an answer
 * arrives after a newer action and has to lose to it. Retries run on a clock that lists its waits
 * and moves only when it is advanced. Much of the work is started without being awaited, so
 * settled() has to run before its results are looked at.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { SettingsView } from '../../../bridge/records/settings.ts'
import { sampleAgent, sampleChat, samplePage, sampleSettings } from '../fixture/bridge.ts'
import { scriptedStore, settled, startedStore } from '../fixture/store.ts'

/**
 * With providers false, neither refreshAgents nor reloadModels goes on to read the provider list.
 */
const ready = { status: 'ready', backend: 'local', detail: 'This computer', providers: false } as const
const connecting = { status: 'connecting', backend: 'local' } as const
const agents = [sampleAgent('anna'), sampleAgent('bert')]

beforeEach(() => {
  // Fixes the focus, so that no result hangs on whether the test environment's document has it.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
})

test('the first companion is selected and shown, and the choice is remembered', async () => {
  // The stored id matches no listed companion and no unsaved choice exists, so settleSelection
  // falls through to the first companion that isn't locked.
  const { get, calls } = await startedStore({ getSettings: () => sampleSettings({ agentId: 'deleted' }) })
  expect(get()).toMatchObject({ agentId: 'anna', agentsLoaded: true, conversationsLoaded: true, providers: [] })
  expect(get().activeId).toBe('main:anna')
  // selectAgent saves the replacement by itself, and once only.
  expect(calls('updateSettings')).toEqual([[{ agentId: 'anna' }]])
})

test('what is pushed while the first reads are out wins over what they bring', async () => {
  const { emit, get, replies } = scriptedStore()
  const slow = Promise.withResolvers<SettingsView>()
  replies.getSettings = () => slow.promise
  // bootstrap takes its snapshot of the state before its first await, so both events land after
  // it. The settings object is then another one than in the snapshot and the late 'light' is
  // dropped; a connection is already set, so the one that was read isn't handled.
  const started = get().bootstrap()
  emit({ type: 'connection', state: connecting })
  emit({ type: 'settings.updated', settings: sampleSettings({ theme: 'dark' }) })
  slow.resolve(sampleSettings({ theme: 'light' }))
  await started
  expect(get()).toMatchObject({ connection: connecting, settings: { theme: 'dark' } })
})

test('a read that fails at the start costs no more than itself', async () => {
  const { get } = scriptedStore({ getLooks: () => Promise.reject(new Error('No looks.')) })
  // The rejection comes last: all four reads are waited for, the good ones are stored and the
  // connection is handled, and only then is the first failure thrown. That is why a companion is
  // still selected.
  await expect(get().bootstrap()).rejects.toThrow('No looks.')
  await settled()
  expect(get()).toMatchObject({ looks: null, agentId: 'anna' })
})

test('the companions are asked for until they come, and meanwhile nobody says that there are none', async () => {
  const { clock, get, replies } = scriptedStore({ listAgents: () => Promise.reject(new Error('Busy.')) })
  await get().bootstrap()
  // The waits are 2000 × min(failures, 4), so failures 1 to 5 give 2, 4, 6, 8 and 8 s. The notice
  // is set at the fourth alone; at the fifth it is merely still there.
  for (const wait of [2000, 4000, 6000, 8000, 8000]) {
    await settled()
    expect(clock.waits).toEqual([wait])
    const notice = "Your companions couldn't be loaded: Busy. Tallowmere tries again by itself."
    expect(get()).toMatchObject({ agentsLoaded: false, notice: wait === 8000 ? notice : null })
    clock.advance(wait)
  }
  // The last advance has started a sixth read. Its failure must be handled first, or no 8 s timer
  // would exist for the advance below to fire.
  await settled()
  replies.listAgents = () => agents
  clock.advance(8000)
  await settled()
  expect(get()).toMatchObject({ agentsLoaded: true, agents })
})

test('a companion chosen while the list is read stays selected', async () => {
  const { get, replies } = await startedStore({ listAgents: () => agents })
  const slow = Promise.withResolvers<typeof agents>()
  replies.listAgents = () => slow.promise
  const refreshed = get().refreshAgents()
  // The list and the settings read beside it date from before this choice. If the save has put in
  // a new settings object, refreshAgents keeps that over its own read; if not, unsavedChoice still
  // names bert.
  await get().selectAgent('bert')
  slow.resolve(agents)
  await refreshed
  expect(get().agentId).toBe('bert')

  // Nor does a choice that couldn't be saved get lost.
  replies.updateSettings = () => Promise.reject(new Error('Full disk.'))
  // The failed save is swallowed and leaves unsavedChoice at 'anna', which settleSelection tries
  // before the stored id. Without it, the refresh would return to whatever the settings name.
  await get().selectAgent('anna')
  await get().refreshAgents()
  expect(get().agentId).toBe('anna')
})

test('replies for a companion that is no longer selected are dropped', async () => {
  const { get, replies } = await startedStore({ listAgents: () => agents })
  const slow = Promise.withResolvers<ReturnType<typeof sampleChat>[]>()
  replies.listConversations = agentId => (agentId === 'bert' ? slow.promise : [sampleChat("anna's")])
  const bert = get().selectAgent('bert')
  await get().selectAgent('anna')
  // This arrives when anna's chats are already shown. The check that selectAgent took for bert
  // fails by now, so the list isn't stored.
  slow.resolve([sampleChat("bert's", { agentId: 'bert' })])
  await bert
  expect(get().conversations.map(({ id }) => id)).toEqual(["anna's"])
})

test('what a lost connection cut short is read when it returns', async () => {
  const { emit, get, replies } = await startedStore({ listAgents: () => agents })
  // Neither an answer nor an error ever comes from these calls, so only a second read can fill the
  // state.
  const never = new Promise<never>(() => {})
  Object.assign(replies, {
    listConversations: () => never,
    getChatPreferences: () => never,
    listHistory: () => never,
    loadHistory: () => never,
  })
  // Not awaited, because selectAgent waits for the conversation list, which never comes here.
  void get().selectAgent('bert')
  get().openChat('main:bert')
  emit({ type: 'connection', state: connecting })
  Object.assign(replies, {
    listConversations: () => [sampleChat('c1', { agentId: 'bert' })],
    getChatPreferences: () => ({ scope: 's', revision: 1, items: {} }),
    listHistory: () => [sampleChat('h1', { agentId: 'bert' })],
    loadHistory: () => samplePage({ rows: [{ kind: 'assistant', key: 'a', text: 'Hello' }] }),
  })
  // The replies have to be in place before this event, which sets the reads going. As bert is
  // still selected, settleSelection refreshes what is open and doesn't select anew, which would
  // have cleared it.
  emit({ type: 'connection', state: ready })
  await settled()
  expect(get()).toMatchObject({
    agentId: 'bert',
    conversationsLoaded: true,
    conversations: [{ id: 'c1' }],
    chatPreferencesLoaded: true,
    historyVolumes: [{ id: 'h1' }],
    chats: { 'main:bert': { loaded: true, rows: [{ text: 'Hello' }] } },
  })
})

test('a chat named from outside opens under its own companion', async () => {
  const { emit, get, store, replies } = await startedStore({ listAgents: () => agents })
  // The mark would show if bert's main chat were opened on the way to c1; it has to survive.
  store.setState({ unread: { 'main:bert': 'waiting' } })
  emit({ type: 'open.chat', conversationId: 'c1', agentId: 'bert' })
  await settled()
  expect(get()).toMatchObject({ agentId: 'bert', activeId: 'c1', unread: { 'main:bert': 'waiting' } })

  // The person has gone on to another companion by the time that this one's chats are read.
  const slow = Promise.withResolvers<[]>()
  replies.listConversations = agentId => (agentId === 'anna' ? slow.promise : [])
  emit({ type: 'open.chat', conversationId: 'c2', agentId: 'anna' })
  // The newer selection has to win: when anna's list comes at last, c2 must not open and anna must
  // not be selected again.
  await get().selectAgent('bert')
  slow.resolve([])
  await settled()
  expect(get()).toMatchObject({ agentId: 'bert', activeId: null, view: 'presence' })

  // Or writes in a chat that was opened since.
  const slower = Promise.withResolvers<[]>()
  replies.listConversations = () => slower.promise
  emit({ type: 'open.chat', conversationId: 'c2', agentId: 'anna' })
  // Here the companion stays anna, so a check of the companion alone would let the late c2 replace
  // c3.
  get().openChat('c3')
  slower.resolve([])
  await settled()
  expect(get()).toMatchObject({ agentId: 'anna', activeId: 'c3' })

  // A notification may outlast its companion, or be of one that was made elsewhere.
  emit({ type: 'open.chat', conversationId: 'c4', agentId: 'gone' })
  await settled()
  expect(get()).toMatchObject({ agentId: 'anna', activeId: 'c3', notice: expect.stringMatching(/isn't in the list/) })
  // The list in the store lacks 'new' and a fresh one has it, so an unknown companion must lead to
  // another read before the chat is refused.
  replies.listAgents = () => [sampleAgent('anna'), sampleAgent('new')]
  emit({ type: 'open.chat', conversationId: 'c5', agentId: 'new' })
  await settled()
  expect(get()).toMatchObject({ agentId: 'new', activeId: 'c5' })
})

test('a chat whose messages could not be read is read again when it is opened', async () => {
  const { get, replies } = await startedStore({ loadHistory: () => Promise.reject(new Error('Offline.')) })
  // After a failed read, loaded is true all the same. Whether to read again therefore has to go by
  // historyError too.
  expect(get().chats['main:anna']).toMatchObject({ loaded: true, historyError: 'Offline.' })
  // The chat is left first, so that the call below opens it anew.
  get().openChat(null)
  replies.loadHistory = () => samplePage({ rows: [{ kind: 'assistant', key: 'a', text: 'Hello' }] })
  get().openChat('main:anna')
  await settled()
  expect(get().chats['main:anna']).toMatchObject({ historyError: null, rows: [{ text: 'Hello' }] })
})

// The id 'main:gone' names its companion itself, so the notice can say that it isn't listed. The
// other id names none, and the bridge knows none for it either.
test.each([
  ['main:gone', "That chat belongs to a companion that isn't in the list any more."],
  [
    'unknown',
    "Tallowmere couldn't tell which companion that chat belongs to. Open it from that companion's chat list.",
  ],
])('a finished chat %s whose companion is missing says so', async (conversationId, notice) => {
  const { get, store } = await startedStore({ getConversationAgent: () => null })
  store.setState({ finished: { conversationId, kind: 'replied' } })
  await get().openFinished(conversationId)
  expect(get()).toMatchObject({ finished: null, notice, activeId: 'main:anna' })
})

test('a search hit is read only when it is not on screen yet', async () => {
  const { get, calls, store } = await startedStore({
    listConversations: () => [sampleChat('c1')],
    listHistory: () => [sampleChat('volume')],
  })
  const { 'main:anna': known } = get().chats
  const rows = [{ kind: 'assistant' as const, key: 'assistant:m1', text: 'Hit' }]
  // Replaces the whole map, so c1 is the only chat with messages. The key of its row ends in m1,
  // which is how the first hit counts as on screen.
  store.setState({ chats: { c1: { ...known!, rows } } })
  const made = calls('loadHistory').length
  get().openChat('c1', 'm1')
  expect(get().focus).toEqual({ conversationId: 'c1', messageId: 'm1' })
  for (const [id, hit] of [
    ['c1', 'm2'],
    ['hidden', 'm3'],
    ['volume', 'm4'],
  ] as const) {
    get().openChat(id, hit)
    await settled()
  }
  // The hit m1 caused no read. For m2, c1 needs only the read around it, while the other two chats
  // are new to the store and get their ordinary read first.
  expect(calls('loadHistory').slice(made)).toEqual([
    ['c1', 100, { around: 'm2' }],
    ['hidden', 500],
    ['hidden', 100, { around: 'm3' }],
    ['volume', 500],
    ['volume', 100, { around: 'm4' }],
  ])
  // A volume has no commands.
  expect(calls('listChatCommands').map(([id]) => id)).toEqual(['main:anna', 'c1', 'c1', 'hidden'])
})

test('chat organisation is held by its scope and revision', async () => {
  const pinned = { pinned: true, starred: false, icon: null, pinnedAt: 1 }
  const { get, replies } = await startedStore({
    getChatPreferences: () => ({ scope: 'one', revision: 5, items: { 'main:anna': pinned } }),
  })
  const read = async (scope: string, revision: number) => {
    replies.getChatPreferences = () => ({ scope, revision, items: {} })
    await get().refreshChatPreferences()
  }
  // Revision 4 is older than the held 5 of the same scope, so its empty items are ignored.
  await read('one', 4)
  expect(get().chatPreferences).toEqual({ 'main:anna': pinned })
  // Revisions compare only within a scope: 1 replaces 5 here, because the scope is another.
  await read('two', 1)
  expect(get().chatPreferencesScope).toBe('two')
  expect(get().chatPreferences).toEqual({})
  await read('', 1)
  expect(get()).toMatchObject({
    chatPreferencesLoaded: false,
    chatPreferencesError: 'Chat organisation is unavailable.',
  })
  await expect(get().updateChatPreference('main:anna', { pinned: true })).rejects.toThrow('Reopen this chat')

  await read('two', 2)
  replies.setChatPreference = () => Promise.reject(new Error('Full disk.'))
  // A failed save is told twice: the caller gets the rejection, and the person gets the notice.
  await expect(get().updateChatPreference('main:anna', { pinned: true })).rejects.toThrow('Full disk.')
  expect(get().notice).toBe("Chat organisation wasn't saved: Full disk.")
  // The reply carries the scope it was asked for and revision 3, above the held 2, so it is taken
  // over.
  replies.setChatPreference = (_, id, scope) => ({ scope, revision: 3, items: { [id]: pinned } })
  await get().updateChatPreference('main:anna', { pinned: true })
  expect(get()).toMatchObject({ chatPreferences: { 'main:anna': pinned }, chatPreferencesRevision: 3 })
})

test('a new companion leads the list; one that could not be made leaves it read anew', async () => {
  const { get, calls, replies } = await startedStore({ createAgent: ({ name }) => sampleAgent(name) })
  await get().createAgent({ name: 'cleo' })
  expect(get()).toMatchObject({ agentId: 'cleo', agents: [{ id: 'cleo' }, { id: 'anna' }] })
  replies.createAgent = () => Promise.reject(new Error('No model.'))
  // Counted after the first creation, so that only the read caused by the failed one is measured.
  const reads = calls('listAgents').length
  await expect(get().createAgent({ name: 'dora' })).rejects.toThrow('No model.')
  expect(calls('listAgents')).toHaveLength(reads + 1)
})

test('a provider is connected even when the models cannot be read again', async () => {
  const { get } = await startedStore({
    connectProvider: () => [],
    listModels: () => Promise.reject(new Error('Offline.')),
  })
  // reloadModels rejects here and connectProvider swallows that, so this await would throw if the
  // models counted towards the change.
  await get().connectProvider({ providerId: 'p', fields: {} })
  expect(get().providers).toEqual([])
})
