/*
 * Feeds pushed events to a started store and checks the state that they leave behind: turns and
 * approvals, queue holds, lost connections, changes of account or computer, and the order of
 * lists. Most tests go through openedStore, which replaces flushQueue with a spy, so that a queue
 * stays put and the decision to send it can be seen. The tests of lost connections and sign-ins
 * emit several events in a row, and their order is part of what is tested.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { ApprovalRequest, ChatRow } from '../../../bridge/records/chat.ts'
import { sampleAgent, sampleChat, sampleExecution, sampleSettings } from '../fixture/bridge.ts'
import { settled, startedStore } from '../fixture/store.ts'
import type { ChatState, QueuedMessage } from '../state.ts'

const queued = (id: string): QueuedMessage => ({ id, text: id, attachments: [], cwd: '', agentId: 'anna' })
const approval = (requestId: string, toolName = 'Bash'): ApprovalRequest => ({
  requestId,
  toolCallId: null,
  toolName,
  input: {},
  suggestions: [],
})
const ready = { status: 'ready', backend: 'local', detail: 'This computer', providers: false } as const

beforeEach(() => {
  // With the focus fixed, whether a chat counts as watched depends only on what the window shows.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
})

/**
 * The put helper lays fields over a copy of anna's main chat, so that chat must exist, and
 * whatever a test doesn't name is inherited from it.
 */
async function openedStore() {
  const scripted = await startedStore()
  const flushed = vi.fn()
  scripted.store.setState({ flushQueue: flushed })
  const put = (id: string, fields: Partial<ChatState>) =>
    scripted.store.setState(({ chats }) => ({ chats: { ...chats, [id]: { ...chats['main:anna']!, ...fields } } }))
  return { ...scripted, flushed, put }
}

test('a turn in a chat that was never opened is followed from its start to its end', async () => {
  const { emit, get, flushed } = await openedStore()
  const conversationId = 'c1'
  emit({ type: 'turn.started', conversationId })
  // The event alone creates the chat. It stays unloaded, because its earlier messages were never
  // read.
  expect(get().chats.c1).toMatchObject({ running: true, loaded: false, activity: 'Starting' })
  emit({ type: 'turn.rows', conversationId, rows: [{ kind: 'assistant', key: 'a', text: 'Hel' }] })
  // The same key replaces the row, so 'Hello' stands alone at the end and not after 'Hel'.
  emit({ type: 'turn.rows', conversationId, rows: [{ kind: 'assistant', key: 'a', text: 'Hello' }] })
  emit({ type: 'turn.activity', conversationId, activity: 'Thinking', phase: 'thinking' })
  emit({ type: 'approval.requested', conversationId, request: approval('r1') })
  emit({ type: 'approval.requested', conversationId, request: approval('r2') })
  // A repeated request id replaces the earlier request and moves to the end: r1, r2 becomes r2,
  // r1, hence 'Bash' and then 'Write'.
  emit({ type: 'approval.requested', conversationId, request: approval('r1', 'Write') })
  expect(get().chats.c1?.approvals.map(({ toolName }) => toolName)).toEqual(['Bash', 'Write'])
  expect(get()).toMatchObject({ unread: { c1: 'waiting' }, finished: { conversationId: 'c1', kind: 'waiting' } })

  // Dismissed before the turn ends, so that a second announcement would show up as a finished
  // entry that isn't null.
  get().dismissFinished()
  emit({ type: 'turn.finished', conversationId })
  expect(get().chats.c1).toMatchObject({ running: false, activity: null, approvals: [], rows: [{ text: 'Hello' }] })
  // It still waits for the person, and they were told so once.
  expect(get()).toMatchObject({ unread: { c1: 'waiting' }, finished: null })
  expect(flushed).toHaveBeenCalledWith('c1')
})

