import { expect, test } from 'vitest'
import { chatting } from './fixture/chatting.ts'
import { settled } from './fixture/store.ts'

const allow = { behavior: 'allow' } as const
const approval = (requestId: string) => ({ requestId, toolCallId: null, toolName: 'Bash', input: {}, suggestions: [] })

test('a Stop that is refused says why, and leaves the queue to the person', async () => {
  const { get, write, chat, finish, replies } = await chatting({
    stopTurn: () => Promise.reject(new Error('Running elsewhere.')),
  })
  await write('one', 'two')
  await get().stop()
  expect(get().notice).toBe('Running elsewhere.')
  expect(chat()).toMatchObject({ stopRequested: false, running: true, queuePauseReason: 'stopped' })

  // Where nothing runs any more, no end of a turn will clear it.
  await finish()
  replies.stopTurn = () => undefined
  await get().stop()
  expect(chat().stopRequested).toBe(false)
})

test('an approval is answered once, and stays when the answer did not arrive', async () => {
  const { get, emit, chat, calls, replies } = await chatting()
  const ask = (id: string) => emit({ type: 'approval.requested', conversationId: 'c1', request: approval(id) })
  ask('r1')
  ask('r2')
  replies.respondApproval = () => Promise.reject(new Error('The line broke.'))
  const first = get().respondApproval('r1', allow)
  await get().respondApproval('r2', allow)
  await first
  expect(calls('respondApproval')).toHaveLength(1)
  expect(chat()).toMatchObject({
    approvals: [{ requestId: 'r1' }, { requestId: 'r2' }],
    approvalSending: null,
    approvalError: "Your answer didn't arrive: The line broke. Try again.",
  })
  replies.respondApproval = () => undefined
  await get().respondApproval('r1', allow)
  expect(chat()).toMatchObject({ approvals: [{ requestId: 'r2' }], approvalError: null })

  const slow = Promise.withResolvers<void>()
  replies.respondApproval = () => slow.promise
  void get().respondApproval('r2', allow)
  emit({ type: 'turn.finished', conversationId: 'c1' })
  slow.reject(new Error('Too late.'))
  await settled()
  expect(chat()).toMatchObject({ approvals: [], approvalError: null })
})
