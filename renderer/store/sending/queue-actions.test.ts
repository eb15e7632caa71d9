/*
 * Drives the message queue through a whole store, with prepared replies for the bridge and a clock
 * that the tests advance by hand. A test writes messages, lets replies end, fail or stay open, and
 * compares what was sent with what still waits. Sent messages read as chat and text, with `null`
 * as the chat for a message that is to make a new one. Together the tests fix when a message may
 * leave, when it may be tried again, and which hold stays on the queue afterwards.
 */
import { expect, test } from 'vitest'
import type { ConversationSummary, NotSubmittedReply } from '../../../bridge/records/chat.ts'
import type { SendMessageInput } from '../../../bridge/requests/chat.ts'
import { type Replies, sampleAgent, sampleChat, sampleExecution, sampleSettings } from '../fixture/bridge.ts'
import { chatting, ready, refusal } from '../fixture/chatting.ts'
import { settled } from '../fixture/store.ts'
import type { ChatState } from '../state.ts'

type Reply = ConversationSummary | NotSubmittedReply

const message = { id: 'm1', agentId: 'anna', text: 'one', attachments: [], cwd: '' }

/**
 * A plain error has no `outcome`, unlike the rejections further down that say "done" or
 * "not-done", so it stays open whether the message arrived.
 */
const rejected = (text: string) => () => Promise.reject(new Error(text))

test('what is written during a reply goes message by message as the replies end', async () => {
  const { get, write, finish, sent, waiting, chat } = await chatting()
  await write('one', 'two', 'three', 'four')
  expect(sent()).toEqual(['c1: one'])
  expect(chat()).toMatchObject({ running: true, activity: 'Starting', queuePauseReason: null })
  await finish()
  expect(sent()).toEqual(['c1: one', 'c1: two'])

  // A reply that ends in an error holds the queue, so "five" lines up behind the others although
  // nothing runs. One `sendQueueNow` lifts the hold and sends "three", and the next two ends
  // release "four" and "five".
  await finish('The model is gone.')
  expect(sent()).toHaveLength(2)
  expect(chat()).toMatchObject({ queuePauseReason: 'error' })
  await write('five')
  expect(waiting()).toEqual(['three', 'four', 'five'])
  get().sendQueueNow()
  await finish()
  await finish()
  expect(sent()).toEqual(['one', 'two', 'three', 'four', 'five'].map(text => `c1: ${text}`))
  expect(waiting()).toEqual([])
})

test('a failed answer to somebody on Telegram, or to a schedule, holds up nothing of the person’s', async () => {
  const { write, emit, sent, chat } = await chatting()
  // This turn wasn't started from the window, yet it occupies the chat, so "one" has to wait for
  // its end. With `unasked` set, the error at that end puts no hold on the queue.
  emit({ type: 'turn.started', conversationId: 'c1' })
  await write('one')
  expect(sent()).toEqual([])
  emit({ type: 'turn.finished', conversationId: 'c1', error: 'The model is gone.', unasked: true })
  await settled()
  expect([sent(), chat().queuePauseReason]).toEqual([['c1: one'], null])
})

test('a message that is refused for now goes again after 2, 5, 10 and 20 s, then every minute', async () => {
  const { get, write, clock, sent, waiting, chat, replies } = await chatting({ sendMessage: refusal('retry-later') })
  await write('one', 'two')
  // The first attempt and four repeats make five sends. Until the fifth is refused the person sees
  // no notice, only a chat that isn't running.
  for (const wait of [2000, 5000, 10_000, 20_000]) {
    expect(clock.waits).toEqual([wait])
    expect(chat()).toMatchObject({ running: false, queuePauseReason: null, rows: [] })
    expect(get().notice).toBeNull()
    // Nothing else makes it go sooner, nor does another message overtake it.
    const before = sent().length
    // `flushQueue` returns while a retry is waiting for this chat, which also keeps "two" from
    // going ahead of "one".
    get().flushQueue('c1')
    expect(sent()).toHaveLength(before)
    clock.advance(wait)
    await settled()
  }
  expect(sent()).toEqual(Array(5).fill('c1: one'))
  expect(get().notice).toBe('Not now.')
  // The notice is shown once: after it is dismissed, another refusal a minute later doesn't bring
  // it back, though the refusal stays on the queued message.
  get().setNotice(null)
  clock.advance(60_000)
  await settled()
  expect(get().notice).toBeNull()
  expect(chat()).toMatchObject({ queuePauseReason: null, running: false, queue: [{ refusal: 'Not now.' }, {}] })
  expect(waiting()).toEqual(['one', 'two'])

  replies.sendMessage = () => sampleChat('c1')
  clock.advance(60_000)
  await settled()
  // Seven sends are the first one, the four with growing waits and two at a minute's distance.
  expect(sent()).toHaveLength(7)
  expect(chat().activity).toBe('Trying again: Not now')
})