test('only a chat that the person watches in a focused window gets no mark', async () => {
  const { emit, get } = await openedStore()
  get().openChat('c1')
  emit({ type: 'turn.finished', conversationId: 'c1' })
  expect(get().finished).toBeNull()
  // The settings now cover the chat, so it counts as unwatched although the window has the focus.
  get().openSettings('general')
  emit({ type: 'turn.finished', conversationId: 'c1' })
  expect(get().finished).toEqual({ conversationId: 'c1', kind: 'replied' })
})

// The columns are the title, the chat before the end, what the event adds, the chat afterwards,
// and whether the queue is sent. Only a good end without an earlier hold sends it. A stop, a lost
// connection and an error each leave their own reason, and an earlier hold stays, unless the queue
// is empty: then it is lifted, with nothing to send.
test.each([
  ['ended well', {}, {}, { queuePauseReason: null }, true],
  ['was stopped here', { stopRequested: true }, {}, { queuePauseReason: 'stopped' }, false],
  ['ended with the connection', {}, { stopped: true }, { queuePauseReason: 'offline' }, false],
  ['failed', {}, { error: 'Broken.' }, { queuePauseReason: 'error', error: 'Broken.' }, false],
  ['was held already', { queuePauseReason: 'offline' }, {}, { queuePauseReason: 'offline' }, false],
  ['was held over an empty queue', { queuePauseReason: 'offline', queue: [] }, {}, { queuePauseReason: null }, false],
] as const)('after a turn that %s the queue knows whether to go on', async (_, before, end, after, flushes) => {
  const { emit, get, put, flushed } = await openedStore()
  put('c1', { running: true, queue: [queued('m1')], ...(before as Partial<ChatState>) })
  emit({ type: 'turn.finished', conversationId: 'c1', ...end })
  expect(get().chats.c1).toMatchObject({ running: false, stopRequested: false, ...after })
  expect(flushed).toHaveBeenCalledTimes(flushes ? 1 : 0)
})

test('a channel send is live from its first sight in a running turn until its result', async () => {
  const { emit, get, put } = await openedStore()
  const send = (key: string, change = {}): ChatRow => ({
    kind: 'tool_call',
    key,
    toolCallId: key,
    toolName: 'MessageChannel',
    toolInput: {},
    status: 'running',
    ...change,
  })
  // The row 'old' is in the running turn already but isn't listed as live, so seeing it again must
  // not make it so.
  put('c1', { rows: [send('old')], running: true, liveChannelCallIds: [] })
  const rows = (...rows: ChatRow[]) => emit({ type: 'turn.rows', conversationId: 'c1', rows })
  rows(send('old'), send('new'), send('newer'))
  expect(get().chats.c1?.liveChannelCallIds).toEqual(['new', 'newer'])
  // This event carries one row only. The result ends 'new', while 'newer' stays live though it
  // isn't mentioned.
  rows(send('new', { result: { content: 'sent', isError: false } }))
  expect(get().chats.c1?.liveChannelCallIds).toEqual(['newer'])
})

test('a lost connection holds every queue and ends the turns that ran through it', async () => {
  const { emit, get, put } = await openedStore()
  const running = {
    running: true,
    stopRequested: true,
    approvals: [approval('r1')],
    executionSaving: true,
    moveSending: true,
    loading: true,
  }
  // Both chats start out alike but for the queue. The event below names only the second as still
  // running remotely, so only that one keeps its turn and its approvals.
  put('here', { ...running, queue: [queued('m1')] })
  put('elsewhere', running)
  get().setDraft('Still typing')
  // Remembered in order to show that one loss moves the epoch on by one, however many states
  // follow it.
  const epoch = get().backendEpoch
  emit({
    type: 'connection',
    state: { status: 'connecting', backend: 'local', activeRemoteConversationIds: ['elsewhere'] },
  })
  const offline = {
    queuePauseReason: 'offline',
    loading: false,
    executionSaving: false,
    moveSending: false,
  }
  expect(get().chats.here).toMatchObject({ ...offline, running: false, stopRequested: false, approvals: [] })
  // The requests under way are given up in this chat too, since their answers would have come over
  // the lost connection.
  expect(get().chats.elsewhere).toMatchObject({ ...offline, running: true, approvals: [{ requestId: 'r1' }] })
  expect(get()).toMatchObject({ backendEpoch: epoch + 1, agentId: 'anna', drafts: { 'main:anna': 'Still typing' } })

  // Neither the error nor the return starts another epoch, and the hold outlasts both: being
  // connected again doesn't send the queue.
  emit({ type: 'connection', state: { status: 'error', backend: 'local', error: 'Gone.' } })
  emit({ type: 'connection', state: ready })
  await settled()
  expect(get()).toMatchObject({
    backendEpoch: epoch + 1,
    activeId: 'main:anna',
    chats: { here: { queuePauseReason: 'offline' } },
  })
})

