/*
 * Checks which lines of a rewritten text are refused as standing for omitted ones. The tables go
 * from lines that are refused wherever an old line is gone, through lines that never are, to lines
 * that count only in a text that got shorter. The last two tests cover the count of lines and a
 * very long line.
 */
import { expect, test } from 'vitest'
import { refuseLeftOut, toldShorter } from './left-out.ts'

const refusal = (text: string, before: string) => {
  try {
    refuseLeftOut(text, before)
  } catch (error) {
    return (error as Error).message
  }
  return null
}

test.each([
  '… (rest unchanged)',
  '… (Rest wie bisher)',
  '...rest unchanged',
  '...(unchanged)',
  '[The rest is unchanged]',
  '_(rest unchanged)_',
  '<rest of the note unchanged>',
  '[The rest of the letter, as before]',
  '<!-- ... -->',
  '  // ...existing code...',
  '  {/* ... existing code ... */}',
  '// rest of the code remains the same',
  '# ... other settings',
  '...existing notes...',
  '- ...',
  '[Rest as before]',
  '(The rest of the letter stays the same.)',
  'Robin likes mate. (rest as before)',
  '// Other functions stay the same',
  '/* existing styles */',
  '## Ingredients (unchanged)',
])('“%s” stands for lines, and only where some are gone', line => {
  // Four lines against two: the text isn't shorter, so the line has to be caught by the sure marks
  // alone.
  const text = `New\nand longer\n${line}\nlast`
  expect(refusal(text, 'Old\nlast')).toContain(`Nothing was replaced: write out what “${line.trim()}” stands for.`)
  // Only the tags above the note are gone, and those don't count as lost.
  expect(refusal(text, '---\ntags: [home]\n---\n\nNew\nlast')).toBeNull()
  // “Old” is gone, but the line stood there before, so it replaces nothing.
  expect(refusal(text, `Old\n${line}`)).toBeNull()
})

test.each([
  '…and then it rained.',
  '……我不知道。',
  'To be continued …',
  '  ...options,',
  '  ...rest,',
  '  ...(isNew && { id }),',
  '    ...',
  '["a", "b"]',
  '.../src/main.ts',
  '// Leaves the text unchanged.',
  '## The rest of the text',
  '- [ ] Send the rest of the invoices',
  '[The rest of the story](story.md)',
  '(Original recipe by Grandma, same as last year)',
  'Dinner is at 7. (Same place as last year)',
  'Squats, 3 × 10. (Rest 60 s)',
  '/** Telegram shows a text as it is. */',
])('“%s” stands for itself', line => {
  // One line against two, both gone: here the looser mark is tried too, and still mustn't match.
  expect(refusal(line, 'Old\nlines')).toBeNull()
})

test.each(['“… what?” she said.', '“……”', '... on User {', '...     print(x)', '           ...);'])(
  '“%s” may stand for lines where a text gets shorter',
  line => {
    expect(refusal(`New\n${line}`, 'Old\nlines')).toBeNull()
    expect(refusal(`New\n${line}`, 'Old\nlines\nlast')).toContain('write out')
  },
)

test('what stands above a note doesn’t hide that the rest of it went', () => {
  const front = '---\nname: human\ndescription: The person\n---\n\n'
  // Without their fronts it is 1 line against 3, and 2 × 1 < 3. Counted with them, 6 against 8
  // would tell nothing.
  expect(toldShorter(`${front}- Robin`, `${front}- Robin\n- Nuts!\n- Tea`)).toBe(' It had 3 lines, and has 1 now.')
})

test('a line that a model never ends holds nobody up', () => {
  expect(refusal(`... (${')'.repeat(200_000)}x`, 'Old')).toBeNull()
})
