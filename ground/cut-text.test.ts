/*
 * Checks that a cut counts UTF-16 units yet never splits what is read as one character.
 */
import { expect, test } from 'vitest'
import { cutText } from './cut-text.ts'

test.each([
  ['short', 9, 'short'],
  ['words', 3, 'wor'],
  ['ab👩‍👩‍👧cd', 5, 'ab'],
  ['ab👩‍👩‍👧cd', 10, 'ab👩‍👩‍👧'],
  [`${'x'.repeat(999)}e\u0301!`, 1000, 'x'.repeat(999)],
  ['नमस्ते', 4, 'नम'],
])('%j cut to %i', (text, length, cut) => {
  expect(cutText(text, length)).toBe(cut)
})
