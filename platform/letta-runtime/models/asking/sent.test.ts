// What a provider would refuse, or misread, in every later request of the chat.
import { expect, test } from 'vitest'
import { answered, said } from '../../store/store.fixture.ts'
import type { StoredMessage } from '../../store/store.ts'
import { isNearby } from '../connections/endpoint.ts'
import { failureOf } from './refusals.ts'
import { plainCallId, sentMessages } from './sent-messages.ts'
import { sentTools } from './sent-tools.ts'

/**
 * `as const` keeps `type` a literal, so that the parts fit the union that a stored message takes.
 */
const text = (text: string) => ({ type: 'text', text }) as const
const call = (id: string, name = 'Read') => ({ type: 'toolCall', id, name, arguments: {} }) as const
/**
 * Each result is marked as failed, so these tests look at order, ids and texts, not at how
 * `isError` is settled.
 */
const result = (toolCallId: string, said: string): StoredMessage => ({
  id: `result-${toolCallId}`,
  role: 'toolResult',
  toolCallId,
  toolName: 'Read',
  content: [text(said)],
  isError: true,
  timestamp: 3,
})
/**
 * A chat that begins with the person's "Hi", which is why the tests slice off the first message.
 * `isOwn` holds for all its answers alike, and the reader takes tools and sees each picture.
 */
const sent = (isOwn: boolean, ...messages: StoredMessage[]) =>
  sentMessages([said('Hi'), ...messages], { isOwn: () => isOwn, takesTools: true, sees: () => true })

// Results are stored as c, a, b and must come out as a, b, c, since `sentMessages` puts a
// placeholder behind the answer for each call and fills it later. The blank result of c becomes
// "(no output)". In the name, each of the signs `.<||>` turns into one underscore.
test.each([true, false])('calls have names that are taken, and results their order and a text (own: %s)', isOwn => {
  const calls = answered('calls', [call('a', 'functions.Read<|channel|>'), call('b'), call('c')])
  expect(sent(isOwn, calls, result('c', ''), result('a', 'first'), result('b', 'second')).slice(1)).toMatchObject([
    { content: [{ name: 'functions_Read__channel__' }, { name: 'Read' }, { name: 'Read' }] },
    ...['first', 'second', '(no output)'].map(said => ({ content: [text(said)] })),
  ])
})

// The first result of a call replaces the placeholder's text, and a later one is added to it,
// whichever of the two is the real one. The ids stay "a" and "b" because the answer is the model's
// own; another's would go through `plainCallId`.
test('a call has one result, also when another computer closed it off before it had ended', () => {
  const calls = answered('calls', [call('a'), call('b')])
  const results = [result('a', 'A'), result('a', 'Closed.'), result('b', 'Closed.'), result('b', 'B')]
  expect(sent(true, calls, ...results).slice(2)).toMatchObject([
    { toolCallId: 'a', content: [text('A'), text('Closed.')] },
    { toolCallId: 'b', content: [text('Closed.'), text('B')] },
  ])
})

// The placeholders stand behind "calls" before "late" is reached. The result of a, stored last of
// all, still lands in its place, because the map leads to the very object that was already pushed.
// Nothing comes for c, so it keeps "(no result)".
test('each call has a result behind it, also when a laptop woke in between and wrote down what it had answered', () => {
  const calls = answered('calls', [call('a'), call('b'), call('c')])
  const late = answered('late', [text('Good night.')])
  expect(sent(true, calls, result('b', 'B'), late, said('Well?'), result('a', 'A'))).toMatchObject([
    ...[{ role: 'user' }, { id: 'calls' }],
    ...['A', 'B', '(no result)'].map(said => ({ role: 'toolResult', content: [text(said)] })),
    ...[{ id: 'late' }, { role: 'user' }],
  ])
})