test('another backend or account begins with nothing of the last one', async () => {
  const { emit, get, put } = await openedStore()
  get().setDraft('For Anna')
  get().setNotice('Stays')
  put('c1', { queue: [queued('m1')] })
  // A changed server address doesn't count as another account here, so the draft stays.
  emit({ type: 'settings.updated', settings: sampleSettings({ serverUrl: 'https://unused.example' }) })
  expect(get().drafts).toEqual({ 'main:anna': 'For Anna' })

  // A new connection revision does count as another account: companions, chats and drafts go,
  // while the notice stays.
  emit({ type: 'settings.updated', settings: sampleSettings({ connectionRevision: 'r2' }) })
  expect(get()).toMatchObject({ agents: [], agentId: null, view: 'presence', notice: 'Stays' })
  expect([get().chats, get().drafts]).toEqual([{}, {}])
  emit({ type: 'connection', state: { status: 'connecting', backend: 'remote' } })
  // The identity is unknown until settings are read over the new connection; refreshAgents then
  // sets it.
  expect(get().backendIdentity).toBeNull()

  // What was written for the last one waits there.
  emit({ type: 'settings.updated', settings: sampleSettings() })
  // The companions are read again now, and with them the draft and the queue return. The queue
  // comes back held, so nothing written earlier goes out by itself.
  emit({ type: 'connection', state: ready })
  await settled()
  expect(get().drafts).toEqual({ 'main:anna': 'For Anna' })
  expect(get().chats.c1).toMatchObject({ queue: [{ id: 'm1' }], queuePauseReason: 'offline' })
})

test('words and messages outlive a lost Letta sign-in', async () => {
  const signedIn = sampleSettings({ backend: 'cloud', hasLettaSignIn: true })
  const cloud = { ...ready, backend: 'cloud' } as const
  // updateSettings has to answer with the same account, because selectAgent saves the choice and
  // stores the answer as the settings.
  const { emit, get, store, replies } = await startedStore({
    getSettings: () => signedIn,
    updateSettings: () => signedIn,
    getConnection: () => cloud,
  })
  get().setDraft('Half a thought')
  store.setState(({ chats }) => ({ chats: { ...chats, c1: { ...chats['main:anna']!, queue: [queued('m1')] } } }))

  const signedOut = sampleSettings({ backend: 'cloud' })
  emit({ type: 'settings.updated', settings: signedOut })
  expect([get().chats, get().drafts]).toEqual([{}, {}])
  // A reply that was cut off with it isn't told as news.
  emit({ type: 'turn.finished', conversationId: 'c1' })
  expect(get().finished).toBeNull()

  // The replies are changed before any event, since the ready state at the end starts the reads.
  // The settings that are pushed and those that are read must be the same account, or the reads
  // would reset the store once more.
  const signInAs = async (agentId: string, connectionRevision: string) => {
    const settings = { ...signedIn, connectionRevision }
    Object.assign(replies, {
      getSettings: () => settings,
      updateSettings: () => settings,
      listAgents: () => [sampleAgent(agentId)],
    })
    emit({ type: 'connection', state: { status: 'connecting', backend: 'cloud' } })
    emit({ type: 'settings.updated', settings })
    emit({ type: 'connection', state: cloud })
    await settled()
  }
  await signInAs('bert', 'r7')
  expect(get().agentId).toBe('bert')
  // The draft belongs to anna, who isn't in this account's list, so it isn't shown, but it isn't
  // lost either.
  expect(get().drafts).toEqual({})
  // The revision differs from both earlier ones. What brings the words back is that anna is listed
  // again.
  await signInAs('anna', 'r8')
  expect(get().drafts).toEqual({ 'main:anna': 'Half a thought' })
  expect(get().chats.c1).toMatchObject({ queue: [{ id: 'm1' }], queuePauseReason: 'offline' })
})

