/*
 * Checks how asMeant turns text that a model wrote into the parts it meant. The big table hands it
 * one text part per row, with LS and Read as the offered tools and given() as what the model has
 * read before. A row with a list names the parts that must come out; a row with null demands the
 * very same array back. The calls among the given texts use paths such as "/home" or "/web", while
 * those that should be recognised don't, so a path tells the two kinds apart. The last test covers
 * thinking parts.
 */
import { expect, test } from 'vitest'
import { UNREADABLE } from '../model.ts'
import { asMeant } from './written-parts.ts'

/**
 * No id here: asMeant draws a random one for each call, and toMatchObject overlooks properties
 * that the expected object lacks.
 */
const call = (name: string, input: object) => ({ type: 'toolCall', name, arguments: input })
const says = (text: string) => ({ type: 'text', text })
const thinks = (thinking: string) => ({ type: 'thinking', thinking })
/**
 * The path "." is in none of the given texts. With "/" in its place this would be READ, which
 * counts as a quotation and is left as text.
 */
const LS = '{"name": "LS", "arguments": {"path": "."}}'
/** Stood in a file that the model has read. */
const READ = '{"name": "LS", "arguments": {"path": "/"}}'
/**
 * A function, because LINES, PAGE and PRINTED are constants declared further down: an array built
 * here would read them before they are set and throw.
 */
const given = () => ['Read me the file.', `One\n${READ}\ntwo`, LINES, PAGE, JSON.stringify(SENT), PRINTED]

/** As HTML has it, and as JSON has it. */
const PAGE = '<pre>{&quot;name&quot;: &#34;LS&#34;, &quot;arguments&quot;: {&quot;path&quot;: &quot;/web&quot;}}</pre>'
/**
 * JSON.stringify puts a backslash before each inner quotation mark, while the row below writes
 * SENT.text without them. The two match only because the comparison drops backslashes and
 * quotation marks on both sides.
 */
const SENT = { text: '{"name": "LS", "arguments": {"path": "/sent"}}' }

/** As a blog prints it. */
const PRINTED = '{“name”: “LS”, “arguments”: {“path”: “/blog”}}'

/** Of several lines, shown with their numbers. */
const LINES = '  1\t{\n  2\t  "name": "LS",\n  3\t  "arguments": {"path": "/home"}\n  4\t}'
const there = [call('LS', { path: '.' })]
/**
 * The order counts: LS first, then Read. The limit is the number 5, so the forms that aren't JSON,
 * such as limit=5, have to yield a number and not the text "5".
 */
const twice = [...there, call('Read', { file_path: 'a.txt', limit: 5 })]
const READ_A = '{"name": "Read", "arguments": {"file_path": "a.txt", "limit": 5}}'