test('the person and the model take turns, also after a blank answer and in a restored chat', () => {
  // Reasoning and a line break say nothing, so the answer is left out. "Hi" and "Well?" would then
  // be two messages of the person in a row, and `say` joins them into one, with the time of the
  // second between them.
  const blank = answered('blank', [{ type: 'thinking', thinking: 'Hm.' }, text('\n')])
  expect(sent(true, blank, said('Well?'))).toMatchObject([{ content: expect.stringMatching(/Hi\n.*\nWell\?$/) }])
  // Three answers in a row become one. When call b arrives, the result of a is still open, so
  // `addAnswer` looks past it, finds the answer with the words and adds the call there. The
  // results then follow in the order of the calls.
  const restored = [answered('words', [text('One moment.')]), answered('1', [call('a')]), answered('2', [call('b')])]
  expect(sent(false, ...restored, result('a', 'A'), result('b', 'B')).slice(1)).toMatchObject([
    { content: [text('One moment.'), { id: plainCallId('a') }, { id: plainCallId('b') }] },
    { toolCallId: plainCallId('a') },
    { toolCallId: plainCallId('b') },
  ])
  // Joining must only touch the copy that `sentAnswer` made. If it pushed into the stored answer,
  // the chat itself would grow with each request.
  expect(restored[0]!.content).toHaveLength(1)
})

// The reminder goes into the first message of the person after the last built-in answer, between
// the time and the words.
test('a model that takes over from the built-in one hears once that it is another', () => {
  const chat = [{ ...answered('1', [text('I can’t converse.')]), api: 'built-in' }, said('Who are you?')]
  const asked = sent(false, ...chat)
  expect(asked.at(-1)!.content).toMatch(/isn’t true of you.*\nWho are you\?$/)
  // The longer chat must begin with just what was sent before, reminder included, or the
  // provider's cache of the beginning is lost. "Oh!" comes later and doesn't get the reminder
  // again.
  expect(sent(false, ...chat, answered('2', [text('Wren.')]), said('Oh!')).map(({ content }) => content)).toEqual([
    ...asked.map(({ content }) => content),
    [text('Wren.')],
    expect.not.stringContaining('true of you'),
  ])
})

test('tools go in one order, each as one record whose lists say what they hold', () => {
  // `byId` is one form at the top: its `ids` moves into the common properties, while its
  // `required` is dropped, since it holds for that form alone.
  const byId = { properties: { ids: { anyOf: [{ type: 'array' }, { type: 'null' }] } }, required: ['ids'] }
  // Here `oneOf` is also the name of an argument, which must survive although the keyword goes.
  // Its `default` looks like a list without `items`, but is a value and no schema, so it stays as
  // it is.
  const parameters = { oneOf: [byId], properties: { oneOf: { type: ['array', 'null'], default: { type: 'array' } } } }
  const tools = [
    { name: 'search', description: '', parameters },
    { name: 'Read', description: '', parameters: {} },
  ]
  // "Read" comes before "search", as capitals sort before small letters.
  expect(sentTools(tools).map(tool => tool.parameters)).toEqual([
    { type: 'object', properties: {} },
    {
      type: 'object',
      properties: {
        ids: { anyOf: [{ type: 'array', items: {} }, { type: 'null' }] },
        oneOf: { type: ['array', 'null'], default: { type: 'array' }, items: {} },
      },
    },
  ])
})

