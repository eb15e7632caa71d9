/*
 * Takes pieces out of short texts or replaces them, and compares the whole result, so that a lost,
 * doubled or converted line break beside the piece shows.
 */
import { expect, test } from 'vitest'
import { withReplaced } from './replace-text.ts'

test.each([
  ['- milk\n- tea\n- figs', '- tea', '', '- milk\n- figs'],
  ['- milk\r\n- tea\r\n- figs', '- tea', '', '- milk\r\n- figs'],
  ['- milk\n- Leo’s tea\n- figs', "- Leo's tea", '', '- milk\n- figs'],
  ['- milk\n- tea\n\nBring a bag.', '- tea\n', '', '- milk\n\nBring a bag.'],
  ['- milk\r\n- tea\r\n- figs', '\n- tea\n', '', '- milk\r\n- figs'],
  ['# List\n\n- tea\n- figs', '\n- tea', '', '# List\n\n- figs'],
  ['Milk.\n\nTea.', '\n\n', ' ', 'Milk. Tea.'],
  ['Green tea\n- tea time', ' tea\n', '\n', 'Green\n- tea time'],
  ['- milk\n- tea\n- figs', '- tea\n', '- mate', '- milk\n- mate\n- figs'],
  ['Milk.\n\nTea.\n\nFigs.', 'Tea.\n\n', 'Mate.', 'Milk.\n\nMate.\n\nFigs.'],
])('in %j what stands around %j stays for %j', async (text, old, next, changed) => {
  // For “- mate” in place of “- tea\n” the break is added again; “- tea” alone, taken out, needs a
  // second pass for its break.
  expect(await withReplaced(text, old, next)).toBe(changed)
})

test('of two equal lines none is taken out, also where the second ends the text', async () => {
  const week = '## Monday\n- gym\n## Tuesday\n- gym'
  // “- gym” with a break behind it stands there once, so the search without the break has to come
  // first and fail.
  await expect(withReplaced(week, '- gym', '')).rejects.toThrow('stands there 2 times')
  expect(await withReplaced(week, '## Tuesday\n- gym', '')).toBe('## Monday\n- gym\n')
})