test('the person may send a waiting message sooner', async () => {
  const { get, write, connection, clock, sent, replies } = await chatting({ sendMessage: refusal('retry-later') })
  await write('one')
  await connection('lost')
  await connection('back')
  replies.sendMessage = () => sampleChat('c1')
  // Losing the connection and getting it back sent nothing by itself. The person's request cancels
  // the pending retry before it flushes, or the flush would stop at that wait; no timer is left
  // that could send "one" a third time.
  get().sendQueueNow()
  expect(sent()).toEqual(['c1: one', 'c1: one'])
  expect(clock.waits).toEqual([])
})

test('a message taken back while it waits lets the next one go at once', async () => {
  const { get, write, clock, sent, replies, chat } = await chatting({ sendMessage: refusal('retry-later') })
  await write('one', 'two')
  replies.sendMessage = () => sampleChat('c1')
  // Taking "one" out also forgets its retry and flushes the queue, so "two" needs no further push.
  // The minute that passes afterwards shows that the old timer is gone.
  get().removeQueued(chat().queue[0]!.id)
  await settled()
  expect(sent()).toEqual(['c1: one', 'c1: two'])
  clock.advance(60_000)
  expect(sent()).toHaveLength(2)
})

// In each of these cases the window can't tell whether the message was taken, so a second attempt
// might deliver it twice. A refusal is believed only when it names the same message and the same
// chat that were sent.
test.each<[string, NonNullable<Replies['sendMessage']>, string]>([
  ['the request fails', rejected('Timed out.'), 'Timed out.'],
  ['nothing comes back', () => null as never, 'Delivery response could not be verified.'],
  ['the reply names no chat', () => ({ agentId: 'anna' }) as never, 'Delivery response could not be verified.'],
  [
    'the refusal is for another message',
    refusal('retry-later', { clientMessageId: 'other' }),
    'Delivery response could not be verified.',
  ],
  [
    'the refusal is for another chat',
    refusal(undefined, { conversationId: null }),
    'Delivery response could not be verified.',
  ],
])('when %s the message is never sent again, and holds the others', async (_, sendMessage, notice) => {
  const { get, write, finish, sent, waiting, chat, replies } = await chatting({ sendMessage })
  await write('one', 'two')
  expect(get().notice).toBe(notice)
  expect(chat()).toMatchObject({ running: false, rows: [], queue: [{ deliveryUnconfirmed: true }, {}] })

  replies.sendMessage = () => sampleChat('c1')
  // Neither the person's request nor the end of a reply gets past an unconfirmed message. Once
  // "one" is removed, "two" still stays under its hold, because only an emptied queue loses the
  // hold with the removal, and so it takes one more request.
  get().sendQueueNow()
  await finish()
  expect(sent()).toEqual(['c1: one'])
  get().removeQueued(chat().queue[0]!.id)
  expect(waiting()).toEqual(['two'])
  get().sendQueueNow()
  expect(sent()).toEqual(['c1: one', 'c1: two'])
})

