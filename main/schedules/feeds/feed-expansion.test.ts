/*
 * Checks what a calendar feed turns into, from its text to a list of occurrences. The table cases
 * run through `expanded`, which calls feedOccurrences on a fixed window and shortens each result
 * to a line that can be compared. Later tests also go through parseIcs, which takes the present
 * moment instead of a window, and time budgets for one event and for the whole feed. Expected
 * times are UTC unless they are whole days.
 */
import { expect, test } from 'vitest'
import { liveIn } from '../calendar.fixture.ts'
import { feedOf } from './feed.fixture.ts'
import { decodeFeed } from './feed-download.ts'
import { parseIcs } from './feed-expansion.ts'
import { feedOccurrences } from './feed-occurrences.ts'

const NOW = Date.parse('2026-10-14T10:00Z')
const source = { id: 'work', name: 'Work' }

/** As Outlook defines a zone. */
const EASTERN = [
  'BEGIN:VTIMEZONE | TZID:Customized Time Zone',
  'BEGIN:STANDARD | DTSTART:16010101T020000 | TZOFFSETFROM:-0400 | TZOFFSETTO:-0500',
  'RRULE:FREQ=YEARLY;BYDAY=1SU;BYMONTH=11 | END:STANDARD',
  'BEGIN:DAYLIGHT | DTSTART:16010101T020000 | TZOFFSETFROM:-0500 | TZOFFSETTO:-0400',
  'RRULE:FREQ=YEARLY;BYDAY=2SU;BYMONTH=3 | END:DAYLIGHT | END:VTIMEZONE',
].join(' | ')

/** Each as "title start end", with UTC times cut to month, day and minute. */
function expanded(events: string[]): string[] {
  // Times without a zone are read on this clock: 12:00 on 24 October is 10:00 UTC in summer time,
  // and a day and an hour later, after the change to winter time, 13:00 is 12:00 UTC.
  liveIn('Europe/Berlin')
  // Starts 30 days before NOW and runs for more than two years, long enough for yearly rules to
  // come round again, and for 29 February 2028.
  const window = { from: Date.parse('2026-09-14T10:00Z'), to: Date.parse('2028-11-18T10:00Z') }
  // 2026-10-25T13:00:00.000Z becomes 10-25T13:00, while a whole day has no T and keeps its year.
  // Because the year is lost from times, 05-17 followed by 05-15 is a step from 2027 to 2028.
  const short = (time: string | null) => (time?.includes('T') ? time.slice(5, 16) : time)
  const occurrences = feedOccurrences({ text: feedOf(events, EASTERN), source, window, eventMs: 15_000 })!
  return occurrences.map(({ title, start, end }) =>
    [title.replace('(no title)', ''), short(start), short(end)].filter(Boolean).join(' '),
  )
}

/**
 * Comes on 5, 12 and 19 October 2026 at 08:00 UTC. Cases name these moments in RECURRENCE-ID to
 * change one of them, or replace 080000 to shift the whole series to 09:00.
 */
const WEEKLY = 'UID:a | SUMMARY:A | DTSTART:20261005T080000Z | RRULE:FREQ=WEEKLY;COUNT=3'

