// The calendars that the person brought in by their links.

import { useState } from 'react'
import type { CalendarSubscriptionView } from '../../../bridge/requests/calendar.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { counted } from '../../ui/counted.ts'
import { Disclosure } from '../../ui/disclosure.tsx'
import { Field } from '../../ui/forms/field.tsx'
import { FormButtons, FormSheet } from '../../ui/forms/form-sheet.tsx'
import { useOpener } from '../../ui/keyboard/use-opener.ts'
import { CardList } from '../../ui/layout/card.tsx'
import { Note } from '../../ui/layout/prose.tsx'
import { Section } from '../../ui/layout/section.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { takeFocus } from '../../ui/take-focus.ts'
import { useReading } from '../../ui/use-reading.ts'
import { localTime } from './calendar-days.ts'

/** They are refreshed also while nobody asks for it. */
const READ_EVERY_MS = 15_000

/**
 * The keys are printed as they stand, colon included, and in this order.
 */
const LINK_HELP = {
  'Google:':
    'calendar.google.com → Settings → your calendar under "Settings for my calendars" → Integrate calendar → "Secret address in iCal format".',
  'Outlook:': 'Settings → Calendar → Shared calendars → Publish a calendar → copy the ICS link.',
  'iCloud:':
    'Calendar app → share the calendar as a public calendar → copy the link (anyone with it can see the calendar).',
}

/**
 * An error outranks the rest: a calendar that loaded once and then failed shows its error and that
 * the last good copy is in use. An empty error text falls back to the general one.
 */
function statusLine({ status, error, lastFetched, count }: CalendarSubscriptionView): string {
  if (status === 'error') return `${error || "Couldn't refresh"}${lastFetched ? ' · showing the last good copy' : ''}`
  if (!lastFetched) return 'Not loaded yet'
  // Reached only without an error and after at least one fetch. A stale calendar keeps its count
  // and time and is marked as such.
  return `${counted(count, 'event')} · refreshed ${localTime(lastFetched)}${status === 'stale' ? ' (stale)' : ''}`
}

/**
 * `onChanged` is called after an add, a refresh or a removal went through, not after the regular
 * readings, which only renew this list.
 */
export function Subscriptions({ onChanged }: { onChanged: () => void }) {
  const bridge = useBridge()
  // The bridge's method is passed as a bare function, so it mustn't rely on `this`. Until `list`
  // has a value no cards are drawn, just as for an empty one.
  const { value: list, read } = useReading('subscriptions', bridge.listCalendarSubscriptions, {
    alsoOffline: true,
    everyMs: () => READ_EVERY_MS,
  })
  const [adding, setAdding] = useState(false)
  /** The one action that runs: "add", or a verb and a subscription's id. */
  const [running, setRunning] = useState<string | null>(null)
  // One error for the whole section, shown in one place at a time: in the box while that is open,
  // otherwise above the button that opens it.
  const [error, setError] = useState<string | null>(null)
  const opener = useOpener(adding)
  // One action at a time for all subscriptions: while any runs, the Refresh and Remove buttons of
  // every row are disabled, which is why a single value in `running` is enough.
  const busy = running !== null

  // Runs an action from start to end: marks it, drops the previous error, waits for the request
  // and reads the list again. A failed request ends here as text in `error`, so the buttons
  // needn't handle it.
  async function act(action: string, request: () => Promise<unknown>) {
    setRunning(action)
    setError(null)
    // `onChanged` is the success branch, so a failed request doesn't reach the parent.
    await request().then(onChanged, failure => setError(requestFailure(failure)))
    // Reads after a failure too, since a refresh that failed may show in the subscription's
    // status. `running` is cleared only afterwards, so the buttons stay disabled until the list
    // has been read.
    await read()
    setRunning(null)
  }

  // Drops the error as well: both places show the same one, so it would move from the closed box
  // to the section.
  function closeBox() {
    setAdding(false)
    setError(null)
  }

  // Adding calls `closeBox` inside its request, once the bridge has accepted the link. After a
  // failure the box stays open with name and link as typed, ready for another try.
  return (
    <Section
      title="Imported calendars"
      lead="Show your Google, iCloud or Outlook calendar here, read-only, from its private iCal link. Agents you allow can see these events but not change them."
    >
      {list && list.length > 0 && (
        <CardList>
          {list.map(subscription => {
            // The id within `running` ties the label to one row: only the row whose refresh runs
            // reads "Refreshing…", though the buttons of all are disabled.
            const { id, name, host, status } = subscription
            return (
              <li key={id} aria-label={name} className="flex items-center gap-2 px-4 py-3">
                <div className="wrap-anywhere min-w-0 flex-1">
                  <p className="font-medium">{name}</p>
                  <Note>
                    <span className={status === 'error' ? 'text-bad' : ''}>{statusLine(subscription)}</span> · {host}
                  </Note>
                </div>
                <Button
                  small
                  disabled={busy}
                  onClick={() => act(`refresh ${id}`, () => bridge.refreshCalendarSubscription(id))}
                >
                  {running === `refresh ${id}` ? 'Refreshing…' : 'Refresh'}
                </Button>
                <Button
                  small
                  look="plain"
                  disabled={busy}
                  onClick={() => act(`remove ${id}`, () => bridge.removeCalendarSubscription(id))}
                >
                  Remove
                </Button>
              </li>
            )
          })}
        </CardList>
      )}
      {adding ? (
        <AddingBox
          running={running}
          error={error}
          onCancel={closeBox}
          onAdd={(name, link) => act('add', () => bridge.addCalendarSubscription(name, link).then(closeBox))}
        />
      ) : (
        <>
          <Failure>{error}</Failure>
          <Button ref={opener} className="self-start" onClick={() => setAdding(true)}>
            Add a calendar link
          </Button>
        </>
      )}
    </Section>
  )
}

