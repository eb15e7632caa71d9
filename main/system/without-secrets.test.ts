import { expect, test } from 'vitest'
import { redactCloudError, withoutSecrets } from './without-secrets.ts'

test.each([
  ['Authorization: bEaReR a.b~c/d== was refused', 'Authorization: Bearer [redacted] was refused'],
  ['{"access_token": "abc", "x": 1}', '{"access_token": "[redacted]", "x": 1}'],
  ['?X-Api-Key=abc&page=2', '?X-Api-Key=[redacted]&page=2'],
  ["{'clientSecret':'abc'} password = hunter2", "{'clientSecret':'[redacted]'} password = [redacted]"],
  ['https://me:p@ss@a.example:8/x@y', 'https://me:[redacted]@a.example:8/x@y'],
  ['the key sk-abcd1234 is wrong', 'the key [redacted] is wrong'],
  [`id ${'a1'.repeat(20)}.`, 'id [redacted].'],
  [
    'The task-scheduler has no-connection: a token is needed.',
    'The task-scheduler has no-connection: a token is needed.',
  ],
])('%s', (text, shown) => {
  expect(withoutSecrets(text)).toBe(shown)
})

test('a known secret is removed whatever it looks like, unless it is as short as a word', () => {
  expect(withoutSecrets('"open sesame" is not true', ['open sesame', 'true', undefined])).toBe(
    '"[redacted]" is not true',
  )
})

test('a secret that the cut would have halved is gone as a whole', () => {
  const start = 'word '.repeat(36)
  expect(redactCloudError(`${start}${'k'.repeat(64)} ${'more '.repeat(9)}`)).toBe(`${start}[redacted] more more`)
})
