/*
 * Feeds made-up answers to the watch piece by piece for its first verdict, then checks what is
 * kept of an echo.
 */
import { expect, test } from 'vitest'
import { EndWatch, withoutEcho } from './endless.ts'

const linesOf = (count: number) => Array.from({ length: count }, (_, number) => `${number}. I won’t do it again.\n`)

// Three hundred lines of 21 characters make 6,300, and below 12,000 no echo is looked for.
test.each([
  ['the same words', ['Well. ', ...Array(3_000).fill('And so on. ')], 'went on saying the same'],
  ['nothing but line ends', ['{', ...Array(20_000).fill('\n')], 'went on saying the same'],
  ['ever new numbers', linesOf(20_000), 'wrote more than it can keep in mind'],
  ['three hundred lines, as it was asked', Array(300).fill('I won’t do it again.\n'), undefined],
  ['a long list', linesOf(2_000), undefined],
])('an answer of %s is judged', (_, pieces, verdict) => {
  const watch = new EndWatch(32_000)
  expect(pieces.map(piece => watch.take(piece)).find(Boolean)).toBe(verdict)
})

test.each([
  ['an empty map', '0,0,0,0,0,0,0,0\\n', undefined],
  ['nothing but line ends', '\\n'.repeat(9), 'went on saying the same'],
  ['the same words without an end', '0,0,0,0,0,0,0,0\\n'.repeat(3), 'went on saying the same'],
])('a call that writes %s is judged', (_, piece, verdict) => {
  const watch = new EndWatch(128_000)
  // The map comes to 1,250 × 17 = 21,250 characters, more than a blank may run but under a call's
  // 50,000; three times that is over.
  expect(Array.from({ length: 1_250 }, () => watch.take(piece, true)).find(Boolean)).toBe(verdict)
})

test('an echo goes back to the model once', () => {
  // “Well. ” and the echo both end in “. ”, so the repeat is traced back to that full stop and cut
  // before the next.
  expect(withoutEcho(`Well. ${'And so on. '.repeat(3_000)}`)).toBe('Well. And so on…')
  const list = linesOf(2_000).join('')
  expect(withoutEcho(list)).toBe(list)
})
