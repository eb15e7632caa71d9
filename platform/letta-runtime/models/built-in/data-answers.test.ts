import { expect, test } from 'vitest'
import { dataAnswer } from './data-answers.ts'

test.each([
  [
    '{"title":"Dentist","start":"2026-12-27T15:00","all_day":false}',
    'A reminder: “Dentist”, Sunday, December 27, 2026',
  ],
  ['{"title":"Fair","start":"2026-12-28","all_day":true}', 'A reminder: “Fair”, Monday, December 28, 2026.'],
])('it reminds of %s', (event, said) => {
  const content = `CALENDAR_REMINDER\nevent_data: ${event}\nintent: Give them one brief reminder.`
  expect(dataAnswer({ id: 'm', role: 'user', content, timestamp: 0 }, false)).toContain(said)
})
