/*
 * Pins down the pure functions behind the schedule form and cards, without drawing anything. The
 * tables take a timing from validation through its cron pattern to words, and shift cloud patterns
 * from UTC to a local clock. The last test sends a prompt through `withDelivery` and back through
 * `parseDelivery`.
 */
import { expect, test } from 'vitest'
import { heartbeatPrompt, parseDelivery, withDelivery } from './schedule-prompt.ts'
import {
  cloudCronToLocal,
  describeCron,
  type ScheduleTiming,
  scheduleTiming,
  toCron,
  validateScheduleTiming,
} from './schedule-timing.ts'

// Each row expects a fragment of the message. The first three rows tell the custom checks apart: a
// range, a lone clock time even with spaces around it, and five fields of which one holds a colon.
test.each<[ScheduleTiming, string]>([
  [{ kind: 'custom', cron: '9:00 – 17:00' }, 'A time range is not a cron pattern.'],
  [{ kind: 'custom', cron: ' 16:15 ' }, 'For a clock time,'],
  [{ kind: 'custom', cron: '0 9:30 * * *' }, 'Enter five'],
  [{ kind: 'custom', cron: '' }, 'Enter five'],
  [{ kind: 'daily', time: '24:00' }, 'Choose a valid time'],
  [{ kind: 'weekly', time: '09:00', day: 7 }, 'Choose a day'],
  [{ kind: 'hours', every: 24, from: 0, to: 23 }, 'Choose valid hours'],
  [{ kind: 'hours', every: 2, from: 22, to: 6 }, 'Until must be at or after From.'],
])('%j is refused', (timing, message) => {
  expect(validateScheduleTiming(timing)).toContain(message)
})

// Hours 0 to 23 shorten to `*`. Day 7 is worded as Sunday, and a minute of `00` stays custom
// because the hourly wording wants exactly `0`.
test.each<[ScheduleTiming, string, string]>([
  [{ kind: 'daily', time: '09:05' }, '5 9 * * *', 'Every day at 09:05'],
  [{ kind: 'weekly', time: '09:00', day: 0 }, '0 9 * * 0', 'Every Sunday at 09:00'],
  [{ kind: 'hours', every: 1, from: 0, to: 23 }, '0 */1 * * *', 'Every 1 hours'],
  [{ kind: 'hours', every: 4, from: 9, to: 22 }, '0 9-22/4 * * *', 'Every 4 hours, 09:00–22:00'],
  [{ kind: 'custom', cron: ' 0 9 * * 7' }, '0 9 * * 7', 'Every Sunday at 09:00'],
  [{ kind: 'custom', cron: '00 */4 * * *' }, '00 */4 * * *', 'Custom: 00 */4 * * *'],
])('%j becomes a pattern, and that words', (timing, cron, words) => {
  expect([validateScheduleTiming(timing), toCron(timing), describeCron(cron, true)]).toEqual([null, cron, words])
})

// The first two rows cross midnight forwards and backwards, so the weekday moves too. Null means
// that no pattern is given.
test.each([
  ['30 23 * * 6', 60, '30 0 * * 0'],
  ['0 2 * * 1', -300, '0 21 * * 0'],
  ['0 9 * * *', 330, '30 14 * * *'],
  ['0 18-23/2 * * *', 180, '0 21-2/2 * * *'],
  ['0 */6 * * *', 330, '0 */6 * * *'],
  ['0 9 1 * *', 60, null],
  ['15 */2 * * *', 60, null],
  ['0 24 * * *', 60, null],
])('%s in UTC, %i minutes ahead', (cron, offset, local) => {
  expect(cloudCronToLocal(cron, offset)).toBe(local)
})

test('what has no local pattern says that it is in UTC', () => {
  const schedule = { cron: '0 9-17/2 * * *', recurring: true, scheduledFor: null }
  // 330 minutes is five and a half hours, which an hour range can't be moved by, so the UTC
  // pattern is worded and marked.
  expect(scheduleTiming(schedule, true, 330)).toBe('Every 2 hours, 09:00–17:00 (UTC)')
  expect(scheduleTiming(schedule, false, 60)).toBe('Every 2 hours, 09:00–17:00')
})

test("a prompt has one trailer at most, which gives the bot's name back", () => {
  const telegram = { kind: 'channel', channelId: 'telegram', name: 'The "best" \\ bot' } as const
  const sent = withDelivery('Hello \n', telegram)
  expect(sent).toContain('Hello\n\n[Deliver via telegram: "The \\"best\\" \\\\ bot"] When you\'re done')
  expect(parseDelivery(sent)).toEqual(telegram)
  // The old trailer and its instruction must both go, or the prompt would name two channels.
  expect(withDelivery(sent, { ...telegram, channelId: 'discord' })).not.toMatch(/telegram/i)
  expect(withDelivery(sent, { kind: 'chat' })).toBe('Hello')
  // A trailer counts only as the last line and only for a known channel.
  for (const other of [`${sent}\nMore`, sent.replace('telegram', 'slack')])
    expect(parseDelivery(other)).toEqual({ kind: 'chat' })
  // The first four lines are the standing heartbeat text.
  expect(heartbeatPrompt(' Water ').split('\n').slice(4)).toEqual(['', 'Instructions for this heartbeat:', 'Water'])
})
