/*
 * Follows a question that a client's tool puts to the person, from the call to an answer that
 * comes too late. The helper lends one tool over an open connection, starts the call and reads the
 * request id from what was sent, so that a test can lose the line or answer as the client would.
 * What counts is whether `late` is told.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { Connection } from '../audience.ts'
import { UNANSWERED } from '../protocol/frames.ts'
import { HiddenSecrets } from '../tools/hidden-secrets.ts'
import { SeenFiles } from '../tools/seen-files.ts'
import type { ToolContext } from '../tools/tool.ts'
import { ClientTools } from './client-tools.ts'

/** A call of a tool that puts a question to the person; gives what its answer comes to. */
async function askedQuestion(signal = new AbortController().signal) {
  const runtime = { agent_id: 'wren', conversation_id: 'default' }
  const late = vi.fn()
  const send = vi.fn()
  const connection = new Connection({ isOpen: () => true, send, drop() {} }, 'Ana')
  const clientTools = new ClientTools(runtime, late, () => () => {})
  const description = {
    name: 'ask',
    description: '',
    parameters: { type: 'object' },
    leaves: 'question' as const,
    needsNoPermission: true,
  }
  const [ask] = clientTools.lent({ connection, tools: [description] }, async () => null)
  // A mod may have it asked about all the same, and then its owner alone.
  expect(ask!.lentBy).toBe('Ana')
  const context = { callId: 'call', signal, secrets: async () => new HiddenSecrets({}), seen: new SeenFiles() }
  const result = ask!.run({}, context as unknown as ToolContext)
  // The call first waits for its secrets. Only when it is sent is there a request id to answer,
  // and a listener for the abort.
  await vi.waitFor(() => expect(send).toHaveBeenCalled())
  const { request_id } = JSON.parse(send.mock.lastCall![0])
  const answer = (text: string, is_error: boolean) => {
    const content = [{ type: 'text' as const, text }]
    clientTools.settle({ type: 'external_tool_result', request_id, runtime, tool_call_id: 'call', content, is_error })
  }
  return { result, late, answer, loseLine: () => clientTools.forget(connection) }
}

test.each([
  ['Green tea', false, 1],
  [UNANSWERED, true, 0],
])('after a lost line, "%s" is news to a companion that was told of no answer: %s', async (text, is_error, told) => {
  // Set before the line is lost, so that the wait for a new connection runs on the fake clock.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { result, late, answer, loseLine } = await askedQuestion()
  loseLine()
  await vi.advanceTimersByTimeAsync(20_000)
  expect(await result).toEqual({ content: [{ type: 'text', text: UNANSWERED }], isError: true })
  // Giving up took away `settle` but left the call known, so the answer goes to `late`, unless it
  // is an error.
  answer(text, is_error)
  expect(late).toHaveBeenCalledTimes(told)
})

test('a question that is stopped with its turn reports nothing afterwards', async () => {
  const turn = new AbortController()
  const { result, late, answer } = await askedQuestion(turn.signal)
  turn.abort()
  await expect(result).rejects.toThrow()
  // Not marked as an error, so only the removal of the call at the abort keeps `late` silent.
  answer('The question was cancelled before the user answered.', false)
  expect(late).not.toHaveBeenCalled()
})
