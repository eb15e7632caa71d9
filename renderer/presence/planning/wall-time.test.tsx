/*
 * Checks the conversion between a zone's clock times and instants, first in the plain functions
 * and then through the form fields built on them. The cases centre on days when clocks change,
 * since there a clock time may have no instant or two.
 */
import { screen } from '@testing-library/react'
import { useState } from 'react'
import { expect, test } from 'vitest'
import { failure, openScreen, press, type } from '../../ui/fixture/screen.tsx'
import { isExplicitInstant, resolveWallTime, tomorrowMorning, wallTimeChoices, zonedFields } from './wall-time.ts'
import { TimezoneSelect, ZonedDateTime } from './zone-fields.tsx'

const NEW_YORK = 'America/New_York'

test('an explicit instant has an offset, and exists', () => {
  // The lower-case `t` and `z` count too, and 2028 is a leap year while 2100 is not.
  const real = ['2026-10-14T15:00Z', '2028-02-29t15:00:59.5z', '2026-10-14T15:00+05:30']
  const unreal = [
    '2026-10-14T15:00',
    '2026-10-14T15:00+24:00',
    '2100-02-29T15:00Z',
    '2026-10-14T15:00:60Z',
    '2026-10-14T24:00Z',
  ]
  expect([...real, ...unreal].filter(isExplicitInstant)).toEqual(real)
})

// New York skips 02:30 in March and has 01:30 twice in November. Lord Howe shifts by only half an
// hour: 01:45 comes at +11:00 and again at +10:30, so its two instants lie 30 minutes apart.
test.each([
  ['2026-03-08T02:30', NEW_YORK, []],
  ['2026-11-01T01:30', NEW_YORK, ['2026-11-01T05:30:00.000Z', '2026-11-01T06:30:00.000Z']],
  ['2026-04-05T01:45', 'Australia/Lord_Howe', ['2026-04-04T14:45:00.000Z', '2026-04-04T15:15:00.000Z']],
  ['2026-10-14T00:00:01.5', 'Asia/Kolkata', ['2026-10-13T18:30:01.500Z']],
  ['2026-02-30T10:00', 'UTC', []],
])('%s in %s', (wall, zone, choices) => {
  expect(wallTimeChoices(wall, zone)).toEqual(choices)
})

test('a skipped or repeated time is never settled silently', () => {
  expect(() => resolveWallTime('2026-03-08T02:30', NEW_YORK)).toThrow('does not exist in America/New_York.')
  // A chosen instant helps only if it is one of the candidates, here 05:30Z and 06:30Z; 07:30Z is
  // neither.
  expect(() => resolveWallTime('2026-11-01T01:30', NEW_YORK, '2026-11-01T07:30:00.000Z')).toThrow('occurs twice')
  expect(zonedFields('2026-11-01T06:30:00.005Z', NEW_YORK)).toBe('2026-11-01T01:30:00.005')
  // At 03:30Z it is still 23:30 on 31 October in New York. The next day's 09:00 falls after the
  // change to -05:00, which makes it 14:00Z.
  expect(tomorrowMorning(NEW_YORK, Date.parse('2026-11-01T03:30Z'))).toBe('2026-11-01T14:00:00.000Z')
})

function Form() {
  const [value, setValue] = useState('')
  const [zone, setZone] = useState(NEW_YORK)
  return (
    <>
      <TimezoneSelect value={zone} onChange={setZone} />
      <ZonedDateTime label="When" value={value} timezone={zone} onChange={setValue} />
    </>
  )
}

test('the field gives an instant only once the time is settled, and keeps it in another zone', async () => {
  await openScreen(<Form />)
  await press('Advanced: explicit-offset ISO')
  const field = (label: string) => screen.getByLabelText<HTMLInputElement>(label)
  type('When', '2026-03-08T02:30')
  // A skipped time stays in the field as typed, but makes it invalid.
  expect([field('When').value, field('When').checkValidity()]).toEqual(['2026-03-08T02:30', false])
  type('When', '2026-11-01T01:30')
  expect(failure()).toContain('repeated clock times need an occurrence choice')
  type(/occurs twice/, '2026-11-01T06:30:00.000Z')
  expect([failure(), field('When').value, field('When (ISO)').value]).toEqual([
    undefined,
    '2026-11-01T01:30',
    '2026-11-01T06:30:00.000Z',
  ])
  // A new zone drops the typed text, so the field is filled from the stored instant, now read in
  // UTC.
  type('Timezone', 'UTC')
  expect(field('When').value).toMatch(/^2026-11-01T06:30/)
  expect(screen.getAllByText('UTC')).toHaveLength(1)
})