interface AddingBoxProps {
  /**
   * Also set while a calendar is refreshed or removed. The box can't be sent or cancelled then,
   * but only "add" makes its button read "Loading…".
   */
  running: string | null
  error: string | null
  onCancel: () => void
  /**
   * Gives nothing back: how it went arrives through `running` and `error`, or by the box being
   * closed.
   */
  onAdd: (name: string, link: string) => void
}

/**
 * Name and link are held here and not in the section, so they are gone once the box closes, and
 * opening it again starts with empty fields.
 */
function AddingBox({ running, error, onCancel, onAdd }: AddingBoxProps) {
  const [name, setName] = useState('')
  const [link, setLink] = useState('')
  // Only the link is required. `trim` serves the check alone: a link of mere spaces doesn't count,
  // but what is sent is the text as typed, and an empty name goes along as it is.
  const canAdd = running === null && link.trim() !== ''
  return (
    <FormSheet noValidate label="Add a calendar link" onSubmit={() => canAdd && onAdd(name, link)}>
      <Field
        ref={takeFocus}
        label="Calendar name"
        placeholder="Name, e.g. My Google calendar"
        maxLength={100}
        value={name}
        onChange={event => setName(event.target.value)}
      />
      <Field
        label="Calendar link"
        type="password"
        code
        placeholder="https://calendar.google.com/calendar/ical/…/private-…/basic.ics"
        value={link}
        onChange={event => setLink(event.target.value)}
      />
      <Disclosure summary="Where do I find this link?" className="-mt-2">
        {() => (
          <ul className="mt-1 flex flex-col gap-1.5 text-quiet text-sm leading-normal">
            {Object.entries(LINK_HELP).map(([service, way]) => (
              <li key={service}>
                <strong className="font-semibold text-ink">{service}</strong> {way}
              </li>
            ))}
          </ul>
        )}
      </Disclosure>
      <p className="-mt-2 text-quiet text-sm">
        The link works like a password, so Tallowmere stores it encrypted and never shows it to agents.
      </p>
      <Failure>{error}</Failure>
      <FormButtons>
        <Button look="plain" disabled={running !== null} onClick={onCancel}>
          Cancel
        </Button>
        <Button look="first" type="submit" disabled={!canAdd}>
          {running === 'add' ? 'Loading…' : 'Add calendar'}
        </Button>
      </FormButtons>
    </FormSheet>
  )
}