test('after a lost connection nothing leaves by itself, and what was refused meanwhile waits as well', async () => {
  const { get, write, connection, finish, sent, waiting, chat, replies, calls } = await chatting()
  // The reply stays open, so the connection can go and come back while "one" is still under way.
  const reply = Promise.withResolvers<Reply>()
  replies.sendMessage = () => reply.promise
  await write('one', 'two')
  await connection('lost')
  await write('three')
  await connection('back')
  // The refusal has to name the message that was really sent, so it is built from the recorded
  // call.
  const [[message]] = calls('sendMessage') as [[SendMessageInput]]
  reply.resolve(refusal('retry-later')(message))
  await settled()
  await finish()
  expect(sent()).toEqual(['c1: one'])
  expect(waiting()).toEqual(['one', 'two', 'three'])
  // The refusal settles that "one" wasn't taken, hence no doubt about its delivery. Even so,
  // "retry-later" starts no timer after the loss: the queue is held until the person sends it.
  expect(chat()).toMatchObject({ queuePauseReason: 'failed-send', queue: [{ deliveryUnconfirmed: false }, {}, {}] })

  replies.sendMessage = () => sampleChat('c1')
  get().sendQueueNow()
  await finish()
  await finish()
  expect(sent()).toEqual(['c1: one', 'c1: one', 'c1: two', 'c1: three'])
})

test('what is written during a recovery goes when that has ended, also into a new chat', async () => {
  const { get, write, emit, sent, waiting, chat, replies, clock } = await chatting({
    // The window hasn't heard of it yet.
    sendMessage: () => Promise.reject({ message: 'Not now.', outcome: 'not-done', reason: 'retry-later' }),
  })
  await write('one')
  expect([waiting(), chat().queuePauseReason, get().notice]).toEqual([['one'], null, null])
  // The retry falls due after 2 s, but the window is recovering, so "one" stays where it is. "two"
  // and the first message of a new chat pile up behind the same condition.
  emit({ type: 'connection', state: { ...ready, recovering: true } })
  clock.advance(2000)
  await write('two')
  get().openChat(null)
  await write('new')
  // It restarts the runtime by itself.
  emit({ type: 'connection', state: { status: 'connecting', backend: 'local', recovering: true } })
  emit({ type: 'connection', state: { ...ready, recovering: true } })
  await settled()
  expect(sent()).toEqual(['c1: one'])

  replies.sendMessage = ({ conversationId }) => sampleChat(conversationId ?? 'c2')
  // The end of the recovery flushes every chat's queue. "two" stays back because the reply to
  // "one" now runs, while the new chat has a queue of its own and gets its id from the reply.
  emit({ type: 'connection', state: ready })
  await settled()
  expect(sent()).toEqual(['c1: one', 'c1: one', 'null: new'])
  expect([waiting(), waiting('new:anna'), get().activeId]).toEqual([['two'], [], 'c2'])
})

test('a message that was taken already is neither queued nor held', async () => {
  const { write, sent, chat } = await chatting({
    // The request fails, but its outcome says that the message was taken. Putting it back in the
    // queue would send it twice.
    sendMessage: () => Promise.reject({ message: 'Still at work.', outcome: 'done' }),
  })
  await write('one')
  expect([sent(), chat().queue, chat().queuePauseReason]).toEqual([['c1: one'], [], null])
})

test('a hold over an empty queue ends with the next message, unless it stands for where the chat runs', async () => {
  const { write, connection, execution, sent, chat, change } = await chatting()
  // Losing the connection leaves an "offline" hold even though nothing is queued. It has nothing
  // left to protect, so the next message drops it and goes.
  await connection('lost')
  await connection('back')
  expect(chat()).toMatchObject({ queuePauseReason: 'offline' })
  await write('one')
  expect(sent()).toEqual(['c1: one'])

  await execution({ status: 'blocked' })
  // While the chat is blocked, an "error" hold outlasts the new message, but a "detached" one is
  // dropped. "three" then waits on the block alone and goes as soon as the execution is clear.
  change({ running: false, queuePauseReason: 'error' })
  await write('two')
  expect(chat()).toMatchObject({ queuePauseReason: 'error' })
  change({ queue: [], queuePauseReason: 'detached' })
  await write('three')
  expect(chat().queuePauseReason).toBeNull()
  await execution({})
  expect(sent()).toEqual(['c1: one', 'c1: three'])
})

