/*
 * Checks how knownInput mends what a model wrote before a tool gets it: line breaks escaped twice,
 * letters broken by a null character, and arguments that are missing or unknown. Apart from Write,
 * the tools are bare objects cast to Tool, which is enough because knownInput reads just name,
 * kind, leaves and parameters. Nothing is run here: the cases compare the returned input or the
 * text of the error.
 */
import { expect, test } from 'vitest'
import { knownInput } from './arguments.ts'
import { fileTools } from './files.ts'
import type { Tool } from './tool.ts'

// Null in the second place means that the text must come back as it was. One break before a
// paragraph, heading or list entry turns all escapes of the text, unless a real line break is
// there already, as in the last row.
test.each([
  [String.raw`# List\n\n- [x] milk\n- \"figs\"\n`, '# List\n\n- [x] milk\n- "figs"\n'],
  [String.raw`# Eink\u00e4ufe\n\n- K\u00E4se \ud83e\uddc0`, '# Einkäufe\n\n- Käse 🧀'],
  [String.raw`Set the caption to Milk\nEggs`, null],
  [String.raw`Split it with text.split('\n\n'): entries end with \n\n, and lines with \n`, null],
  ['Commit with `git commit -m "Title\\n\\nBody"`', null],
  [String.raw`**One**\n\nTwo`, '**One**\n\nTwo'],
  [String.raw`C:\notes\new and $\nabla f$`, null],
  [String.raw`Robin's n8n lies in C:\tools\n8n`, null],
  [String.raw`In C "\n" ends a line, and so does \n here`, null],
  ['A line for each: `sed \'s/,/\\n/g\'`, `print("One\\nTwo")`', null],
  [String.raw`Windows ends a line with \r\n, and [^\n]+ is one`, null],
  [`Two lines,\n${String.raw`one with a\nB`}`, null],
])('of a note’s text %j the line breaks are those that were meant', (content, meant) => {
  const tool = { name: 'rewrite', kind: 'memory', parameters: { properties: { content: { type: 'string' } } } }
  expect(knownInput(tool as unknown as Tool, { content }).input).toEqual({ content: meant ?? content })
})

// For Write the ending of the path decides: .md and .txt count as notes, while a script may need
// its \n as written.
test.each([
  ['list.md', '- milk\n- eggs'],
  ['list.sh', String.raw`- milk\n- eggs`],
])('and of a file’s those of %s', (file_path, content) => {
  const write = fileTools.find(({ name }) => name === 'Write')!
  expect(knownInput(write, { file_path, content: String.raw`- milk\n- eggs` }).input).toEqual({ file_path, content })
})

test('letters that a model has spoilt are those that were meant', () => {
  const bash = { name: 'Bash', kind: 'run', parameters: { properties: { command: { type: 'string' } } } }
  // \0f6 becomes character 0xF6, “ö”, and \0DF becomes “ß”. The null before the space has no such
  // digits after it and is dropped.
  const command = 'mkdir M\0f6ller\0 Wei\0DF'
  expect(knownInput(bash as unknown as Tool, { command }).input).toEqual({ command: 'mkdir Möller Weiß' })
  const ask = { name: 'AskUserQuestion', kind: 'ask', parameters: { properties: { questions: { type: 'array' } } } }
  const questions = [{ question: 'Gr\0fcn?', options: [{ label: 'Wei\0df' }], multiSelect: false }]
  expect(knownInput(ask as unknown as Tool, { questions }).input).toEqual({
    questions: [{ question: 'Grün?', options: [{ label: 'Weiß' }], multiSelect: false }],
  })
})

test('nobody is asked about a note without its text, or with it in the wrong place', () => {
  const parameters = {
    properties: { content: { type: 'string' }, old_string: { type: 'string' } },
    required: ['content'],
    additionalProperties: false,
  }
  // With leaves “text” an unknown argument is an error too, not just left out. A client's tool
  // gets that far only because additionalProperties is false.
  const write = { name: 'obsidian_write', kind: 'client', leaves: 'text', parameters } as unknown as Tool
  expect(() => knownInput(write, { old_string: 'tea', new_string: 'mate' })).toThrow(
    'The argument “content” is missing. There is no argument “new_string”.',
  )
  // An empty text counts as given: only undefined and null are missing.
  expect(() => knownInput(write, { old_string: 'tea', new_string: 'mate', content: '' })).toThrow(
    /^There is no argument “new_string”. obsidian_write takes “content”/,
  )
})