// In the first four rows, 09:00 in New York is 13:00 UTC on 25 October, at four hours behind, and
// 14:00 on 1 November, at five; UNTIL lies exactly on that second start, which still counts. The
// skipped 02:30 on 14 March 2027 is read at five hours behind, which gives 07:30. In the two-week
// rule with WKST=SU, the week of 6 October began on Sunday the 4th, so the next days are the 18th
// and the 20th.
test.each<[string, string[], string[]]>([
  ...['America/New_York', 'Customized Time Zone', 'Eastern Standard Time', '/mozilla.org/2005/America/New_York'].map(
    (zone): [string, string[], string[]] => [
      `a series keeps its clock time in ${zone}`,
      [
        `DTSTART;TZID=${zone}:20261025T090000 | DTEND;TZID=${zone}:20261025T100000 | RRULE:FREQ=WEEKLY;UNTIL=20261101T140000Z`,
      ],
      ['10-25T13:00 10-25T14:00', '11-01T14:00 11-01T15:00'],
    ],
  ),
  [
    'the newest revision counts, for a series and for its changed instances',
    [
      `${WEEKLY} | SEQUENCE:1`,
      `${WEEKLY.replace('080000', '090000')} | SEQUENCE:2`,
      'UID:a | SUMMARY:Old | RECURRENCE-ID:20261012T080000Z | DTSTART:20261012T120000Z | SEQUENCE:1',
      'UID:a | SUMMARY:Moved | RECURRENCE-ID:20261019T090000Z | DTSTART:20261019T130000Z | SEQUENCE:2',
      'UID:b | SUMMARY:Gone | DTSTART:20261020T080000Z',
      'UID:b | SUMMARY:Gone | DTSTART:20261020T080000Z | STATUS:CANCELLED | SEQUENCE:3',
      'UID:c | SUMMARY:One | DTSTART:20261021T080000Z',
      'UID:c | SUMMARY:Two | DTSTART:20261022T080000Z',
    ],
    ['A 10-05T09:00', 'A 10-12T09:00', 'Moved 10-19T13:00', 'One 10-21T08:00', 'Two 10-22T08:00'],
  ],
  [
    'an instance that was moved or called off stays so when its series is changed later',
    [
      `${WEEKLY} | SEQUENCE:3`,
      'UID:a | SUMMARY:Moved | RECURRENCE-ID:20261012T080000Z | DTSTART:20261013T150000Z | SEQUENCE:1',
      'UID:a | RECURRENCE-ID:20261019T080000Z | DTSTART:20261019T080000Z | STATUS:CANCELLED',
    ],
    ['A 10-05T08:00', 'Moved 10-13T15:00'],
  ],
  [
    'a repeated time is the first, a skipped one has the offset before the gap',
    ['DTSTART;TZID=America/New_York:20261101T013000', 'DTSTART;TZID=Customized Time Zone:20270314T023000'],
    ['11-01T05:30', '03-14T07:30'],
  ],
  [
    "a time without a zone is on the computer's clock, and a day of duration is a day on it",
    ['DTSTART:20261024T120000 | DURATION:P1DT1H'],
    ['10-24T10:00 10-25T12:00'],
  ],
  [
    'whole days stay dates',
    ['DTSTART;VALUE=DATE:20261024 | DTEND;VALUE=DATE:20261027', 'DTSTART:20261014'],
    ['2026-10-24 2026-10-27', '2026-10-14'],
  ],
  [
    'what is under way at the start of the window counts',
    ['DTSTART:20240901T090000Z | DTEND:20240901T110000Z | RRULE:FREQ=DAILY;UNTIL=20260915', 'DTSTART:20260914T090000Z'],
    ['09-14T09:00 09-14T11:00', '09-15T09:00 09-15T11:00'],
  ],
  [
    'a moved instance belongs to its own series',
    [
      'UID:a | SUMMARY:Moved | RECURRENCE-ID;TZID=Europe/Berlin:20261012T100000 | DTSTART:20261013T150000Z',
      WEEKLY,
      'UID:b | SUMMARY:B | DTSTART:20261012T080000Z | RRULE:FREQ=WEEKLY;COUNT=1',
    ],
    ['A 10-05T08:00', 'Moved 10-13T15:00', 'A 10-19T08:00', 'B 10-12T08:00'],
  ],
  [
    'an instance may be moved into the window, or stand without its series',
    [
      'UID:a | DTSTART:20200106T080000Z | RRULE:FREQ=WEEKLY;COUNT=2',
      'UID:a | RECURRENCE-ID:20200113T080000Z | DTSTART:20261013T150000Z',
      'UID:b | RECURRENCE-ID:20261020T080000Z | DTSTART:20261020T090000Z',
    ],
    ['10-13T15:00', '10-20T09:00'],
  ],
  [
    'a change may hold for all that follow',
    [WEEKLY, 'UID:a | SUMMARY:Later | RECURRENCE-ID;RANGE=THISANDFUTURE:20261012T080000Z | DTSTART:20261012T090000Z'],
    ['A 10-05T08:00', 'Later 10-12T09:00', 'Later 10-19T09:00'],
  ],
  [
    'what was called off is left out',
    [
      WEEKLY,
      'UID:a | RECURRENCE-ID:20261012T080000Z | DTSTART:20261012T080000Z | STATUS:cancelled',
      'UID:b | DTSTART:20261012T080000Z | RRULE:FREQ=DAILY | STATUS:CANCELLED',
      'UID:b | RECURRENCE-ID:20261013T080000Z | DTSTART:20261013T090000Z',
    ],
    ['A 10-05T08:00', 'A 10-19T08:00'],
  ],
  [
    'dates are excluded and added',
    [
      `${WEEKLY} | EXDATE:20261001T080000Z,20261002T080000Z,20261005T080000Z | EXDATE;VALUE=DATE:20261019 | RDATE:20261012T080000Z | RDATE;VALUE=PERIOD:20261030T100000Z/PT2H`,
    ],
    ['A 10-12T08:00', 'A 10-30T10:00 10-30T12:00'],
  ],
  [
    'rules keep to the months that they name',
    [
      'DTSTART;VALUE=DATE:20260930 | RRULE:FREQ=YEARLY;BYMONTH=3,6,9;BYMONTHDAY=-1;COUNT=3',
      'DTSTART:20261005T090000Z | RRULE:FREQ=MONTHLY;BYDAY=MO,WE;BYSETPOS=1;BYMONTH=10,12,2;COUNT=3',
      'DTSTART:20240902T090000Z | RRULE:FREQ=YEARLY;INTERVAL=2;BYMONTH=9;BYDAY=MO;BYSETPOS=1',
    ],
    ['2026-09-30', '2027-03-31', '2027-06-30', '10-05T09:00', '12-02T09:00', '02-01T09:00', '09-04T09:00'],
  ],
  [
    'a yearly day that its month lacks never comes',
    ['DTSTART;VALUE=DATE:20270615 | RRULE:FREQ=YEARLY;BYMONTHDAY=28,31;COUNT=3'],
    ['2027-06-15', '2027-06-28', '2028-06-28'],
  ],
  ['29 February comes in leap years', ['DTSTART;VALUE=DATE:20240229 | RRULE:FREQ=YEARLY'], ['2028-02-29']],
  [
    'rules by weekday follow their week start',
    [
      'DTSTART:20261006T090000Z | RRULE:FREQ=WEEKLY;INTERVAL=2;COUNT=4;BYDAY=TU,SU;WKST=SU',
      'DTSTART:20261030T090000Z | RRULE:FREQ=MONTHLY;BYDAY=-1FR;COUNT=2',
    ],
    ['10-06T09:00', '10-18T09:00', '10-20T09:00', '11-01T09:00', '10-30T09:00', '11-27T09:00'],
  ],
  [
    'an event that makes no sense costs only itself',
    [
      'DTSTART:20261005T080000Z | RRULE:FREQ=SOMETIMES',
      'SUMMARY:No start',
      'SUMMARY;LANGUAGE=en:Tea\\, hot | DTSTART:20261006T080000Z',
    ],
    ['Tea, hot 10-06T08:00'],
  ],
  [
    'a wrong line that says nothing of the time costs only itself',
    [
      'SUMMARY:Tea | DTSTART:20261006T080000Z | DESCRIPTION:Bring | the good cups | BEGIN:VALARM | SUMMARY:Ring | END:VALARM',
      'DTSTART;TZID=Customized Time Zone:20261007T080000 | RRULE:freq=weekly;byday=we, th;bymonth=;count=2',
    ],
    ['Tea 10-06T08:00', '10-07T12:00', '10-08T12:00'],
  ],
  [
    'empty properties say nothing, and no end lies before its start',
    [
      'DTSTART:20261006T080000Z | DTEND: | DURATION: | RRULE: | EXDATE: | RECURRENCE-ID:',
      'DTSTART:20261007T080000Z | DTEND:20261001T080000Z | RRULE:FREQ=DAILY;COUNT=-1;UNTIL=20261008T080000Z',
    ],
    ['10-06T08:00', '10-07T08:00 10-07T08:00', '10-08T08:00 10-08T08:00'],
  ],
  [
    'seconds may be missing, and a zone may be a bare offset',
    ['DTSTART:20261006T0800Z', 'DTSTART;TZID=GMT+0545:20261006T080000', 'DTSTART;TZID=UTC-3:20261006T0800'],
    ['10-06T08:00', '10-06T02:15', '10-06T11:00'],
  ],
  [
    "Outlook's names need no definition",
    ['Israel', 'Turkey', 'SE Asia']
      .map(name => `DTSTART;TZID=${name} Standard Time:20261006T080000`)
      .concat('DTSTART;TZID=Central Standard Time (Mexico):20261006T080000')
      .concat('DTSTART;TZID=tzone://Microsoft/Utc:20261006T080000'),
    ['10-06T05:00', '10-06T05:00', '10-06T01:00', '10-06T14:00', '10-06T08:00'],
  ],
  [
    'a week of the year comes once a year',
    ['DTSTART:20200511T090000Z | RRULE:FREQ=YEARLY;BYWEEKNO=20;BYDAY=MO'],
    ['05-17T09:00', '05-15T09:00'],
  ],
])('%s', (_what, events, expected) => {
  // Order is compared too: occurrences come event by event and not by time, so A on 19 October
  // stands before B on 12 October.
  expect(expanded(events)).toEqual(expected)
})

