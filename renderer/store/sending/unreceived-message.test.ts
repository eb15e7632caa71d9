import { expect, test } from 'vitest'
import type { ChatRow, ConversationSummary } from '../../../bridge/records/chat.ts'
import { sampleChat, samplePage } from '../fixture/bridge.ts'
import { chatting } from '../fixture/chatting.ts'
import { scriptedStore, settled, startedStore } from '../fixture/store.ts'
import { keptStorage } from '../fixture/window-storage.ts'

const RESTARTED = 'The runtime restarted.'
const restarting = () => Promise.reject(new Error('The runtime is restarting.'))
const got = (otid: string): ChatRow => ({ kind: 'user', key: `user:${otid}`, text: 'got', otid })

test.for([
  ['is back in the composer', false, false, { c1: 'one' }, ['got']],
  ['stays where it did arrive', true, false, {}, ['got', 'got']],
  ['stays while the page does not reach back to it', false, true, {}, ['one', 'got']],
] as const)(
  'a message whose turn failed %s, also when the next one has left meanwhile',
  async ([, hasArrived, hasMore, drafts, shown]) => {
    const { write, finish, emit, chat, get, replies, calls } = await chatting()
    await write('one', 'two')
    replies.loadHistory = restarting
    await finish(RESTARTED)
    get().sendQueueNow()
    await settled()
    const rows = calls('sendMessage').map(([{ otid }]) => got(otid))
    emit({ type: 'turn.rows', conversationId: 'c1', rows: rows.slice(1) })
    replies.loadHistory = () => samplePage({ rows: rows.slice(hasArrived ? 0 : 1), hasMore })
    await finish()
    expect([get().drafts, chat().rows.map(row => row.kind === 'user' && row.text)]).toEqual([drafts, shown])
  },
)

test.for([
  ['its own', { c1: 'one' }],
  ["another's", {}],
] as const)('when %s turn fails before a message is said to be taken', async ([whose, drafts]) => {
  const taken = Promise.withResolvers<ConversationSummary>()
  const { write, finish, emit, get, replies } = await chatting({ sendMessage: () => taken.promise })
  const start = () => emit({ type: 'turn.started', conversationId: 'c1' })
  await write('one')
  replies.loadHistory = restarting
  await finish(RESTARTED)
  if (whose !== 'its own') start()
  taken.resolve(sampleChat('c1'))
  await settled()
  start()
  replies.loadHistory = () => samplePage()
  await finish()
  expect(get().drafts).toEqual(drafts)
})

test.for([
  ['has it', true, false, []],
  ['lacks it', false, false, [{ text: 'one', deliveryUnconfirmed: false }]],
  ['does not reach back to it', false, true, [{ text: 'one', deliveryUnconfirmed: true }]],
] as const)('a message that may have arrived is settled by its chat when that %s', async ([, has, hasMore, queue]) => {
  const { write, get, chat, calls, replies } = await chatting({ sendMessage: () => Promise.reject(new Error('Lost.')) })
  await write('one')
  expect(chat().queue).toMatchObject([{ deliveryUnconfirmed: true }])
  const otid = calls('sendMessage')[0]![0].otid
  replies.loadHistory = () => samplePage({ rows: [got('other'), ...(has ? [got(otid)] : [])], hasMore })
  await get().loadHistory('c1')
  expect(chat().queue).toMatchObject(queue)
  expect(calls('sendMessage')).toHaveLength(1)
})

test('a window whose storage is behind does not offer a sent message as a draft', async () => {
  const { storage } = keptStorage({ isBehind: true })
  const { get, clock, calls } = await startedStore({ sendMessage: () => sampleChat('main:anna') }, storage)
  get().setDraft('Good night')
  get().setCwd('/boats')
  clock.advance(300)
  await get().send('Good night')
  const otid = calls('sendMessage')[0]![0].otid

  const next = await startedStore({ loadHistory: () => samplePage({ rows: [got(otid)] }) }, storage)
  await settled()
  expect([next.get().drafts, next.get().cwdOverrides]).toEqual([{}, {}])
  // What was changed before the chat was read is something new.
  const changed = scriptedStore({ loadHistory: () => samplePage({ rows: [got(otid)] }) }, storage)
  await changed.get().bootstrap()
  await settled()
  expect(changed.get().drafts).toEqual({ 'main:anna': 'Good night' })
  changed.get().openChat('main:anna')
  changed.get().setDraft('Good night, all')
  await settled()
  expect(changed.get().drafts).toEqual({ 'main:anna': 'Good night, all' })
})

test('a window that ends before it knows leaves the message to the next one', async () => {
  const { storage } = keptStorage()
  const { get, emit, replies, clock } = await startedStore({ sendMessage: () => sampleChat('c1') }, storage)
  get().openChat('c1')
  await settled()
  await get().send('one')
  await settled()
  replies.loadHistory = restarting
  emit({ type: 'turn.finished', conversationId: 'c1', error: RESTARTED })
  clock.advance(1000)
  const next = await startedStore({}, storage)
  expect(next.get().chats.c1?.queue).toMatchObject([{ text: 'one', deliveryUnconfirmed: true }])
})