test('another execution computer holds what was queued for the last one', async () => {
  const on = (deviceId: string | null) =>
    sampleSettings({ backend: 'cloud', executionComputer: deviceId ? { deviceId, name: deviceId } : null })
  const { emit, get, put } = await openedStore()
  get().handleEvent({ type: 'connection', state: { ...ready, backend: 'cloud' } })
  // The first computer is set before anything is queued, so that only the move from 'pc' to
  // 'laptop' can hold the message.
  emit({ type: 'settings.updated', settings: on('pc') })
  put('c1', { queue: [queued('m1')], executionLoading: true })
  // What was still loading concerned the last computer, so the loading mark goes along with it.
  emit({ type: 'settings.updated', settings: on('laptop') })
  expect(get().chats.c1).toMatchObject({
    queuePauseReason: 'device-change',
    executionLoading: false,
  })
})

test('an older state never replaces a newer one', async () => {
  const { emit, get, flushed } = await openedStore()
  const execution = (revision: number, detail: string) =>
    emit({ type: 'conversation.execution', state: sampleExecution('c1', { revision, detail }) })
  // Of the revisions 2, 1 and 2, the lower one is dropped and the equal one is taken. Each
  // accepted state tries the queue once, which makes two calls and not three.
  execution(2, 'first')
  execution(1, 'late')
  expect(get().chats.c1?.execution?.detail).toBe('first')
  execution(2, 'same revision')
  expect(get().chats.c1?.execution?.detail).toBe('same revision')
  expect(flushed).toHaveBeenCalledTimes(2)

  const service = (revision: number) =>
    emit({
      type: 'channels.service',
      status: { state: 'running', reason: null, nextRetryAt: null, recovered: null, revision },
    })
  service(5)
  service(4)
  expect(get().channelService?.revision).toBe(5)
})

test('a changed chat is listed after the main chat and before the others', async () => {
  const { emit, get } = await openedStore()
  const changed = (id: string, updatedAt: number, agentId = 'anna') =>
    emit({ type: 'conversation.updated', conversation: sampleChat(id, { updatedAt, agentId }) })
  // c1 and c2 tie at 5, and the one changed last leads, because it is put in front before a sort
  // that keeps ties in order. c3 follows with 4. c9 has the highest time but belongs to bert, so
  // it isn't listed at all.
  changed('c1', 5)
  changed('c2', 5)
  changed('c3', 4)
  changed('c9', 9, 'bert')
  expect(get().conversations.map(({ id }) => id)).toEqual(['main:anna', 'c2', 'c1', 'c3'])
  // The main chat shows its companion's model, so a change to anna has to reach the list as well.
  emit({ type: 'agent.updated', agent: sampleAgent('anna', { model: 'm/one', effort: 'high' }) })
  expect(get().conversations[0]).toMatchObject({ model: 'm/one', effort: 'high' })
})

test('a burst of changes to the memory on screen is read once', async () => {
  const { emit, clock, calls, store } = await openedStore()
  const changed = () => emit({ type: 'memory.updated', paths: [] })
  changed()
  // With the memory off screen, a change doesn't even start a wait.
  expect(clock.waits).toEqual([])
  store.setState({ view: 'memory' })
  changed()
  clock.advance(500)
  changed()
  // The second change, at 500 ms, starts the wait of 600 ms over. At 1099 ms nothing has been read
  // yet; one more millisecond brings the single read for both changes.
  clock.advance(599)
  expect(calls('listMemory')).toHaveLength(0)
  clock.advance(1)
  expect(calls('listMemory')).toHaveLength(1)
})
