import { renderToStaticMarkup } from 'react-dom/server'
import Markdown from 'react-markdown'
import { expect, test } from 'vitest'
import { remarkPlugins } from './markdown-dialect.ts'
import { markdownPieces } from './markdown-pieces.ts'

const BLOCKS = [
  'A paragraph\nof two lines.',
  '## A heading',
  'Set\n---',
  '- one\n- two\n\n- three\n\n  with more',
  '1. first\n\n2. second',
  '- item\n\n      code in it',
  '- with code\n\n  ```\n  a\n\n  b\n  ```',
  '- never closed\n\n  ```\n  a',
  '- ```js\n  a\n\n  b\n  ```',
  '```js\nconst a = 1\n\n- not a list\n```',
  '~~~\n```\n\nstill code\n~~~',
  '   ```\n   indented\n\nfence\n   ```',
  '````\n```\n\n````',
  '> quote\n>\n> - more',
  '> ```\n> open',
  '| a | b |\n|---|---|\n| 1 | 2 |',
  '    four\n\n    blanks',
  '***',
  '<div>\nraw\n</div>',
  'Text right before\n```\ncode\n```\nand after',
  'a `b` ```not a fence``` c',
]

/** White space at the edges of blocks isn't seen. */
const shown = (text: string) =>
  renderToStaticMarkup(<Markdown remarkPlugins={remarkPlugins}>{text}</Markdown>)
    .replace(/>\s+</g, '><')
    .replace(/\s+<\/code>/g, '</code>')
    .trim()

test('a text cut into pieces reads as it does in one', () => {
  let seed = 7
  const any = () => {
    seed = (seed * 48271) % 2147483647
    return BLOCKS[seed % BLOCKS.length]!
  }
  let cuts = 0
  for (let round = 0; round < 100; round++) {
    const text = [any(), any(), any(), any()].join('\n\n')
    const { pieces } = markdownPieces(text, 0)
    expect(pieces.join('')).toBe(text)
    expect(pieces.map(shown).join(''), text).toBe(shown(text))
    cuts += pieces.length - 1
  }
  expect(cuts).toBeGreaterThan(100)
})

test.each([
  ['a definition', 'See [it][1].\n\nMore.\n\n[1]: https://example.org'],
  ['a comment over blank lines', 'Before.\n\n<!-- one\n\ntwo -->\n\nAfter.'],
])('%s is read with the whole text', (_, text) => {
  expect(markdownPieces(text, 0).pieces.map(shown).join('')).toBe(shown(text))
})

test('a text that grows keeps its first pieces, and an open code block is known', () => {
  const before = `${'Words. '.repeat(300)}\n\n\`\`\`js\nconst a = 1\n`
  const { pieces, open } = markdownPieces(before)
  expect([pieces.length, open]).toEqual([2, true])
  const after = markdownPieces(`${before}const b = 2\n\`\`\`\n\nDone.`)
  expect([after.pieces[0], after.open]).toEqual([pieces[0], false])
})