test('Stop holds what is queued; a stopped message that never left comes back to the front', async () => {
  const { get, write, finish, sent, waiting, chat, replies } = await chatting()
  const reply = Promise.withResolvers<Reply>()
  // Whatever the promise is resolved with, the reply is a refusal; resolving it later only decides
  // when that refusal arrives.
  replies.sendMessage = input => reply.promise.then(() => refusal()(input))
  await write('one', 'two')
  const stopped = get().stop()
  expect(chat()).toMatchObject({ stopRequested: true, queuePauseReason: 'stopped' })
  await write('three')
  // This does nothing while Stop is on its way. The late refusal then puts "one" back ahead of
  // "two" and "three", and its "failed-send" replaces the "stopped" hold.
  get().sendQueueNow()
  await finish()
  await stopped
  reply.resolve(sampleChat('c1'))
  await settled()
  expect(sent()).toEqual(['c1: one'])
  expect(waiting()).toEqual(['one', 'two', 'three'])
  expect(chat()).toMatchObject({ stopRequested: false, queuePauseReason: 'failed-send', running: false })
})

test('a message refused for now is not tried again once Stop was pressed', async () => {
  const { get, write, clock, chat, replies } = await chatting()
  const reply = Promise.withResolvers<Reply>()
  replies.sendMessage = input => reply.promise.then(() => refusal('retry-later')(input))
  await write('one')
  await get().stop()
  reply.resolve(sampleChat('c1'))
  await settled()
  // The same refusal would otherwise start a wait of 2 s. After Stop it must not, or the message
  // would go against the person's wish.
  expect(clock.waits).toEqual([])
  expect(chat()).toMatchObject({ stopRequested: false, queuePauseReason: 'failed-send', queue: [{ text: 'one' }] })
})

test('a message on its way while its chat is archived is there after a restore', async () => {
  const { get, write, clock, waiting, chat, replies, sent } = await chatting({ archiveConversation: () => undefined })
  const reply = Promise.withResolvers<Reply>()
  replies.sendMessage = input => reply.promise.then(() => refusal('retry-later')(input))
  await write('one')
  await get().archiveConversation('c1')
  reply.resolve(sampleChat('c1'))
  await settled()
  // The refusal arrives after the archiving, puts the message back under a hold and starts no
  // retry, so a minute later nothing more has been sent.
  clock.advance(60_000)
  expect(sent()).toEqual(['c1: one'])
  expect(waiting()).toEqual(['one'])
  expect(chat().queuePauseReason).toBe('failed-send')
})

test('the queue of a chat goes on under its own companion while another is looked at', async () => {
  const { get, write, finish, calls, store } = await chatting()
  await write('one', 'two')
  await get().selectAgent('bert')
  await finish()
  // A queued message keeps the `agentId` it was written for, so "two" goes to "anna" although
  // "bert" is selected. Sending it neither opens the chat nor adds it to the list on view.
  expect(calls('sendMessage').map(([{ agentId, text }]) => [agentId, text])).toEqual([
    ['anna', 'one'],
    ['anna', 'two'],
  ])
  expect(get().conversations).toEqual([])
  expect(store.getState().activeId).toBeNull()
})

test('a message whose delivery is being settled is neither queued nor sent again', async () => {
  const { get, write, execution, finish, sent, waiting, chat, replies, calls } = await chatting()
  get().openChat('main:anna')
  // The execution reports a pending delivery with this message's own id before the request fails.
  // The failure therefore doesn't return "one" to the queue: it stays as a row in the chat, and
  // "two" waits under a "delivery" hold.
  replies.sendMessage = async ({ otid }) => {
    const pendingDelivery = { agentId: 'anna', conversationId: 'default', clientMessageId: otid }
    await execution({ status: 'blocked', pendingDelivery }, 'main:anna')
    throw new Error('Not confirmed yet.')
  }
  await write('one', 'two')
  expect(get().notice).toBe('Not confirmed yet.')
  expect(chat('main:anna')).toMatchObject({ running: true, queuePauseReason: 'delivery', rows: [{ text: 'one' }] })
  expect(waiting('main:anna')).toEqual(['two'])

  await execution({}, 'main:anna')
  // The settled delivery and the end of the reply don't lift that hold, so "two" goes only when
  // the person asks.
  await finish(undefined, 'main:anna')
  expect(sent()).toEqual(['main:anna: one'])
  replies.sendMessage = () => sampleChat('main:anna')
  get().sendQueueNow()
  expect(calls('sendMessage')).toHaveLength(2)
})