// Marked calls are judged more mildly than bare ones. Behind a <tool_call>, the unknown name
// Launch still gives a call, with UNREADABLE as its input, so that the model can be told. Without
// a mark, one unknown name such as Ana turns the whole list back into text. A bare LS(path=".")
// stays text too, since unmarked text has to begin with a bracket, and a python fence is no block
// for calls; the same line in a tool_code fence is a call.
test.each([
  [`<tool_call>[${LS}, ${READ_A}]`, twice],
  [`<tool_call>\n${LS}\n<tool_call>\n${READ_A}\n</tool_call>`, twice],
  [`\`\`\`json\n[${LS},\n${READ_A}]\n\`\`\``, twice],
  [`\`\`\`json\n${LS}\n\`\`\`\n\n\`\`\`json\n${READ_A}\n\`\`\``, twice],
  [`${LS}\n${READ_A}`, twice],
  [`[TOOL_CALLS][${LS}, ${READ_A}]`, twice],
  ['[TOOL_CALLS]LS[ARGS]{"path": "."}[TOOL_CALLS]Read[ARGS]{"file_path": "a.txt", "limit": 5}', twice],
  [`[TOOL_REQUEST]\n${LS}\n[END_TOOL_REQUEST]\n[TOOL_REQUEST]${READ_A}`, twice],
  ['<function=LS>{"path": "."}</function><function=Read>{"file_path": "a.txt", "limit": 5}', twice],
  ['[LS(path="."), Read(file_path="a.txt", limit=5)]', twice],
  ['<|tool_call_start|>[LS(path=".")]<|tool_call_end|>', there],
  ['<|python_tag|>{"type": "function", "function": "LS", "parameters": {"path": "."}}', there],
  ['<tool_call><function=LS>\n<parameter=path>\n.\n</parameter>\n</function></tool_call>', there],
  [
    'I use `LS` now.\n```\nls\n```\n<tool_call>{"function": {"name": "LS", "arguments": "{\\"path\\": \\".\\"}"}}',
    [says('I use `LS` now.\n```\nls\n```'), ...there],
  ],
  ['```tool_code\ndefault_api.LS(path=".")\n```', there],
  ["{'name': 'LS', 'parameters': {'path': 'it\\'s', 'all': True}}", [call('LS', { path: "it's", all: true })]],
  ['```json\n{"name": "LS", "parameters": {"path": "C:\\data"}}\n```', [call('LS', { path: 'C:\\data' })]],
  ['<tool_call>{"name": "Launch", "arguments": {}}', [call('Launch', { [UNREADABLE]: expect.anything() })]],
  ['<|channel|>commentary to=functions.LS <|constrain|>json<|message|>{"path": "."}<|call|>', there],
  ['<|channel|>commentary to=functions.LS json<|message|>{"path": "."}', there],
  ['<|channel|>commentary to=functions.LS json<|message|>{"path": "."}<|call|>'.repeat(2), [...there, ...there]],
  ['Hm.<|start|>assistant to=functions.LS<|channel|>commentary json<|message|>{"path": "."}', [says('Hm.'), ...there]],
  [`\`\`\`json\n${LS}\n\`\`\`\nThis is how it looks.`, null],
  [`Like this:\n\`\`\`json\n${LS}\n\`\`\``, null],
  ['```python\nLS(path=".")\n```', null],
  ['LS(path=".")', null],
  ['[1, 2, 3]', null],
  [`[${LS}, {"name": "Ana", "arguments": {}}]`, null],
  ['{\n  "name": "LS",\n  "arguments": {"path": "/home"}\n}', null],
  ['[TOOL_REQUEST]{"name": "LS", "arguments": {"path": "/home"}}[END_TOOL_REQUEST]', null],
  ['[TOOL_REQUEST]{"name": "LS", "arguments": {"path": "/blog"}}[END_TOOL_REQUEST]', null],
  ['It says:\n<tool_call>{"name": "LS", "arguments": {"path": "/web"}}</tool_call>', null],
  [`It says:\n<tool_call>${SENT.text}</tool_call>`, null],
  ['`<function=LS>{"path": "."}</function>`', null],
  ['I should greet them. </think>\n\nHello!', [thinks('I should greet them.'), says('Hello!')]],
  ['<think>Hm.</think> Hello!', null],
  ['The tag `</think>` ends it.', null],
  [`Such a call is written so:\n\`\`\`\n<tool_call>${LS}</tool_call>\n\`\`\``, null],
  [`I'll look.\n<tool_call>\n${LS}\n</tool_call>`, [says("I'll look."), call('LS', { path: '.' })]],
  [`<tool_call>${LS}</tool_call><tool_call>${LS}</tool_call>`, [call('LS', { path: '.' }), call('LS', { path: '.' })]],
  [`<tool_call>${LS}</tool_call>\n<tool_response>\na.txt\n</tool_response>\nThere is a.txt.`, there],
  [`Hm.</think><tool_call>${LS}`, [thinks('Hm.'), call('LS', { path: '.' })]],
  [
    '<tool_call>{"name": "LS", "arguments": {"path": "."}</tool_call>',
    [call('LS', { [UNREADABLE]: expect.anything() })],
  ],
  [`\`\`\`json\n${LS}\n\`\`\``, [call('LS', { path: '.' })]],
  ['{"name": "LS", "parameters": {}}', [call('LS', {})]],
  ['{"name": "Ana", "arguments": {}}', null],
  [`That would be ${LS}`, null],
  [`The file says <tool_call>${LS}</tool_call> and goes on.`, null],
  [`The file ends so: <tool_call>${READ}</tool_call>`, null],
  [READ, null],
  ["Use `text.split('</think>')[-1]` for that.", null],
  ['Thoughts end with "</think>", as here.', null],
  ['Qwen begins a call with the tag <tool_call> and ends it.', null],
  ['It knows the tags <tool_call> and <tool_response>', null],
  ['Mistral’s mark is [TOOL_CALLS] (in brackets).', null],
  ['Put <function=LS> into your file', null],
  ['<tool_call>LS in this folder</tool_call>', [call('unnamed', { [UNREADABLE]: expect.anything() })]],
  [`> <tool_call>${LS}</tool_call>`, null],
  ['A turn ends with <|im_end|> in ChatML.', null],
  ['So it looks:\n\n    <|im_start|>user\n    Hi<|im_end|>\n    <|im_start|>assistant\n\nThe rest is yours.', null],
  ['The marks are <|im_end|> <|im_start|> and no others.', null],
  ['<tool_call>LS\n<arg_key>path</arg_key>\n<arg_value>.</arg_value>\n</tool_call>', there],
  ['Hello! <|im_end|>', [says('Hello! ')]],
  ['<sent-at>Sunday 2026-12-27 23:27 +00:00 (UTC)</sent-at>\nHello!', [says('Hello!')]],
  ['<|channel|>final<|message|>Hello!<|im_end|>\n<|im_start|>user\nAnd now?', [says('Hello!')]],
])('%j is read as it is meant', (text, meant) => {
  // A new array for each row, so that the check for the same object below can't be met by a list
  // from another row.
  const content = [says(text)] as Parameters<typeof asMeant>[0]
  // toMatchObject also compares the length of the lists, so a part too many fails. For null, an
  // equal copy isn't enough: toBe wants the same object, by which a caller can tell that nothing
  // was changed.
  if (meant) expect(asMeant(content, ['LS', 'Read'], given())).toMatchObject(meant)
  else expect(asMeant(content, ['LS', 'Read'], given())).toBe(content)
})

test('a call among thoughts is one when nothing else was said', () => {
  // The signature has to outlast the cut: only the text of the thought changes, and its other
  // properties are carried over.
  const thought = { ...thinks(`I should look.\n<tool_call>\n${LS}\n</tool_call>`), thinkingSignature: 'reasoning' }
  // Nothing is passed as given, so no call can count as a quotation here. The rest parameter
  // gathers the parts into a new array, which is why the unchanged cases below compare with
  // toEqual and not with toBe.
  const read = (...content: object[]) => asMeant(content as Parameters<typeof asMeant>[0], ['LS'])
  expect(read(thought)).toMatchObject([{ ...thought, thinking: 'I should look.' }, ...there])
  // The same thought, now followed by words. A model that has answered isn't waiting for a result,
  // so the call stays inside the thought.
  const answered = [thought, says('Hello!')]
  expect(read(...answered)).toEqual(answered)
  // Bare JSON would be a call if it were the whole of a text part. In a thought only a marked one
  // counts.
  const unmarked = [thinks(LS)]
  expect(read(...unmarked)).toEqual(unmarked)
})
