/*
 * Drives the chat list's actions through a started store with scripted replies: archiving one or
 * several chats, forking and renaming. The shared setup lists one main chat and three others for a
 * companion, with a second companion to change to. Several tests change the state while a request
 * is under way, because the actions must then drop or limit what they do with the answer.
 */
import { expect, test, vi } from 'vitest'
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import { sampleAgent, sampleChat } from '../fixture/bridge.ts'
import { settled, startedStore } from '../fixture/store.ts'
import { EMPTY_CHAT } from '../state.ts'

const main = sampleChat('main:anna', { main: true })
const message = { id: 'm1', text: 'Later', attachments: [], cwd: '' }

async function storeWithChats() {
  // The empty title of "c2" is there for the wording of a notice that has to name an untitled
  // chat.
  const chats = [main, sampleChat('c1', { updatedAt: 3 }), sampleChat('c2', { title: '' }), sampleChat('c3')]
  const scripted = await startedStore({
    listAgents: () => [sampleAgent('anna'), sampleAgent('bert')],
    listConversations: () => chats,
  })
  const listed = () => scripted.get().conversations.map(({ id }) => id)
  return { ...scripted, listed }
}

test('an archived chat leaves the window, and what waits in it is there after a restore', async () => {
  const { get, store, replies, listed } = await storeWithChats()
  store.setState({ chats: { c1: { ...EMPTY_CHAT, queue: [message], running: true, loaded: true } }, activeId: 'c1' })
  // The check runs inside the request, so it shows that the queue is paused before the bridge is
  // asked, not just afterwards.
  replies.archiveConversation = () => {
    expect(get().chats.c1?.queuePauseReason).toBe('stopped')
  }
  await get().archiveConversation('c1')
  expect(listed()).toEqual(['main:anna', 'c2', 'c3'])
  expect(get()).toMatchObject({
    activeId: null,
    chats: { c1: { queue: [message], queuePauseReason: 'stopped', loaded: false } },
  })
})

test('a refused archive leaves the queue going', async () => {
  const { get, store, replies, listed } = await storeWithChats()
  const flushQueue = vi.fn()
  // Nothing runs in this chat and nothing has paused it, which is the case where a refusal lets
  // the queue go on. The replaced flushQueue records the call without sending anything.
  store.setState({ flushQueue, chats: { c1: { ...EMPTY_CHAT, queue: [message] } } })
  replies.archiveConversation = () => Promise.reject(new Error('Refused.'))
  await get().archiveConversation('c1')
  expect(get()).toMatchObject({ notice: 'Refused.', chats: { c1: { queuePauseReason: null } } })
  expect(flushQueue).toHaveBeenCalledWith('c1')
  expect(listed()).toContain('c1')
})

test('of several chats the failed ones stay and are named', async () => {
  const { get, replies, calls, listed } = await storeWithChats()
  replies.archiveConversation = id => (id === 'c1' ? undefined : Promise.reject(new Error('Busy.')))
  // The main chat is left out and the second "c1" is dropped, so three requests remain, in the
  // order given.
  await get().archiveConversations(['c3', 'main:anna', 'c1', 'c2', 'c1'])
  expect(calls('archiveConversation')).toEqual([['c3'], ['c1'], ['c2']])
  expect(listed()).toEqual(['main:anna', 'c2', 'c3'])
  // The names follow the order of the list, not that of the failures: "c3" failed first but is
  // named last.
  expect(get().notice).toBe('1 of 3 chats were archived. These are still here: Untitled chat, c3.')

  // Changing the companion during the first request keeps "c3" from being asked for, so the three
  // earlier calls become four and not five.
  replies.archiveConversation = () => void get().selectAgent('bert')
  await get().archiveConversations(['c2', 'c3'])
  expect(calls('archiveConversation')).toHaveLength(4)
})

test('a fork that arrives after the companion was changed does not open under another', async () => {
  const { get, replies } = await storeWithChats()
  // Settling this promise by hand makes the fork arrive after the other companion has been
  // selected.
  const slow = Promise.withResolvers<ConversationSummary>()
  replies.forkConversation = () => slow.promise
  const forked = get().forkConversation('c1')
  await get().selectAgent('bert')
  slow.resolve(sampleChat('fork'))
  await forked
  expect(get().activeId).toBeNull()

  await get().selectAgent('anna')
  // A later updatedAt than that of "c1" puts the fork above the other chats, but still below the
  // main one.
  replies.forkConversation = () => sampleChat('fork', { updatedAt: 9 })
  await get().forkConversation('c1')
  await settled()
  expect(get()).toMatchObject({ activeId: 'fork', conversations: [{ id: 'main:anna' }, { id: 'fork' }, {}, {}, {}] })
})

test('a renamed chat keeps its place', async () => {
  const { get, replies, listed } = await storeWithChats()
  // The reply carries a much later time, which would lift the chat to the top if more than its
  // title were taken over.
  replies.renameConversation = id => sampleChat(id, { title: 'Plans', updatedAt: 99 })
  await get().renameConversation('c3', ' Plans ')
  expect(listed()).toEqual(['main:anna', 'c1', 'c2', 'c3'])
  expect(get().conversations[3]?.title).toBe('Plans')
})