// Each row sets a single obstacle over a queue that could otherwise go, and the test tries the
// three ways by which a queue is set moving.
test.each<[string, Partial<ChatState>]>([
  ['a reply runs', { running: true }],
  ['Stop is on its way', { stopRequested: true }],
  ['a message may have arrived', { queue: [{ ...message, deliveryUnconfirmed: true }, message] }],
  ['a destination is being saved', { executionSaving: true }],
  ['a place is being made ready', { moveSending: true }],
  ['it is unsure where the chat runs', { execution: sampleExecution('c1', { status: 'blocked' }) }],
  ['the chat needs a destination', { execution: sampleExecution('c1', { requiresDestination: true }) }],
  [
    'a delivery is being settled',
    {
      execution: sampleExecution('c1', {
        pendingDelivery: { agentId: 'anna', conversationId: 'c1', clientMessageId: 'm0' },
      }),
    },
  ],
])('nothing goes while %s, whatever asks for it', async (_, fields) => {
  const { get, change, sent, chat } = await chatting()
  change({ queue: [message], ...fields })
  get().flushQueue('c1')
  get().sendQueueNow()
  // `resumeAfterDestination` returns early unless the queue lacks a destination and the epoch and
  // identity are the present ones. All of that is provided, so that the obstacle itself has to
  // stop it.
  change({ queuePauseReason: 'destination-required' })
  get().resumeAfterDestination('c1', get().backendEpoch, get().backendIdentity)
  expect(sent()).toEqual([])
  expect(chat().queue).toHaveLength(fields.queue?.length ?? 1)
})

test('a message with a file that can’t be read is in the composer again, with what was picked for it', async () => {
  const { get, store, write, chat } = await chatting({ sendMessage: refusal('unreadable-attachment') })
  const file = { kind: 'pdf', name: 'torn.pdf', data: 'AAAA' } as const
  // The attachment, the folder and the model belong to the message and are stored by chat. All
  // three must be back with the text, so the person can swap the file and send again.
  const picked = { attachments: { c1: [file] }, cwdOverrides: { c1: '/boats' }, modelOverrides: { c1: 'sea-large' } }
  store.setState(picked)
  await write('Look')
  expect(get()).toMatchObject({ drafts: { c1: 'Look' }, ...picked, notice: 'Not now.' })
  expect(chat()).toMatchObject({ queue: [], queuePauseReason: null, running: false, rows: [] })
})

test('a message that lacked a destination goes once one was chosen', async () => {
  const { get, write, sent, chat, change, replies, execution } = await chatting({
    sendMessage: refusal('destination-required'),
  })
  await write('one')
  expect(chat()).toMatchObject({ queuePauseReason: 'destination-required' })
  replies.sendMessage = () => sampleChat('c1')
  await execution({ revision: 10 })
  replies.moveConversation = id => ({
    kind: 'destination',
    execution: { ...chat().execution!, conversationId: id, revision: 11 },
  })
  // Choosing a destination lifts only the hold that was waiting for one. Under "stopped" the same
  // move sends nothing, so the person's Stop isn't undone by it.
  change({ queuePauseReason: 'stopped' })
  await get().moveConversation('c1', 'app')
  expect(sent()).toHaveLength(1)
  change({ queuePauseReason: 'destination-required' })
  await get().moveConversation('c1', 'app')
  await settled()
  expect(sent()).toEqual(['c1: one', 'c1: one'])
  expect(chat()).toMatchObject({ queuePauseReason: null, queue: [], running: true })
})

test('a message that lacked a destination goes when nobody else has the chat any more', async () => {
  const { get, write, sent, chat, execution, clock, replies } = await chatting({
    sendMessage: refusal('destination-required'),
  })
  await write('one')
  await execution({ revision: 10, requiresDestination: true })
  expect([sent().length, chat().queuePauseReason]).toEqual([1, 'destination-required'])
  replies.sendMessage = () => sampleChat('c1')
  // Nobody picks a destination here. The recheck after 5 s finds that the chat no longer requires
  // one, which lifts the hold and sends the message.
  replies.getConversationExecution = () => sampleExecution('c1', { revision: 11 })
  clock.advance(5000)
  await settled()
  expect([sent(), get().notice]).toEqual([['c1: one', 'c1: one'], 'Not now.'])
  expect(chat()).toMatchObject({ queuePauseReason: null, queue: [] })
})