test.each(['\n', '\r', '\r\r\n', ' \r\n'])('lines may end in %j', ending => {
  const text = feedOf(['SUMMARY:Tea | DTSTART:20261015T150000Z']).replaceAll('\r\n', ending)
  const window = { from: NOW, to: Number.MAX_SAFE_INTEGER }
  expect(feedOccurrences({ text, source, window, eventMs: 15_000 })).toMatchObject([{ title: 'Tea' }])
})

test('a character that a fold has cut in two is whole again', () => {
  // é takes two bytes in UTF-8. The fold is put between them, so the body as a whole isn't valid
  // UTF-8 and decodeFeed has to join the lines before it decodes.
  const line = Buffer.from('SUMMARY:Café')
  expect(decodeFeed(Buffer.concat([line.subarray(0, -1), Buffer.from('\r\n '), line.subarray(-1)]))).toBe(
    'SUMMARY:Café',
  )
})

test.each([
  'DAILY;INTERVAL=11',
  'DAILY;INTERVAL=3;BYDAY=MO,FR;BYMONTH=9,10',
  'WEEKLY;INTERVAL=3;BYDAY=SU,TU,TH;WKST=SU',
])('an old series, %s, is the same as when it is counted from its start', rule => {
  // The series starts years before the window, and its interval must still fall on the right days
  // there. Each occurrence lasts 20 days, so one that begins before the window can reach into it.
  const series = `DTSTART;TZID=Pacific/Auckland:20190305T230000 | DURATION:P20D | RRULE:FREQ=${rule}`
  // 99999 is far more than the rule yields up to the window's end, so the count cuts nothing off;
  // it only asks for counting from the first occurrence.
  const counted = expanded([`${series};COUNT=99999`])
  // Two empty lists would be equal as well, so there has to be something to compare.
  expect(counted.length).toBeGreaterThan(10)
  expect(expanded([series])).toEqual(counted)
})

