// Fields for a moment that the person picks on the clock of a zone.
import { memo, useState } from 'react'
import { Disclosure } from '../../ui/disclosure.tsx'
import { Field, Select } from '../../ui/forms/field.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { isExplicitInstant, wallTimeChoices, zonedFields } from './wall-time.ts'

const UNRESOLVED = 'Choose an existing time with an explicit offset; repeated clock times need an occurrence choice.'

/** For a field's `ref`: with a problem, the form around it can't be submitted. */
export const validity = (problem: string | null) => (input: HTMLInputElement | null) =>
  input?.setCustomValidity(problem ?? '')

interface TimezoneSelectProps {
  value: string
  onChange: (zone: string) => void
}

export const TimezoneSelect = ({ value, onChange }: TimezoneSelectProps) => (
  <Select label="Timezone" className="w-64 max-w-full" value={value} onChange={event => onChange(event.target.value)}>
    <Zones first={value} />
  </Select>
)

/** There are some hundred, and a form is drawn again with each key. */
const Zones = memo(({ first }: { first: string }) =>
  [...new Set([first, 'UTC', ...Intl.supportedValuesOf('timeZone')])].map(zone => <option key={zone}>{zone}</option>),
)

interface OccurrenceSelectProps {
  label: string
  /** The entry that chooses none. */
  prompt: string
  /** The instants that a clock time may mean. */
  choices: string[]
  zone: string
  value: string
  onChange: (instant: string) => void
}

/** Asks which one is meant of a clock time that comes twice; nothing for any other. */
export function OccurrenceSelect({ label, prompt, choices, zone, value, onChange }: OccurrenceSelectProps) {
  if (choices.length < 2) return null
  const withOffset = new Intl.DateTimeFormat(undefined, {
    timeZone: zone,
    hour: '2-digit',
    minute: '2-digit',
    timeZoneName: 'longOffset',
  })
  return (
    <Select
      label={label}
      required
      value={choices.includes(value) ? value : ''}
      onChange={event => onChange(event.target.value)}
    >
      <option value="">{prompt}</option>
      {choices.map(instant => (
        <option key={instant} value={instant}>
          {withOffset.format(new Date(instant))} · {instant}
        </option>
      ))}
    </Select>
  )
}

interface ZonedDateTimeProps {
  label: string
  /** An explicit instant; while the time is unresolved, what the person typed. */
  value: string
  timezone: string
  onChange: (value: string) => void
  required?: boolean
}

export function ZonedDateTime({ label, value, timezone, onChange, required = false }: ZonedDateTimeProps) {
  const [own, setOwn] = useState({ typed: null as string | null, emitted: value, timezone })
  // What was typed holds only as long as value and zone are those that it led to.
  if (own.emitted !== value || own.timezone !== timezone) setOwn({ typed: null, emitted: value, timezone })
  const isInstant = isExplicitInstant(value)
  const wall = own.typed ?? (isInstant ? zonedFields(value, timezone) : '')
  const problem = value !== '' && !isInstant ? UNRESOLVED : null
  const marked = { ref: validity(problem), 'aria-invalid': problem !== null }

  function emit(emitted: string, typed: string | null) {
    setOwn({ typed, emitted, timezone })
    onChange(emitted)
  }

  function type(typed: string) {
    const choices = wallTimeChoices(typed, timezone)
    emit(choices.length === 1 ? choices[0]! : typed, typed)
  }

  return (
    <div className="flex flex-col gap-2">
      <Field
        label={label}
        type="datetime-local"
        step="any"
        max="9999-12-31T23:59"
        required={required}
        hint={`Interpreted in ${timezone}`}
        className="w-72 max-w-full"
        value={wall}
        onChange={event => type(event.target.value)}
        {...marked}
      />
      <Failure>{problem}</Failure>
      <OccurrenceSelect
        label="This time occurs twice — choose an explicit offset"
        prompt="Choose which occurrence…"
        choices={wallTimeChoices(wall, timezone)}
        zone={timezone}
        value={value}
        onChange={instant => emit(instant || wall, wall)}
      />
      <Disclosure summary="Advanced: explicit-offset ISO">
        {() => (
          <Field
            label={`${label} (ISO)`}
            code
            className="mt-1"
            value={value}
            onChange={event => emit(event.target.value, null)}
            {...marked}
          />
        )}
      </Disclosure>
    </div>
  )
}
