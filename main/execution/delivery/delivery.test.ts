// What the service may answer about a message, true or not.
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../../../platform/cloud/index.ts'
import { currentDestinationContent, enqueueCurrentDestination } from './enqueue.ts'
import { observeEnqueuedTurn } from './observe-delivery.ts'

/**
 * The message that the tests send or observe; a case changes only the part that it is about.
 */
const delivery = { agentId: 'agent-1', conversationId: 'default', clientMessageId: 'mine' }

async function service() {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const link = { baseUrl: cloud.apiUrl, backend: { env: {} }, token: () => cloud.createApiKey() }
  const answer = (call: string, body: unknown) => cloud.fail(call, { text: JSON.stringify(body) })
  return { cloud, link, answer }
}

test('only a refusal proves that a message was not taken', async () => {
  const { cloud, link } = await service()
  // Gives the name of the error. An unexpected success would give the receipt instead, which
  // equals no name.
  const failure = (changes = {}) =>
    enqueueCurrentDestination(link, { ...delivery, ...changes }, 'Hi', new AbortController().signal).catch(
      ({ name }) => name,
    )
  // A well-formed receipt for another message. It proves nothing about ours, so the outcome stays
  // unknown.
  const foreign = { text: JSON.stringify({ client_message_id: 'other', workflow_id: 'w', super_run_id: 's' }) }
  // 408, 409 and 429 are client errors too, but they don't rule out that the message was taken.
  for (const fault of [
    { status: 408 },
    { status: 409 },
    { status: 429 },
    { status: 500 },
    { text: '<html>' },
    foreign,
  ]) {
    cloud.fail('POST *', fault)
    expect(await failure()).toBe('CloudConversationAcceptanceUnknownError')
  }
  // If this 500 were reached, the result would be "unknown". The underscore makes the conversation
  // id invalid, so the message is refused before any request.
  cloud.fail('POST *', { status: 500 })
  expect(await failure({ conversationId: 'conv-a_b' })).toBe('CloudConversationRefusedError')
  const image = { type: 'image', source: { type: 'base64', media_type: 'image/bmp', data: 'AA' } } as const
  // Blank text, no parts at all, and an image type that isn't supported: each has to be caught
  // before sending.
  for (const content of [' ', [], [image]])
    expect(() => currentDestinationContent(content as never)).toThrow('nothing was sent')
})

// The columns are the title, changes to the super-run, changes to its run, the messages, and the
// expected state followed by the stage and reason, or else by the error.
test.each<[string, object, object, unknown, string]>([
  ['is complete', {}, {}, [{ message_type: 'assistant_message', content: 'Hi' }], 'completed'],
  ['still runs', { status: 'RUN' }, {}, [], 'pending super-run not-terminal'],
  ['was cancelled', { status: 'CAN' }, {}, [], 'failed Cloud delivery cancelled'],
  [
    'failed while it says that it runs',
    { status: 'RUN', errored_at: '2030-01-01' },
    {},
    [],
    'failed Cloud delivery failed',
  ],
  ['is done without a run', { run_ids: [] }, {}, [], 'unknown super-run invalid-evidence'],
  ['is another message', { client_message_id: 'other' }, {}, [], 'unknown super-run invalid-evidence'],
  [
    'has another message’s run',
    { loop_state: { client_message_ids_by_run_id: { r: ['other'] } } },
    {},
    [],
    'unknown child-run invalid-evidence',
  ],
  ['has a run of no known chat', { conversation_id: undefined }, {}, [], 'unknown child-run invalid-evidence'],
  ['waits for an approval', {}, { stop_reason: 'requires_approval' }, [], 'pending child-run approval-required'],
  ['expired', {}, { status: 'expired' }, [], 'failed Cloud run expired'],
  ['has a foreign reply', {}, {}, [{ message_type: 'ping', run_id: 'x' }], 'completed reply invalid-evidence'],
  ['has a reply that cannot be read', {}, {}, null, 'completed reply unavailable'],
])('a delivery that %s', async (_, superRun, run, messages, expected) => {
  const { link, answer } = await service()
  // The basic answers describe a finished delivery in the main chat; the case is spread last and
  // so overrides them. A field set to undefined disappears in the JSON, which is how the chat
  // becomes unknown.
  answer('GET */super-runs/s', { id: 's', status: 'COM', conversation_id: 'default', run_ids: ['r'], ...superRun })
  // A null conversation is accepted here because the super-run says "default" and the agent
  // matches.
  answer('GET /v1/runs/r', { id: 'r', status: 'completed', agent_id: 'agent-1', conversation_id: null, ...run })
  // With null no answer is prepared, so reading the messages fails.
  if (messages) answer('GET /v1/runs/r/messages', messages)
  const { state, error, diagnostic } = await observeEnqueuedTurn(link, { ...delivery, superRunId: 's' })
  // The diagnostic goes before the error when both are there. A complete delivery has neither, and
  // the trim removes the space that this leaves.
  expect([state, ...(diagnostic ? Object.values(diagnostic) : [error])].join(' ').trim()).toBe(expected)
})