test('a queued message works in the folder that its chat has when it goes, unless one was picked for it', async () => {
  const { get, store, write, finish, calls } = await chatting()
  // The folder is read when a message leaves: "one" goes at once with the old one, "two" gets
  // "/home" later. The picked folder sticks to "three" alone, so "four" doesn't inherit it.
  const atHome = (cwd: string | null) => store.setState({ conversations: [sampleChat('c1', { cwd })] })
  atHome('/other/computer')
  await write('one', 'two')
  get().setCwd('/picked')
  await write('three')
  await write('four')
  atHome('/home')
  await finish()
  await finish()
  // Another companion was selected: the main process knows the folder.
  store.setState({ conversations: [], settings: sampleSettings({ recentCwds: ['/of/another'] }) })
  await finish()
  expect(calls('sendMessage').map(([{ cwd }]) => cwd)).toEqual(['/other/computer', '/home', '/picked', ''])
})

test('a queued message goes to the model that its chat has when it goes, unless it was written for another', async () => {
  const main = { id: 'main:anna', main: true } as const
  const { get, write, emit, finish, calls } = await chatting({
    listConversations: () => [sampleChat(main.id, { main: true, model: 'lab/old' })],
    sendMessage: () => sampleChat(main.id, { main: true, model: 'lab/old' }),
  })
  get().openChat(main.id)
  await write('one', 'two')
  // The pick goes with "three" only. "one" and "two" name no model and leave it to the chat, while
  // "four" names "lab/old", which keeps it off the model chosen for "three" and unaffected by the
  // later change in the settings.
  get().setModel('lab/new')
  await write('three', 'four')
  // In the settings, since the old one fails.
  emit({ type: 'agent.updated', agent: sampleAgent('anna', { model: 'lab/better' }) })
  for (let replies = 0; replies < 3; replies++) await finish(undefined, main.id)
  expect(calls('sendMessage').map(([{ text, model }]) => [text, model])).toEqual([
    ['one', undefined],
    ['two', undefined],
    ['three', 'lab/new'],
    ['four', 'lab/old'],
  ])
})

test('a held queue goes on with the model that was picked since, unless that is for a draft', async () => {
  const { get, write, calls } = await chatting({ sendMessage: refusal() })
  await write('one', 'two')
  // Nothing is written in the composer, so the pick is meant for the waiting queue: it moves onto
  // "one" and is cleared. The refusal brings "one" back with that model.
  get().setModel('lab/new')
  get().sendQueueNow()
  await settled()
  expect(get().modelOverrides).toEqual({})
  get().setModel('lab/other')
  // With a draft there, the new pick belongs to the draft. "one" goes with "lab/new" again, and
  // "lab/other" stays for "three".
  get().setDraft('three')
  get().sendQueueNow()
  expect(calls('sendMessage').map(([{ text, model }]) => [text, model])).toEqual([
    ['one', undefined],
    ['one', 'lab/new'],
    ['one', 'lab/new'],
  ])
  expect(get().modelOverrides).toEqual({ c1: 'lab/other' })
})

test('a queue that waits only on where its chat runs is looked at until it can go, also after hours without a network', async () => {
  const { write, clock, calls, execution, sent } = await chatting()
  await execution({ requiresDestination: true })
  const reads = calls('getConversationExecution').length
  await write('one')
  for (const wait of [5000, 10_000, 20_000, 40_000, 60_000, 60_000]) {
    // Another message neither restarts the schedule nor adds a second timer. The waits double from
    // 5 s and stop growing at 60 s, with one look at the execution after each.
    await write('more')
    expect(clock.waits).toEqual([wait])
    clock.advance(wait)
    await settled()
  }
  expect(calls('getConversationExecution')).toHaveLength(reads + 6)
  await execution({ revision: 10 })
  expect(sent()).toEqual(['c1: one'])
  // Once "one" has gone, the last timer may still run out, but no other follows it.
  clock.advance(60_000)
  expect(clock.waits).toEqual([])
})

