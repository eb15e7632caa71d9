import { expect, test } from 'vitest'
import { plansIn } from './plans.ts'

// Said on Tuesday, 10 March 2026.
test.for([
  ['I have a dentist appointment tomorrow at 3pm', '2026-3-11 15:0'],
  ['Hello! I’m seeing Dr. Lee on Friday at 10:30. Wish me luck.', '2026-3-13 10:30'],
  ['On Tuesday at 9 a.m. I have my driving test', '2026-3-17 9:0'],
  ['My job interview is on the 2nd of January at noon', '2027-1-2 12:0'],
  ["We're going to the cinema tonight at 8", '2026-3-10 20:0'],
  ["I've got a flight on 2026-04-01 at 06:15", '2026-4-1 6:15'],
  ['I have an exam the day after tomorrow at 3', '2026-3-12'],
  ['I have a meeting on March 20 at 3:30', '2026-3-20'],
  ['I have a meeting next Friday at 3pm', '2026-3-13'],
  ['By the way, I have a job interview tomorrow at 11am', '2026-3-11 11:0'],
  ["Hi Wren, I'll see the dentist on Friday at 2pm", '2026-3-13 14:0'],
  ["I'm having dinner with Ana tomorrow at 8:30", '2026-3-11'],
  ['I have a call tomorrow at 3pm EST', '2026-3-11'],
  ['I have an interview on Friday next week at 10am', ''],
  ['I have a meeting', ''],
  ["I'm having a bad day today", ''],
  ["I'm getting tired today", ''],
  ["I'm running late today", ''],
  ['I have passed my exam today', ''],
  ['I have a cold today', ''],
  ['Do I have a meeting tomorrow?', ''],
  ["I don't have a meeting tomorrow", ''],
  ['I have no meeting tomorrow', ''],
  ['I have a meeting tomorrow or Friday', ''],
  ['Ana has an exam tomorrow', ''],
  ["My sister's exam is tomorrow", ''],
  ['I had an exam on Monday', ''],
  ['I have an exam on 2026-02-30', ''],
  ['I have an exam on 2026-03-09', ''],
] as const)('%s', ([text, expected]) => {
  const found = plansIn(text, '2026-03-10').map(
    ({ date, time }) => Object.values(date).join('-') + (time ? ` ${time.hour}:${time.minute}` : ''),
  )
  expect(found.join()).toBe(expected)
})
