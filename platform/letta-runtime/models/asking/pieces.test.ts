/*
 * Gives small pieces to the parsers of answers, and whole messages to the reader of refusals,
 * without any server. Thoughts have to be told from text wherever a stream is cut, and pieces of
 * calls have to find their call. The words of a refusal decide whether a chat was too long, a
 * model is still loading, or asking again makes sense. The last cases are about the ids under
 * which calls are stored.
 */
import { expect, test } from 'vitest'
import type { StoredMessage } from '../../store/store.ts'
import type { Endpoint } from '../connections/endpoint.ts'
import { TooLong } from '../model.ts'
import { storedParts } from './answer-pieces.ts'
import { ChatPieces } from './chat-dialects.ts'
import { failureOf } from './refusals.ts'
import { ThinkTags } from './think-tags.ts'

test.each([
  [' <think>a < b</think>\n\nSo </think> it is.', 'a < b', 'So </think> it is.'],
  ['<think>never closed </thi', 'never closed </thi', ''],
  ['<thing> is no tag', '', '<thing> is no tag'],
  ['Write <think> there', '', 'Write <think> there'],
  ['<t', '', '<t'],
  ['[THINK]Is [/a] one?[/THINK]Yes.', 'Is [/a] one?', 'Yes.'],
  [
    '<|channel|>analysis<|message|>Hm <|end<|end|><|start|>assistant<|channel|>final<|message|>Hello!',
    'Hm <|end',
    'Hello!',
  ],
])('%j is read alike wherever it is cut', (whole, thinking, text) => {
  // Length 1 cuts behind every character, and the full length leaves one piece. The `s` flag lets
  // a piece contain a line break. The closing `take('', true)` gives out what could still have
  // become a tag, such as `<t`.
  for (let length = 1; length <= whole.length; length++) {
    const tags = new ThinkTags()
    const pieces = whole.match(new RegExp(`.{1,${length}}`, 'gs'))!
    const read = [...pieces.map(piece => tags.take(piece)), tags.take('', true)]
    expect([read.map(part => part.thinking).join(''), read.map(part => part.text).join('')]).toEqual([thinking, text])
  }
})

const begins = (id: string, index?: number) => ({ id, function: { name: 'LS' }, ...(index !== undefined && { index }) })

test.each([
  ['numbered', [begins('a', 0), begins('b', 1), { index: 0 }, { index: 1 }], [0, 1, 0, 1]],
  ['all numbered 0', [begins('a', 0), { index: 0 }, begins('b', 0), { index: 0 }], [0, 0, 1, 1]],
  ['without numbers', [begins('a'), {}, begins('b'), {}, { id: 'a' }], [0, 0, 1, 1, 0]],
  ['without numbers or ids', [begins(''), begins(''), {}], [0, 1, 1]],
])('pieces of calls that come %s find their call', (_, calls, places) => {
  const pieces = new ChatPieces()
  // `mend` writes the index into the piece itself, so `calls` is what is compared afterwards. A
  // piece without number and id belongs to the call before it, while a known id leads back to its
  // own call: `{ id: 'a' }` gets 0 again although `b` came between.
  for (const call of calls) pieces.mend({ choices: [{ delta: { tool_calls: [call] } }] })
  expect(calls).toMatchObject(places.map(index => ({ index })))
})

test.each([
  ['prompt is too long: 213462 tokens > 200000 maximum', 200_000, 213_462],
  ["This model's maximum context length is 8192 tokens. However, your messages resulted in 9120 tokens.", 8_192, 9_120],
  ['Your input exceeds the context window of this model.', undefined, undefined],
  // Gemini's, of a chat with many photos.
  ['Request payload size exceeds the limit: 20971520 bytes.', undefined, undefined],
  ['The input token count (1196265) exceeds the maximum number of tokens allowed (1048575).', 1_048_575, 1_196_265],
  ['Prompt contains 40000 tokens, too large for model with 32768 maximum context length', 32_768, 40_000],
  ["Input length (265330) exceeds model's maximum context length (262144).", 262_144, undefined],
  [
    'Trying to keep the first 9000 tokens when context the overflows. However, the model is loaded with context length of only 4096 tokens, which is not enough.',
    4_096,
    9_000,
  ],
  ['input length and `max_tokens` exceed context limit: 190000 + 30000 > 200000', 200_000, undefined],
])('%s', (message, size, needed) => {
  // With an empty endpoint and a plain 400, the words alone have to tell. A figure that isn't in
  // tokens is left out, as with 20971520 bytes, and of `190000 + 30000 > 200000` only the limit is
  // taken.
  const failure = failureOf({ status: 400, body: JSON.stringify({ error: { message } }) }, {} as Endpoint, undefined)
  expect(failure).toBeInstanceOf(TooLong)
  expect(failure).toMatchObject({ size, needed })
})

/**
 * Neither waiting nor asking again would help, for instance when memory is short. The word
 * "loading" in a message is therefore not enough for `isLoading`.
 */
const NEVER = { isLoading: false, retryable: false }
const SIGN_IN = { ...NEVER, message: expect.stringContaining('ollama signin') }

test.each([
  [503, 'Loading model', { isLoading: true }],
  [503, 'Model qwen3 is currently loading', { isLoading: true }],
  [400, 'Model unloaded.', { isLoading: true }],
  [400, 'Model has unloaded or crashed.', { isLoading: false, retryable: true }],
  [500, 'llama runner process has terminated: exit status 2', { retryable: true }],
  [500, 'llama runner process has terminated: error loading model: out of memory', NEVER],
  [500, 'model requires more system memory (5.6 GiB) than is available (3.1 GiB)', NEVER],
  [401, 'unauthorized', SIGN_IN],
  [429, "you've reached your weekly usage limit, please upgrade to continue", NEVER],
  [undefined, 'Model loading was stopped due to insufficient system resources. It would overload your system.', NEVER],
])('what is done about %s “%s”', (status, message, expected) => {
  const refusal = { ...(status && { status }), body: JSON.stringify({ error: { message } }) }
  expect(failureOf(refusal, { name: 'ollama', title: 'Ollama' } as Endpoint, undefined)).toMatchObject(expected)
})

test.each(['functions.Read:0', 'tool_0_read'])(
  'a call that is counted anew behind a summary has an id of its own (%s)',
  id => {
    const answer = { content: [{ type: 'toolCall', id, name: 'Read', arguments: {} }] } as never
    // The same answer is stored twice, behind a plain message and behind a summary, which
    // `compaction` marks. Only behind the summary may the id change, or a count that starts again
    // at 0 would give two calls one id.
    const idAfter = (message: object) => storedParts(answer, [message as StoredMessage])[0]
    expect(idAfter({ role: 'user' })).toMatchObject({ id })
    expect(idAfter({ role: 'user', metadata: { compaction: {} } })).not.toMatchObject({ id })
  },
)