// Each row gives the moment at which the open request ends, the messages that must still wait, and
// how often the sign-in is lost before that.
test.each([
  ['fails before the return', 'before', ['one', 'two'], 1],
  ['fails after the return', 'after', ['one', 'two'], 1],
  ['fails after a second loss', 'after', ['one', 'two'], 2],
  ['arrives after all', 'arrives', ['two'], 1],
])('a message under way when the Letta sign-in is lost waits once, if it %s', async (_, end, left, losses) => {
  const signedIn = sampleSettings({ hasLettaSignIn: true })
  const { get, write, emit, connection, sent, waiting, chat, replies } = await chatting({
    getSettings: () => signedIn,
    updateSettings: () => signedIn,
  })
  const reply = Promise.withResolvers<Reply>()
  replies.sendMessage = () => reply.promise
  await write('one', 'two')
  for (let loss = 0; loss < losses; loss++) {
    // Other settings for the connection drop the chats from the window, yet "one" is still under
    // way and "two" unsent. Both have to be there when the same sign-in returns, and a second loss
    // must not double them.
    emit({ type: 'settings.updated', settings: sampleSettings({ connectionRevision: 'r2' }) })
    expect(get().chats.c1).toBeUndefined()
    await connection('lost')
    emit({ type: 'settings.updated', settings: signedIn })
    if (end === 'before') reply.reject(new Error('Signed out.'))
    await settled()
    await connection('back')
  }
  if (end === 'after') reply.reject(new Error('Signed out.'))
  if (end === 'arrives') reply.resolve(sampleChat('c1'))
  await settled()
  expect(waiting()).toEqual(left)
  expect(chat().queuePauseReason).not.toBeNull()
  // Only the message that was under way is in doubt; "two" never left. If "one" arrives after all,
  // it goes from the queue, but "two" stays held.
  expect(chat().queue.map(({ deliveryUnconfirmed = false }) => deliveryUnconfirmed)).toEqual(
    left.map(text => text === 'one'),
  )
  expect(sent()).toEqual(['c1: one'])
})

test('what fails for an account that is no longer the window’s leaves nothing behind', async () => {
  const { get, write, emit, replies } = await chatting()
  const reply = Promise.withResolvers<Reply>()
  replies.sendMessage = () => reply.promise
  await write('one')
  const settings = sampleSettings({ connectionRevision: 'r2' })
  const listAgents = () => [sampleAgent('carl')]
  // The window now belongs to another account with another companion, and the earlier one doesn't
  // return. The late failure of "one" must therefore show no notice and bring back no chat.
  Object.assign(replies, { getSettings: () => settings, updateSettings: () => settings, listAgents })
  emit({ type: 'settings.updated', settings })
  reply.reject(new Error('Signed out.'))
  await settled()
  expect(get()).toMatchObject({ notice: null })
  expect(get().chats.c1).toBeUndefined()
})

test('of several first messages that failed, each makes a chat when the person says so', async () => {
  const { get, write, sent, waiting, chat, replies } = await chatting({ sendMessage: refusal() })
  get().openChat(null)
  await write('one')
  await write('two')
  // "two" was tried as well, failed, and went back to the front, ahead of "one".
  expect(waiting('new:anna')).toEqual(['two', 'one'])
  const reply = Promise.withResolvers<Reply>()
  replies.sendMessage = () => reply.promise
  // The first call sends "two", the message in front. The second does nothing, because a new chat
  // is already being made and they are made one at a time.
  get().sendQueueNow()
  get().sendQueueNow()
  expect(sent()).toEqual(['null: one', 'null: two', 'null: two'])
  // It stays held, or nobody could ever send it.
  expect(chat('new:anna')).toMatchObject({ queuePauseReason: 'failed-send', queue: [{ text: 'one' }] })
  reply.resolve(sampleChat('c2'))
  await settled()
  expect(get().activeId).toBe('c2')
  get().openChat(null)
  // The first chat has its id now, so "one" may go, and with `null` as its chat it makes another
  // one instead of joining "c2".
  get().sendQueueNow()
  expect(sent().at(-1)).toBe('null: one')
})
