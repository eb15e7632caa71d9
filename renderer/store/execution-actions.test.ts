/*
 * Tests reading and choosing the place where a chat runs, and moving it to another. Each test
 * starts a store with one chat that has a waiting message, scripts the bridge's replies, and looks
 * at the chat's record and the calls made. Promises that the test resolves itself hold a read
 * open, so that a second action can meet it on its way. The queue matters in most of these tests,
 * because a failed choice or move must pause it and not send a message to the wrong place.
 */
import { expect, test, vi } from 'vitest'
import type { ExecutionView } from '../../bridge/records/execution.ts'
import { sampleExecution } from './fixture/bridge.ts'
import { startedStore } from './fixture/store.ts'
import { EMPTY_CHAT } from './state.ts'

const message = { id: 'm1', text: 'Later', attachments: [], cwd: '' }

/**
 * Starts a store whose chats are replaced by c1 alone. flushQueue and resumeAfterDestination are
 * mocks, so the waiting message stays in the queue and can be held back by a pause. chat() reads
 * the state afresh on each call, as changes replace the record.
 */
async function chatRunning(execution: Partial<ExecutionView>) {
  const scripted = await startedStore()
  const flushQueue = vi.fn()
  const resumeAfterDestination = vi.fn()
  const c1 = { ...EMPTY_CHAT, queue: [message], execution: sampleExecution('c1', execution) }
  scripted.store.setState({ flushQueue, resumeAfterDestination, chats: { c1 } })
  return { ...scripted, flushQueue, resumeAfterDestination, chat: () => scripted.get().chats.c1! }
}

test('two reads of one chat are one request, and a background read shows no loading', async () => {
  const { get, calls, chat, replies } = await chatRunning({})
  const slow = Promise.withResolvers<ExecutionView>()
  replies.getConversationExecution = () => slow.promise
  // Calls made while the store started are counted first and left out of the result.
  const made = calls('getConversationExecution').length
  const first = get().refreshExecution('c1', { background: true })
  expect(chat().executionLoading).toBeFalsy()
  // The second read joins the first one's promise, yet shows loading because it was not asked for
  // in the background.
  const second = get().refreshExecution('c1')
  expect(chat().executionLoading).toBe(true)
  slow.resolve(sampleExecution('c1', { revision: 2 }))
  await Promise.all([first, second])
  expect(chat()).toMatchObject({ executionLoading: false, execution: { revision: 2 } })
  expect(calls('getConversationExecution')).toHaveLength(made + 1)
})

test('a chosen place is saved and lets the queue go on; a refused one holds it', async () => {
  const { get, chat, replies, flushQueue } = await chatRunning({})
  replies.setConversationExecution = (_, selected) => {
    // This runs inside the bridge call, the moment at which saving must show.
    expect(chat().executionSaving).toBe(true)
    return sampleExecution('c1', { selected, revision: 2 })
  }
  await get().setExecution('c1', { kind: 'cloud' })
  expect(chat()).toMatchObject({ executionSaving: false, execution: { selected: { kind: 'cloud' } } })
  expect(flushQueue).toHaveBeenCalled()

  // The message waiting in the queue is what makes the refusal set a pause reason. With an empty
  // queue the error alone would be stored.
  replies.setConversationExecution = () => Promise.reject(new Error('Wait.'))
  await get().setExecution('c1', { kind: 'desktop' })
  expect(chat()).toMatchObject({
    executionSaving: false,
    executionError: 'Wait.',
    queuePauseReason: 'error',
  })
})

test('a choice is tested again on what a read on its way brings', async () => {
  const { get, chat, calls, replies } = await chatRunning({})
  const slow = Promise.withResolvers<ExecutionView>()
  replies.getConversationExecution = () => slow.promise
  // The read has to be a background one: a visible read sets executionLoading, and setExecution
  // would return at once without waiting for it.
  void get().refreshExecution('c1', { background: true })
  const chosen = get().setExecution('c1', { kind: 'cloud' })
  // The choice was allowed when it was made. Revision 2 takes that permission away, so the second
  // test fails before anything is sent.
  slow.resolve(sampleExecution('c1', { revision: 2, canMoveExecution: false }))
  await chosen
  expect(chat().executionError).toBe(
    'Execution status changed. Check the current status before choosing a destination.',
  )
  expect(calls('setConversationExecution')).toHaveLength(0)
})

// The two permissions don't stand in for each other: canMoveExecution does not allow
// 'follow-owner', nor canFollowCurrentOwner 'cloud'. A pending delivery blocks a choice whatever
// else is allowed.
test.each([
  ['follow-owner', { canMoveExecution: true }],
  ['cloud', { canMoveExecution: false, canFollowCurrentOwner: true }],
  ['cloud', { pendingDelivery: { agentId: 'anna', conversationId: 'c1', clientMessageId: 'm1' } }],
] as const)('the choice "%s" asks nothing when the chat does not allow it', async (kind, execution) => {
  const { get, calls } = await chatRunning(execution)
  await get().setExecution('c1', { kind })
  expect(calls('setConversationExecution')).toHaveLength(0)
})

test('one move at a time, and the same place again when its move went wrong', async () => {
  const { get, store, chat, calls, replies, emit, resumeAfterDestination } = await chatRunning({})
  // The revision must grow from state to state, or the store drops the move as older than the one
  // it holds.
  const move = (phase: string, revision: number) => ({
    conversationId: 'c1',
    moveId: 'x',
    place: { id: 'cloud', name: 'Ruror Oviva' },
    phase,
    location: 'unknown' as const,
    revision,
  })
  replies.moveConversation = () => ({ kind: 'moved', move: move('starting', 1) })
  await get().moveConversation('c1', 'cloud')
  await get().moveConversation('c1', 'cloud')
  expect(calls('moveConversation')).toHaveLength(1)

  // An unconfirmed move still blocks another place, so 'app' asks nothing, while 'cloud', the
  // place of that move, may be tried again.
  emit({ type: 'conversation.move', state: move('unconfirmed', 2) })
  await get().moveConversation('c1', 'app')
  expect(calls('moveConversation')).toHaveLength(1)
  replies.moveConversation = () => Promise.reject(new Error('Not now.'))
  await get().moveConversation('c1', 'cloud')
  // What was written meanwhile was meant for that place.
  expect(chat()).toMatchObject({ moveError: 'Not now.', moveSending: false, queuePauseReason: 'failed-send' })

  // The pause reason is cleared because the earlier failure already set 'failed-send'. Otherwise
  // the check below would pass without the event doing anything.
  store.setState({ chats: { c1: { ...chat(), queuePauseReason: null } } })
  emit({ type: 'conversation.move', state: move('starting', 3) })
  emit({ type: 'conversation.move', state: move('failed', 4) })
  expect(chat().queuePauseReason).toBe('failed-send')

  // The bridge may answer a move with a destination instead. Sending then resumes under the epoch
  // and identity from before the request.
  replies.moveConversation = () => ({ kind: 'destination', execution: sampleExecution('c1', { revision: 5 }) })
  await get().moveConversation('c1', 'cloud')
  const { backendEpoch, backendIdentity } = get()
  expect(resumeAfterDestination).toHaveBeenCalledExactlyOnceWith('c1', backendEpoch, backendIdentity)
})
