/*
 * Pins into which kind `cloudErrorInfo` sorts an error and how `readWithRetry` acts on failures:
 * those that may pass are tried again after a wait, a refusal is thrown at once. Clocks from
 * fixtures replace real time, so waits can be compared as numbers or held open.
 */
import { expect, test, vi } from 'vitest'
import { HurriedClock } from '../../bridge/hurried-clock.fixture.ts'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { cloudErrorInfo, readWithRetry } from './cloud-failures.ts'

const failure = (message: string, fields: object = {}) => Object.assign(new Error(message), fields)

// A status outranks the wording: `already exists` with 503 is busy, `not found` with 409 a
// conflict. Without a status the text decides, but the 404 within 14045 doesn't count.
test.each([
  [failure('already exists', { status: 503 }), 'busy'],
  [failure('slow down', { statusCode: 429 }), 'busy'],
  [failure('The Repository changed', { status: 400 }), 'conflict'],
  [failure('not found', { status: 409 }), 'conflict'],
  [failure('got 404 back'), 'missing'],
  [failure('id 14045'), 'other'],
  [new TypeError('fetch failed'), 'unknown'],
  [failure('too slow', { name: 'TimeoutError' }), 'unknown'],
  [failure('connection not allowed', { status: 403 }), 'other'],
  [null, 'other'],
])('%s reads as %s', (error, kind) => {
  expect(cloudErrorInfo(error).kind).toBe(kind)
})

test('a read is tried six times, with growing waits or those that the service asks for', async () => {
  const clock = new HurriedClock()
  const busy = (seconds: string) => failure('busy', { status: 503, headers: new Headers({ 'retry-after': seconds }) })
  const failures = [busy('soon'), busy('5'), busy('600'), new TypeError('fetch failed'), busy('0'), busy('1')]
  const last = failures.at(-1)
  await expect(readWithRetry(() => Promise.reject(failures.shift()), { clock })).rejects.toBe(last)
  // Without a usable header the wait is 1000 doubled per attempt, also counting attempts whose
  // header set the wait: the fourth gives 8000. The 600 seconds are held to 120,000 ms, and the
  // sixth failure is thrown without waiting.
  expect(clock.waited).toEqual([1000, 5000, 120_000, 8000, 16_000])
})

test('a refusal is not tried again, and a stop ends the waiting', async () => {
  const refused = vi.fn(() => Promise.reject(failure('no', { status: 403 })))
  await expect(readWithRetry(refused)).rejects.toThrow('no')
  expect(refused).toHaveBeenCalledOnce()

  const stopper = new AbortController()
  const clock = new ManualClock()
  const reading = readWithRetry(() => Promise.reject(new TypeError('fetch failed')), { clock, signal: stopper.signal })
  // The abort has to land during the wait; this clock is never advanced, so nothing else ends it.
  await vi.waitUntil(() => clock.waits.length > 0)
  stopper.abort(new Error('stopped'))
  await expect(reading).rejects.toThrow('stopped')
})

test('a message loses its secrets before it is cut', () => {
  const { message } = cloudErrorInfo(failure(`${'word '.repeat(58)}sk-0123456789abcdef and more`))
  // The words take 290 characters and `[redacted]` 10, together 300. Cutting there first would
  // leave `sk-0123456`, a piece of the key.
  expect(message).toBe(`${'word '.repeat(58)}[redacted]`)
})