test('a feed gives its window, and no more than 5,000 occurrences', async () => {
  // The description is there to show that it isn't carried over: `notes` is expected to be null,
  // while the location comes through.
  const weekly =
    'UID:a | SUMMARY:Choir | LOCATION:Hall | DESCRIPTION:Private | DTSTART:20200106T180000Z | RRULE:FREQ=WEEKLY'
  // The secondly rule alone would give 86,400 occurrences a day. Of the 5,000 that are kept, 62
  // have the UID a, so 4,938 are left for that rule.
  const occurrences = await parseIcs(
    feedOf([weekly, 'DTSTART:20261014T000000Z | RRULE:FREQ=SECONDLY', WEEKLY]),
    source,
    NOW,
    {
      eventMs: 15_000,
      feedMs: 20_000,
    },
  )
  expect(occurrences).toHaveLength(5000)
  expect(occurrences.filter(({ eventId }) => eventId === 'a')).toHaveLength(62)
  expect(occurrences[0]).toMatchObject({
    id: 'work:a:2026-09-14T18:00:00.000Z',
    sourceName: 'Work',
    location: 'Hall',
    notes: null,
    readOnly: true,
  })
})

test('rules without an end are given up, one by one and in all', async () => {
  // Counted from its start, the first rule has more than 200 million seconds to step through
  // before the window; the second asks for 30 February and so never finds a day.
  const endless = [
    'DTSTART:20200101T000000Z | RRULE:FREQ=SECONDLY',
    'DTSTART:20260101T000000Z | RRULE:FREQ=DAILY;BYMONTH=2;BYMONTHDAY=30',
  ]
  const text = feedOf([...endless, 'SUMMARY:Tea | DTSTART:20261015T150000Z'])
  expect(await parseIcs(text, source, NOW, { eventMs: 200, feedMs: 15_000 })).toMatchObject([{ title: 'Tea' }])
  // Here one event may take a minute, so the 500 ms for the whole feed run out first, and then
  // nothing of it is shown.
  await expect(parseIcs(text, source, NOW, { eventMs: 60_000, feedMs: 500 })).rejects.toThrow(
    'That calendar is too big to import.',
  )
  // Losing the last 30 characters takes END:VCALENDAR away: a feed that was cut short is refused
  // whole, and not shown in part.
  await expect(parseIcs(text.slice(0, -30), source, NOW)).rejects.toThrow("That link isn't an iCal calendar.")
})
