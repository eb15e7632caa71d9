/*
 * Holds the cost of Markdown in a chat within bounds. Repeated fragments, long code and an uneven
 * table go through MDContent and are judged by CPU time, element counts or coloured blocks; the
 * last test asks isTooDense and beforeTooMany directly, so that their limits leave ordinary long
 * texts formatted.
 */
import { cleanup, waitFor } from '@testing-library/react'
import { expect, test } from 'vitest'
import { showInChat } from '../shown-chat.fixture.tsx'
import { beforeTooMany, isTooDense } from './dense-text.ts'
import { markdownPieces } from './markdown-pieces.ts'
import { MDContent } from './md-content.tsx'

test.each(['*_', 'a\n=\n', '-  ', '> ', '>\n\n1. - ', '```\n', '>> a\n\n', '<div>\n\n', 'a\n', '[1]:', '[1]: a/b\n\n'])(
  'a reply of %j over and over freezes nothing',
  async unit => {
    const text = unit.repeat(80_000 / unit.length)
    // Texts found too slow are remembered in the module, which cleanup leaves alone, so a second
    // opening may take another path.
    for (const _opening of [1, 2]) {
      const began = process.cpuUsage()
      const { view } = await showInChat(<MDContent said text={`**Before.**\n\n${text}`} />)
      // In microseconds: eight seconds of user time.
      expect(process.cpuUsage(began).user).toBeLessThan(8_000_000)
      expect(view.container.textContent).toContain(unit.trim())
      expect(view.container.querySelectorAll('.markdown *').length).toBeLessThan(12_000)
      cleanup()
    }
  },
)

test('code is coloured, but not a long page of data that the window would wait for', async () => {
  const code = (lines: number) => `\`\`\`json\n${'{"tea": [1, "green"]},\n'.repeat(lines)}\`\`\``
  const { view } = await showInChat(<MDContent said text={`${code(10)}\n\n${code(3000)}`} />)
  const coloured = () => [...view.container.querySelectorAll('code')].map(block => block.childElementCount > 0)
  // The long block has 69,000 characters, above the 30,000 that are coloured. The grammars load on
  // demand, hence the wait.
  await waitFor(() => expect(coloured()).toEqual([true, false]))
})

test('one long row of a table makes no other long', async () => {
  const { view } = await showInChat(<MDContent text={`|a|\n|-|\n${'|'.repeat(100)}\n${'|b|\n'.repeat(100)}`} />)
  // One heading, 99 cells and 100 single ones make 200; rows filled up to the longest would need
  // about 10,000.
  expect(view.container.querySelectorAll('th, td').length).toBeLessThan(300)
})

test('what people and companions write is formatted, however long', () => {
  const list = '- **One** _two_ `three` snake_case_name\n'.repeat(1000)
  const table = `| a | b |\n| --- | --- |\n${'| **a** | *b* |\n'.repeat(1000)}`
  const code = `\`\`\`\n${'a * b ** c_d\n---\n'.repeat(1000)}\`\`\``
  const log = 'SOME_LONG_NAME=other_name\n'.repeat(1000)
  for (const text of [list, table, code, log, `${'* '.repeat(30)}\n\nWords.`]) expect(isTooDense(text)).toBe(false)
  // 2,000 blank lines and two fences count as 2,002 blocks, below the limit of 2,500.
  const { pieces } = markdownPieces(`${'A few words about bees, in a paragraph of their own.\n\n'.repeat(2000)}${code}`)
  expect(beforeTooMany(pieces)).toBe(pieces.length)
})
