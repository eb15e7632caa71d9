/*
 * Checks that cutting Markdown into pieces changes nothing that a reader sees. Sample blocks are
 * joined, cut by markdownPieces and rendered piece by piece with the chat's own plugins, and the
 * result is compared with the whole text rendered at once. The last test uses the same rendering
 * to pin down single rules of the dialect.
 */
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
  '```py\ndef f():\n    ```\n    f()\n    ```\n\nf()\n```',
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
    // A fixed seed draws the same texts in each run, so a failure can be repeated. The first draw
    // is 7 * 48271 = 337897, and 337897 % 22 = 21 picks the last block.
    seed = (seed * 48271) % 2147483647
    return BLOCKS[seed % BLOCKS.length]!
  }
  let cuts = 0
  for (let round = 0; round < 100; round++) {
    const text = [any(), any(), any(), any()].join('\n\n')
    // With 0 no piece is too short, so each possible cut is made.
    const { pieces } = markdownPieces(text, 0)
    expect(pieces.join('')).toBe(text)
    expect(pieces.map(shown).join(''), text).toBe(shown(text))
    cuts += pieces.length - 1
  }
  // Uncut texts would pass the comparison above without testing anything.
  expect(cuts).toBeGreaterThan(100)
})

test.each([
  ['a footnote', 'So it is[^1].\n\nMore.\n\n[^1]: In the paper.'],
  ['a comment over blank lines', 'Before.\n\n<!-- one\n\ntwo -->\n\nAfter.'],
])('%s is read with the whole text', (_, text) => {
  // The footnote is found before any cutting; the comment stops the search for cuts, and the rest
  // stays together.
  expect(markdownPieces(text, 0).pieces.map(shown).join('')).toBe(shown(text))
})

test('a text that grows keeps its first pieces, and an open code block is known', () => {
  // 2,100 characters of words exceed the usual minimum of 1,500, so the fence begins a second
  // piece.
  const before = `${'Words. '.repeat(300)}\n\n\`\`\`js\nconst a = 1\n`
  const { pieces, open } = markdownPieces(before)
  expect([pieces.length, open]).toEqual([2, true])
  const after = markdownPieces(`${before}const b = 2\n\`\`\`\n\nDone.`)
  // An unchanged first piece needn't be formatted again while the text grows.
  expect([after.pieces[0], after.open]).toEqual([pieces[0], false])
})

test.each([
  ['**「東京」**は…これは**重要！**です', '<strong>「東京」</strong>は…これは<strong>重要！</strong>です'],
  ['詳しくは https://example.org/a。次に', '<a href="https://example.org/a">https://example.org/a</a>。次に'],
  ['[名前。](https://example.org/名前。)', '<a href="https://example.org/%E5%90%8D%E5%89%8D%E3%80%82">名前。</a>'],
  ['- שלום\n- Hello', '<ul dir="rtl"><li dir="auto">שלום</li><li dir="auto">Hello</li></ul>'],
  ['> one\n>\n> שתיים', '<p dir="auto">one</p><p dir="auto">שתיים</p>'],
  ['| a |\n|---|\n| 1<br>2 <b>3</b> |', '<td dir="auto">1<br/>\n2 &lt;b&gt;3&lt;/b&gt;</td>'],
  ['One<br>two', 'One&lt;br&gt;two'],
])('%j reads as it is meant', (text, html) => {
  // Only a part is compared, since the blocks around it bring tags of their own.
  expect(shown(text)).toContain(html)
})
