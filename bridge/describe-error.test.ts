import { expect, test } from 'vitest'
import { describeError } from './describe-error.ts'

const nested = (levels: number): unknown => (levels === 0 ? 'deep' : { error: nested(levels - 1) })

test.each([
  [new Error('  Plain words. '), 'Plain words.'],
  [new Error('HTTP 402: {"error":{"code":7,"message":" Out of credit. "}}'), 'Out of credit.'],
  [new Error('502 {"detail":"upstream said {\\"message\\":\\"Try later.\\"}"}'), 'Try later.'],
  [new Error('Odd {"code":7}'), 'Odd {"code":7}'],
  [new Error('Odd {"error":null,"message":"not looked at"}'), 'Odd {"error":null,"message":"not looked at"}'],
  [new Error('A list ["a","b"]'), 'A list ["a","b"]'],
  [new Error('Braces {that are} no JSON'), 'Braces {that are} no JSON'],
  [new Error(JSON.stringify(nested(7))), 'deep'],
  [new Error(JSON.stringify(nested(8))), JSON.stringify(nested(8))],
  [new Error(' '), 'Something went wrong.'],
  ['a text', 'a text'],
  [42, '42'],
  [undefined, 'Something went wrong.'],
  [Object.create(null), 'Something went wrong.'],
])('%s', (failure, sentence) => {
  expect(describeError(failure)).toBe(sentence)
})
