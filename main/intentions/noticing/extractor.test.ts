/*
 * Checks which sentences yield a follow-up, and at which UTC moment the event falls, for a message
 * sent at 09:00 in Berlin. In the table a string is the expected event time, null a follow-up
 * whose time stayed unclear, and undefined a sentence that yields nothing. `toBe` keeps the last
 * two apart.
 */
import { expect, test } from 'vitest'
import { timeContext } from '../wall-clock.ts'
import { extractFollowup } from './extractor.ts'

const at = '2026-03-10T08:00:00Z'
const read = (text: string, zone = 'Europe/Berlin', when = at) => extractFollowup({ id: 'm', at: when, text }, zone)

// Berlin's clocks skip 2:30 on 2026-03-29 and pass it twice on 2026-10-25, so neither reading
// names one moment and both give null.
test.for<[string, string | null | undefined]>([
  ["I'm having a job interview on 2026-03-20 at 10:30", '2026-03-20T09:30'],
  ['i have A WORK MEETING TOMORROW AT 12AM\n', '2026-03-10T23:00'],
  ['I’ve got my doctor’s appointment on 2026-03-29 at 3:30am.', '2026-03-29T01:30'],
  ...['3', '3.30pm', '9am at 10am', '24:00', '13pm'].map((time): [string, null] => [
    `I have a meeting tomorrow at ${time}`,
    null,
  ]),
  ['I have a meeting on 2026-03-29 at 2:30am', null],
  ['I have a meeting on 2026-10-25 at 2:30am', null],
  ...[
    'I have a meeting today at 8am',
    'I have a meeting on 2026-03-09',
    'I have an exam on 2026-02-30',
    'I have a dentist appointment tomorrow',
    'I have meetings tomorrow',
    'I have a meeting tomorrow?',
    'I have a meeting tomorrow or Friday',
    "I have a meeting with 'Bob' tomorrow",
    'I have a meeting tomorrow and a call',
    'I have a meeting today. It starts at 5pm',
  ].map((text): [string, undefined] => [text, undefined]),
])('%s', ([text, eventAt]) => {
  expect(read(text)?.eventAt).toBe(eventAt && `${eventAt}:00.000Z`)
})

test("days and times are those of the person's zone", () => {
  expect(read('I have a dental appointment tomorrow at 3pm', 'Asia/Kolkata')).toMatchObject({
    summary: 'User said: I have a dental appointment tomorrow at 3pm',
    notBefore: '2026-03-11T11:30:00.000Z',
    expiresAt: '2026-03-18T11:30:00.000Z',
  })
  // 12:00 UTC is already 01:00 on 11 March in Auckland, so the named date is yesterday there.
  expect(read('I have an exam on 2026-03-10', 'Pacific/Auckland', '2026-03-10T12:00:00Z')).toBeUndefined()
  expect(timeContext(at, 'Europe/Berlin', '2026-03-10T07:58:45Z')).toBe(
    'Current UTC: 2026-03-10T08:00:00.000Z. Local time: 2026-03-10 09:00 (Europe/Berlin). Elapsed since previous message: 75 seconds.',
  )
})