test('for a server that can’t read every rule, tools are described in plain words', () => {
  const date = { type: 'string', pattern: '\\d+', maxLength: 5_000, description: 'A day' }
  // Each argument tries one rule of `plain`: a form that may be null, a definition that holds
  // itself, a list of types, no type at all, a type known only by `items`, an open record, forms
  // that differ only in what they require, and forms whose fields are put together.
  const parameters = {
    properties: {
      when: { anyOf: [{ type: 'null' }, date], description: 'From' },
      of: { $ref: '#/$defs/place' },
      kind: { type: ['string', 'null'], enum: ['a', 'b'] },
      size: { description: 'Any' },
      ids: { items: { type: 'integer', exclusiveMinimum: 0 } },
      fields: { type: 'object', additionalProperties: { type: 'string' } },
      by: { properties: { id: {}, url: {} }, anyOf: [{ required: ['id'] }, { required: ['url'] }] },
      to: {
        oneOf: [{ properties: { kind: { const: 'page' } } }, { properties: { kind: { const: 'site' }, url: {} } }],
      },
    },
    required: ['when'],
    additionalProperties: false,
    $defs: { place: { properties: { in: { $ref: '#/$defs/place' }, or: { $ref: '#/$defs/place' } } } },
  }
  const [tool] = sentTools([{ name: 'search', description: '', parameters }], true)
  const any = { type: 'string' }
  // The outer description "From" wins over "A day" of the form within. In `to`, the two `const`
  // values join into one `enum`. `by` loses `required`, since neither field is needed in both
  // forms.
  expect(tool!.parameters).toEqual({
    type: 'object',
    properties: {
      when: { type: 'string', description: 'From' },
      of: { type: 'object', properties: { in: { type: 'object' }, or: { type: 'object' } } },
      kind: { type: 'string', enum: ['a', 'b'] },
      size: { type: 'string', description: 'Any' },
      ids: { type: 'array', items: { type: 'integer' } },
      // Whatever there is; "properties: {}" would let a server's grammar take nothing at all.
      fields: { type: 'object' },
      by: { type: 'object', properties: { id: any, url: any } },
      to: { type: 'object', properties: { kind: { type: 'string', enum: ['page', 'site'] }, url: any } },
    },
    required: ['when'],
  })

  // As of filters: a project has issues, and an issue its project.
  const names = Array.from({ length: 12 }, (_, index) => `filter${index}`)
  // Each of the 12 definitions names all 12. One level written out makes 12 × 12 = 144 inner
  // fields; a second would make 12 × 11 × 12 = 1,584, far over twice the original length, so
  // `inPlainWords` stops at the first.
  const properties = Object.fromEntries(names.map(name => [name, { $ref: `#/$defs/${name}` }]))
  const $defs = Object.fromEntries(names.map(name => [name, { properties }]))
  const [finding] = sentTools([{ name: 'find', description: '', parameters: { properties, $defs } }], true)
  expect(finding!.parameters).toMatchObject({
    properties: { filter0: { properties: { filter1: { type: 'object' } } } },
  })
  expect(JSON.stringify(finding).length).toBeLessThan(2 * JSON.stringify({ properties, $defs }).length)
})

// The wait is read from the message and given in ms: 7m12s is 432 s, so 432,000. A limit per day
// isn't tried again, even though it names a time.
test.each([
  [429, 'You exceeded your current quota. Please retry in 23.5s.', true, 23_500],
  [429, 'Limit 200 requests per day. Please try again in 7m12s.', false, 432_000],
  [400, 'Failed to call a function. Please adjust your prompt.', true, undefined],
  [undefined, 'Failed to parse tool call: Unexpected end of content', true, undefined],
])('a refusal (%s, %s) is followed by another try when that may help: %s', (status, message, retryable, retryAfter) => {
  // The error sits in a list here, and `failureOf` has to find it there too.
  const body = JSON.stringify([{ error: { message } }])
  const endpoint = { name: 'gemini', title: 'Gemini', vendor: undefined, address: '', key: async () => undefined }
  expect(failureOf({ ...(status && { status }), body }, endpoint, undefined)).toMatchObject({ retryable, retryAfter })
})

// `Wire` picks its patient fetch by this answer. The last address has "home" in its name and is
// still a public one.
test.each([
  ['http://localhost:11434', true],
  ['http://192.168.178.20:1234/v1', true],
  ['http://pc.fritz.box:11434', true],
  ['https://api.groq.com/openai/v1', false],
  ['https://models.home.example.com', false],
])('%s is at home: %s', (address, isHome) => expect(isNearby(address)).toBe(isHome))
