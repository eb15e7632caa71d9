import { expect, test } from 'vitest'
import { UNREADABLE } from '../model.ts'
import { asMeant } from './written-parts.ts'

const call = (name: string, input: object) => ({ type: 'toolCall', name, arguments: input })
const says = (text: string) => ({ type: 'text', text })
const thinks = (thinking: string) => ({ type: 'thinking', thinking })
const LS = '{"name": "LS", "arguments": {"path": "."}}'
/** Stood in a file that the model has read. */
const READ = '{"name": "LS", "arguments": {"path": "/"}}'
const given = ['Read me the file.', `One\n${READ}\ntwo`]

test.each([
  ['I should greet them. </think>\n\nHello!', [thinks('I should greet them.'), says('Hello!')]],
  ['<think>Hm.</think> Hello!', null],
  ['The tag `</think>` ends it.', null],
  [`Such a call is written so:\n\`\`\`\n<tool_call>${LS}</tool_call>\n\`\`\``, null],
  [`I'll look.\n<tool_call>\n${LS}\n</tool_call>`, [says("I'll look."), call('LS', { path: '.' })]],
  [`<tool_call>${LS}</tool_call><tool_call>${LS}</tool_call>`, [call('LS', { path: '.' }), call('LS', { path: '.' })]],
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
])('%j is read as it is meant', (text, meant) => {
  const content = [says(text)] as Parameters<typeof asMeant>[0]
  if (meant) expect(asMeant(content, ['LS'], given)).toMatchObject(meant)
  else expect(asMeant(content, ['LS'], given)).toBe(content)
})
