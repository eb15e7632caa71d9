/*
 * Holds the controls that set when an event takes place: the zone with the choice between repeated
 * clock times, the days and times themselves, and explicit instants that replace them. The values
 * belong to the parent, which gets back either changed fields of the draft or a whole new timing.
 * `EventDays` remembers the last usable date and start, by which it moves the end along with the
 * beginning. Repeated times are looked up by what `wallTimes` gives, so an end after midnight is
 * judged on the following day.
 */
import { useRef } from 'react'
import { validCalendarDate } from '../../../bridge/calendar-time.ts'
import { Disclosure } from '../../ui/disclosure.tsx'
import { Checkbox } from '../../ui/forms/checkbox.tsx'
import { Field } from '../../ui/forms/field.tsx'
import { isExplicitInstant, wallTimeChoices } from '../planning/wall-time.ts'
import { OccurrenceSelect, TimezoneSelect, validity } from '../planning/zone-fields.tsx'
import { addDays, daysBetween, movedTime } from './calendar-days.ts'
import { type DraftTiming, type EventDraft, wallTimes } from './event-draft.ts'

/**
 * `as const` keeps each `side` a literal type; as a plain string it couldn't index `chosen`,
 * `override` or the wall times.
 */
const SIDES = [
  { side: 'start', twice: 'Start occurs twice — choose an explicit offset', override: 'Start (ISO override)' },
  { side: 'end', twice: 'End occurs twice — choose an explicit offset', override: 'End (optional ISO override)' },
] as const

/**
 * An all-day event is saved with the day after its last one as its end. From here that is
 * 9999-12-31, which still has a year of four digits, so that dates go on comparing as text.
 */
const LAST_DATE = '9999-12-30'

interface TimingProps {
  timing: DraftTiming
  onTiming: (timing: DraftTiming) => void
}

/** The zone in which the clock times are read, and which of a repeated one is meant. */
export function EventZone({ draft, timing, onTiming }: TimingProps & { draft: EventDraft }) {
  // A new zone empties `chosen`, since an instant picked for a clock time in one zone doesn't fit
  // the same time in another. Overrides stay: they carry their own offset.
  const { zone, chosen } = timing
  return (
    <div className="flex flex-col gap-2">
      <div className="flex flex-wrap items-end gap-x-3">
        <TimezoneSelect value={zone} onChange={zone => onTiming({ ...timing, zone, chosen: { start: '', end: '' } })} />
        <p className="py-2 text-quiet text-sm">Event date and times are interpreted in {zone}.</p>
      </div>
      {SIDES.map(({ side, twice }) => (
        <OccurrenceSelect
          key={side}
          label={twice}
          prompt="Choose occurrence…"
          choices={wallTimeChoices(wallTimes(draft)[side], zone)}
          zone={zone}
          value={chosen[side]}
          onChange={instant => onTiming({ ...timing, chosen: { ...chosen, [side]: instant } })}
        />
      ))}
    </div>
  )
}

interface EventDaysProps {
  draft: EventDraft
  onChange: (fields: Partial<EventDraft>) => void
  /**
   * Speaks for the whole timing, overrides included, though the message hangs on the date field.
   */
  valid: boolean
}

export function EventDays({ draft, onChange, valid }: EventDaysProps) {
  const { date, endDate, allDay } = draft
  /** Both are empty for a moment while they are typed; the event keeps its length through that. */
  const lastDate = useRef(date)
  const lastStart = useRef(draft.start)

  // Moves the event as a whole: one from the 10th to the 12th that is moved to the 20th has a
  // length of 2 and ends on the 22nd.
  function moveTo(date: string) {
    // The parent gets '' and so can't send the form, while `lastDate` keeps the day from which the
    // length is measured.
    if (!validCalendarDate(date)) return onChange({ date: '' })
    // An end before the start, or a length that isn't a number, counts as 0 and leaves a one-day
    // event.
    const length = Math.max(0, daysBetween(lastDate.current, endDate) || 0)
    lastDate.current = date
    onChange({ date, endDate: addDays(date, length) })
  }

  function beginAt(start: string) {
    if (start === '') return onChange({ start })
    // The end follows the start only within one day. An event over several days keeps its end
    // time, and an empty end stays empty.
    const moves = draft.end !== '' && lastStart.current !== '' && endDate === lastDate.current
    const end = moves ? movedTime(draft.end, lastStart.current, start) : draft.end
    // Set only after `end` was worked out from the old start; earlier, there would be no
    // difference left to move it by.
    lastStart.current = start
    onChange({ start, end })
  }

  // Called as a function, not used as a component: one defined in here would be a new type on each
  // render, and its field would be mounted afresh and lose the focus while typing.
  const time = (label: string, value: string, change: (time: string) => void) => (
    <Field label={label} quietLabel type="time" value={value} onChange={event => change(event.target.value)} />
  )

  // The end date is compared with `lastDate.current`, not with `date`: while that is empty, a
  // one-day event would otherwise show a second date field for a moment.
  return (
    <div className="flex flex-wrap items-center gap-2">
      <Field
        ref={validity(valid ? null : 'Choose an existing time and confirm its offset.')}
        label="Date"
        quietLabel
        type="date"
        max={LAST_DATE}
        aria-invalid={!valid}
        value={date}
        onChange={event => moveTo(event.target.value)}
      />
      {/* What lasts for days is mostly entered as whole ones: a holiday, a visit. */}
      {(allDay || endDate !== lastDate.current) && (
        <>
          to
          <Field
            label="End date"
            quietLabel
            type="date"
            min={date}
            max={LAST_DATE}
            value={endDate}
            onChange={event => onChange({ endDate: event.target.value || lastDate.current })}
          />
        </>
      )}
      {!allDay && (
        <div className="flex items-center gap-2">
          {time('Start time', draft.start, beginAt)} to {time('End time', draft.end, end => onChange({ end }))}
        </div>
      )}
      <span className="ml-2">
        <Checkbox label="All day" checked={allDay} onChange={allDay => onChange({ allDay })} />
      </span>
    </div>
  )
}

export const EventOverrides = ({ timing, onTiming }: TimingProps) => (
  <Disclosure summary="Advanced: explicit-offset ISO overrides" className="-mt-2">
    {() => (
      <div className="mt-1 grid grid-cols-2 gap-x-3 gap-y-2">
        <p className="col-span-2 text-quiet text-sm leading-normal">
          Nonempty values override the date and time controls above; their explicit offsets determine the instant.
        </p>
        {SIDES.map(({ side, override: label }) => {
          // A value that isn't empty wins over the fields even when it is malformed; the timing
          // then counts as invalid until it is corrected or cleared.
          const value = timing.override[side]
          return (
            <Field
              key={side}
              label={label}
              code
              error={value && !isExplicitInstant(value) ? 'Use a valid civil timestamp with an explicit offset.' : null}
              value={value}
              onChange={event => onTiming({ ...timing, override: { ...timing.override, [side]: event.target.value } })}
            />
          )
        })}
      </div>
    )}
  </Disclosure>
)
