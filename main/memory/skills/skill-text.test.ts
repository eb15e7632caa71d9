/*
 * Feeds small SKILL.md texts to the two readers and compares what they find. Front matter gives
 * the name and description; the body gives programs, secrets and setup steps. No files are
 * touched.
 */
import { expect, test } from 'vitest'
import { readFrontmatter, readSkillNeeds } from './skill-text.ts'

// Of two names the later wins, and an indented one doesn't count. A missing or empty field is
// undefined, which `toEqual` treats as absent.
test.each([
  ['---\r\nName: "PDF"\r\ndescription: \'Reads: all\'\r\n---\r\nname: no', { name: 'PDF', description: 'Reads: all' }],
  ['---\nname: a\nname: b\ndescription:\n  name: c\n---', { name: 'b' }],
  [
    '---\nname: pdf\ndescription: |-\n  Use this for PDFs:\n\n  also large ones.\nmore: 1\n---',
    { name: 'pdf', description: 'Use this for PDFs:\n\nalso large ones.' },
  ],
  ['---\ndescription: >\n  One\n  line.\nname: "a \\"b\\""\n---', { name: 'a "b"', description: 'One line.' }],
  ["---\nname: 'it's'\ndescription: Use when: asked\n---", { name: "it's", description: 'Use when: asked' }],
  ['\uFEFF---\nname: marked\n---', { name: 'marked' }],
  ['\n---\nname: late\n---', {}],
  ['---\nname: never closed', {}],
])('the front matter of %j', (text, fields) => {
  expect(readFrontmatter(text)).toEqual(fields)
})

test('programs and secrets are found in the body, each once and at most six', () => {
  // `git` is on the list of ignored names, `misuse` isn't the word `use`, `x` is too short and
  // `a.py` is a file. `Gh` comes last because names found by a verb go before those found by a
  // word like CLI.
  const text = `---\ndescription: use \`hidden\` with FRONT_KEY\n---
The \`Gh\` CLI comes late. Run \`ffmpeg\`, then use the \`jq\` CLI; uses \`git\`, misuse \`no\`, run \`x\`, run \`a.py\`.
Set OPENAI_API_KEY, A_B2_TOKEN, OPENAI_API_KEY, lower_KEY, MY_KEYS and _X_SECRET.`
  expect(readSkillNeeds(text)).toEqual({
    programs: ['ffmpeg', 'jq', 'gh'],
    secrets: ['OPENAI_API_KEY', 'A_B2_TOKEN'],
    setup: null,
  })
  const many = readSkillNeeds([...'ABCDEFGH'].map(letter => `via \`p${letter}\` ${letter}_KEY`).join('\n'))
  expect([many.programs.length, many.secrets.length]).toEqual([6, 6])
})

// In the last case each item has 600 characters. Two with their line break make 1201, past the
// limit of 1200, so the third is left out.
test.each([
  [
    '## Setup (once)\nGet it:\n\n- one\n2. two\n  more\n`code`\nProse again',
    'Get it:\n\n- one\n2. two\n  more\n`code`',
  ],
  ['Set up (once)\r\n* a\r\n### Next\r\n* b', '* a'],
  ['Installing is easy\n- no\nprerequisites:\n- yes', '- yes'],
  ['# Requirements\n# Use', null],
  [`Install\n${`- ${'x'.repeat(598)}\n`.repeat(3)}`, `- ${'x'.repeat(598)}\n`.repeat(2).trim()],
])('the setup section %#', (text, setup) => {
  expect(readSkillNeeds(text).setup).toBe(setup)
})
