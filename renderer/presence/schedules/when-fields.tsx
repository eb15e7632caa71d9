/*
 * Draws the controls for one schedule time and holds no draft of its own: the value comes in
 * through `when`, and an edit goes out through `onChange` as a whole new object. The chosen kind
 * decides which inputs appear. The value is checked on every render, and the resulting message
 * marks the inputs and takes the place of the plain-words summary at the bottom.
 */
import { useId } from 'react'
import { localZone } from '../../../bridge/calendar-time.ts'
import { Field, Select } from '../../ui/forms/field.tsx'
import { Note } from '../../ui/layout/prose.tsx'
import { TimezoneSelect, ZonedDateTime } from '../planning/zone-fields.tsx'
import { clockTime, DAYS, describeCron } from './schedule-timing.ts'
import { timingError, timingFields, type When } from './schedule-when.ts'

type Entry = [value: number, label: string]

/**
 * The Record type demands a label for every kind, so a new kind won't compile until it is named
 * here. The order of the entries is the order of the options.
 */
const KINDS: Record<When['kind'], string> = {
  daily: 'Every day',
  hours: 'Every few hours',
  weekly: 'Every week',
  once: 'Once',
  custom: 'Custom (advanced cron)',
}
/**
 * The stored day is the name's position in DAYS, so reordering that list would change what saved
 * numbers mean.
 */
const WEEKDAYS = DAYS.map((name, day): Entry => [day, name])
/**
 * Each step divides 24 without a remainder; 5 or 7 would not.
 */
const INTERVALS = [1, 2, 3, 4, 6, 8, 12].map((hours): Entry => [hours, hours === 1 ? '1 hour' : `${hours} hours`])
/**
 * The option values are the hours 0 to 23; clockTime supplies only the words shown.
 */
const HOURS = Array.from({ length: 24 }, (_, hour): Entry => [hour, clockTime(hour)])

interface WhenFieldsProps {
  when: When
  onChange: (when: When) => void
  /**
   * Changes only the wording of the note about whose clock counts, not the timing itself.
   */
  remote: boolean
}

export function WhenFields({ when, onChange, remote }: WhenFieldsProps) {
  const { kind, zone } = when
  const errorId = useId()
  const error = timingError(when)
  // Spreading the old value first keeps the fields of the other kinds: go from weekly to daily and
  // back, and the chosen day is still in the object.
  const change = (fields: Partial<When>) => onChange({ ...when, ...fields })
  // The id belongs to the error paragraph, which is drawn under the same condition, so the inputs
  // never point at a missing description.
  const marked = error ? { 'aria-invalid': true, 'aria-describedby': errorId } : {}
  // Called as a function, not rendered as a component: a component defined in here would be a new
  // type on each render, and React would remount the select and drop its focus. The DOM gives the
  // choice as text, so '6' has to become 6 before it is stored.
  const choice = (label: string, field: 'day' | 'every' | 'from' | 'to', entries: Entry[]) => (
    <Select
      label={label}
      quietLabel
      value={when[field]}
      onChange={event => change({ [field]: Number(event.target.value) })}
      {...marked}
    >
      {entries.map(([value, text]) => (
        <option key={value} value={value}>
          {text}
        </option>
      ))}
    </Select>
  )
  const clock = remote ? "your server's local clock" : `this computer's local clock (${localZone()})`

  // The date input is keyed by zone, so choosing another zone mounts a new one and drops any state
  // the old one held; `instant` itself is not changed by that choice. The summary at the end is
  // worded from the cron that timingFields derives, and only when there is no error.
  return (
    <fieldset className="flex min-w-0 flex-col gap-2">
      <legend className="mb-1.5 font-medium">When</legend>
      <div className="flex flex-wrap items-center gap-2">
        <Select
          label="Repeat"
          quietLabel
          value={kind}
          onChange={event => change({ kind: event.target.value as When['kind'] })}
        >
          {Object.entries(KINDS).map(([value, text]) => (
            <option key={value} value={value}>
              {text}
            </option>
          ))}
        </Select>
        {kind === 'weekly' && choice('Day', 'day', WEEKDAYS)}
        {(kind === 'daily' || kind === 'weekly') && (
          <>
            at
            <Field
              label="Time"
              quietLabel
              type="time"
              value={when.time}
              onChange={event => change({ time: event.target.value })}
              {...marked}
            />
          </>
        )}
        {kind === 'hours' && (
          <>
            every {choice('Hours between', 'every', INTERVALS)} between {choice('From', 'from', HOURS)} and{' '}
            {choice('Until', 'to', HOURS)}
          </>
        )}
        {kind === 'custom' && (
          <Field
            label="Cron pattern"
            quietLabel
            code
            value={when.cron}
            onChange={event => change({ cron: event.target.value })}
            {...marked}
          />
        )}
      </div>
      {kind === 'once' && (
        <fieldset
          className="mt-1 flex min-w-0 flex-wrap items-start gap-3"
          aria-describedby={error ? errorId : undefined}
        >
          <TimezoneSelect value={zone} onChange={zone => change({ zone })} />
          <div className="min-w-64 flex-1">
            <ZonedDateTime
              key={zone}
              label="Date and time"
              required
              value={when.instant}
              timezone={zone}
              onChange={instant => change({ instant })}
            />
          </div>
        </fieldset>
      )}
      <Note>
        {kind === 'once'
          ? `This date and time is interpreted in ${zone} and saved as an explicit instant.`
          : `Recurring times use ${clock}; named-timezone recurrence is not supported by the current scheduler.`}{' '}
        A schedule starts an agent turn, not a timed work session; it does not enforce an end time.
      </Note>
      {kind === 'custom' && (
        <Note>
          Five fields: minute hour day-of-month month day-of-week. Example: 15 16 * * * starts daily at 16:15. Use Every
          day for a clock time. The runtime validates advanced cron rules when you save.
        </Note>
      )}
      {error && (
        <p id={errorId} role="alert" className="text-bad leading-normal">
          {error}
        </p>
      )}
      {!error && kind !== 'once' && <p className="font-medium">{describeCron(timingFields(when).cron, true)}</p>}
    </fieldset>
  )
}
