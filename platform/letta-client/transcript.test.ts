/*
 * Checks the rows that createTranscript makes of messages, whether they are loaded as a list of
 * records or applied one by one. Both ways must agree on rows and keys, so that a conversation
 * looks the same live and when it is opened again. The second test guards the identity of rows, by
 * which a view can tell what has changed.
 */
import { expect, test } from 'vitest'
import { createTranscript, type MessageRecord } from '#letta-client'
import { streamMessages } from './stream-messages.ts'

const call = { name: 'Bash', tool_call_id: 'c1', arguments: '{"command":"ls"}' }

/** Oldest first, as the runtime streams them, but for the replies: those come in pieces. */
const history: MessageRecord[] = [
  { id: 'u1', message_type: 'user_message', content: [{ type: 'text', text: 'Look' }, { type: 'image' }], otid: 'm1' },
  { id: 'a1', message_type: 'reasoning_message', reasoning: 'Hm.', otid: 'x' },
  { id: 'a1', message_type: 'assistant_message', content: 'I look.', otid: 'y' },
  { id: 'a1', message_type: 'tool_call_message', tool_call: call },
  { id: 't1', message_type: 'tool_return_message', tool_call_id: 'c1', status: 'error', tool_return: 'No files' },
  { id: 'r1', message_type: 'user_message', content: '<system-reminder>Be kind</system-reminder>\n' },
  { id: 's1', message_type: 'summary_message', summary: 'They looked.' },
  { id: 'e1', message_type: 'event_message', event_type: 'compaction' },
]

/**
 * Eight records make four rows. The return t1 goes into the row of its call c1, while the
 * reminder, the summary and the event make none. Three records share the id a1, so the kind is
 * part of the key.
 */
const rows = [
  { kind: 'user', key: 'user:u1', text: 'Look', otid: 'm1', uuid: 'u1' },
  { kind: 'reasoning', key: 'reasoning:a1', text: 'Hm.', uuid: 'a1' },
  { kind: 'assistant', key: 'assistant:a1', text: 'I look.', uuid: 'a1' },
  {
    kind: 'tool_call',
    key: 'tool_call:c1',
    toolCallId: 'c1',
    toolName: 'Bash',
    toolInput: { command: 'ls' },
    status: 'complete',
    result: { content: 'No files', isError: true },
  },
]

test('a message has the same row listed, streamed and alone', () => {
  const listed = createTranscript()
  // load() takes the newest record first, yet rows() gives the oldest first.
  listed.load(history.toReversed())
  expect(listed.rows()).toEqual(rows)

  const streamed = createTranscript()
  for (const record of history) {
    for (const message of streamMessages(record)) {
      // Iterating over a string gives its characters, so "Hm." arrives as three pieces that have
      // to grow into one row.
      if (message.type !== 'assistant' && message.type !== 'reasoning') streamed.apply(message)
      else for (const piece of message.text) streamed.apply({ ...message, text: piece })
    }
  }
  expect(streamed.rows()).toEqual(rows)

  // Alone, the return t1 gets the key tool_call:c1 just as its call does, and the Set folds the
  // two into one.
  const keysAlone = history.flatMap(record => {
    listed.load([record])
    return listed.rows().map(({ key }) => key)
  })
  expect([...new Set(keysAlone)]).toEqual(rows.map(({ key }) => key))
})

test('a changed row is a new object, an unchanged one stays the very same', () => {
  const transcript = createTranscript()
  transcript.apply({ type: 'assistant', id: 'a1', text: 'I ' })
  transcript.apply({ type: 'assistant', id: 'a2', text: 'Other' })
  const [first, other] = transcript.rows()
  transcript.apply({ type: 'assistant', id: 'a1', text: 'look.' })
  // The row taken earlier keeps its old text: a new piece replaces the object and doesn't write
  // into it.
  expect(first).toMatchObject({ text: 'I ' })
  expect(transcript.rows()[0]).toMatchObject({ text: 'I look.' })
  expect(transcript.rows()[1]).toBe(other)

  const toolCall = { type: 'tool_call', toolCallId: 'c1', toolName: 'Bash', toolInput: { command: 'ls' } } as const
  const toolResult = { type: 'tool_result', toolCallId: 'c1', content: 'a.txt', isError: false } as const
  transcript.apply(toolCall)
  const running = transcript.rows()[2]
  expect(running).toMatchObject({ status: 'running' })
  transcript.apply(toolResult)
  const complete = transcript.rows()
  expect(complete[2]).toMatchObject({ key: running!.key, status: 'complete', result: { content: 'a.txt' } })
  // The input is an equal but new object, so a repetition has to be recognised by content. As
  // nothing changes, rows() must return the very same array.
  for (const message of [{ ...toolCall, toolInput: { command: 'ls' } }, toolResult]) transcript.apply(message)
  transcript.apply({ type: 'loop_status', status: 'WAITING_ON_INPUT' })
  expect(transcript.rows()).toBe(complete)
})

test('a result without its call, and results given with an approval, still stand there', () => {
  const transcript = createTranscript()
  const given = { type: 'tool', tool_call_id: 'c2', tool_return: 'Red', status: 'success' }
  // Newest first again, so c1 stands before c2 in the rows. Neither call is known, and "?" takes
  // the place of the tool's name.
  transcript.load([
    { id: 'p1', message_type: 'approval_response_message', approvals: [given] },
    { id: 't1', message_type: 'tool_return_message', tool_call_id: 'c1', status: 'success', tool_return: 'a.txt' },
  ])
  expect(transcript.rows()).toMatchObject([
    { key: 'tool_call:c1', toolName: '?', status: 'complete', result: { content: 'a.txt', isError: false } },
    { key: 'tool_call:c2', toolName: '?', result: { content: 'Red', isError: false } },
  ])
})

test.each(['', 'Hello'])('a message of reminders alone is no row, and one with words among them is: "%s"', said => {
  const reminders = '<system-reminder>Be kind</system-reminder>\n'.repeat(40)
  const transcript = createTranscript()
  transcript.load([{ id: 'u1', message_type: 'user_message', content: `${reminders}${said}${reminders}` }])
  expect(transcript.rows()).toHaveLength(said ? 1 : 0)
  // Now the reminders stand only in front, and the words after the last one must survive: "x"
  // alone is enough for a row.
  transcript.load([{ id: 'u1', message_type: 'user_message', content: `${reminders}${said || 'x'}` }])
  expect(transcript.rows()).toHaveLength(1)
})
