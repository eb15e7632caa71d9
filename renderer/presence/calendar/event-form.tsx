/*
 * Draws the form in which an event is added, changed or deleted, and turns what was typed into the
 * event that is saved. The typed state lives outside the component, in a kept form: each edit goes
 * out through `form.change` and comes back as `typed`. Clock times stay text until saving, when
 * `eventInput` resolves them with the zone, the chosen occurrence and the overrides; the same
 * resolution is tried on each render to decide whether the form may be sent. Saving and deleting
 * take one path through `finish`, which ends in `onDone`.
 */
import { localZone } from '../../../bridge/calendar-time.ts'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Checkbox } from '../../ui/forms/checkbox.tsx'
import { Field, Select, TextArea } from '../../ui/forms/field.tsx'
import { FormButtons, FormSheet } from '../../ui/forms/form-sheet.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { takeFocus } from '../../ui/take-focus.ts'
import type { KeptForm } from '../../ui/use-kept-form.ts'
import { useWork } from '../../ui/use-work.ts'
import { LaterActions } from '../planning/later-actions.tsx'
import { type DraftTiming, type EventDraft, eventInput, hasValidTiming, type WholeEvent } from './event-draft.ts'
import { EventDays, EventOverrides, EventZone } from './event-times.tsx'

/**
 * Keyed by minutes of lead. Null is no reminder and differs from 0, one at the start itself. A
 * select holds only strings, so null travels as '' and is turned back before `Number('')` would
 * make it 0.
 */
const REMINDERS = new Map([
  [null, 'No reminder'],
  [0, 'At the start'],
  [5, '5 minutes before'],
  [15, '15 minutes before'],
  [30, '30 minutes before'],
  [60, '1 hour before'],
  [1440, '1 day before'],
])

/**
 * One object serves as both `chosen` and `override`, so it must not be changed in place; edits
 * spread it into a new one.
 */
const NEITHER = { start: '', end: '' }

export interface EventFormDraft {
  /** As it was when the form was opened. */
  opened: EventDraft
  draft: EventDraft
  timing: DraftTiming
}

/**
 * The zone starts as the local one because `blankDraft` reads its hour with `getHours`, in local
 * time; under another zone the same digits would mean another instant.
 */
export const eventForm = (opened: EventDraft): EventFormDraft => ({
  opened,
  draft: opened,
  timing: { zone: localZone(), chosen: NEITHER, override: NEITHER },
})

interface EventFormProps {
  form: KeptForm<EventFormDraft>
  typed: EventFormDraft
  /** The selected companion. */
  agentId: string | null
  agentName: string
  /**
   * Whether the box for the selected companion is offered. A tick meant for another companion
   * shows its box without this.
   */
  hasAccess: boolean
  onSaved: (event: WholeEvent) => void
  /** After the event was saved or deleted. */
  onDone: () => void
}

export function EventForm({ form, typed, agentId, agentName, hasAccess, onSaved, onDone }: EventFormProps) {
  const bridge = useBridge()
  const { opened, draft, timing } = typed
  const setTiming = (timing: DraftTiming) => form.change({ timing })
  const work = useWork({ toldLater: true })
  const { error } = work
  const busy = work.busy || form.saving
  const otherName = useAppStore(
    ({ agents }) => agents.find(({ id }) => id === draft.tellAgentId)?.name || 'another companion',
  )
  const { id, title, allDay, reminder } = draft
  // Spreads the draft of this render, so fields that change together belong in one call: a second
  // call in the same event would start from the old draft and undo the first.
  const change = (fields: Partial<EventDraft>) => form.change({ draft: { ...draft, ...fields } })
  const valid = hasValidTiming(draft, timing)
  // `hasValidTiming` lets an all-day draft through untested, so an empty date has to be caught
  // here.
  const complete = title.trim() !== '' && draft.date !== '' && valid
  // Whom it was ticked for stays when another companion is selected meanwhile.
  const tellsAnother = (opened.tellAgent || draft.tellAgent) && (draft.tellAgentId ?? agentId) !== agentId
  // `onDone` follows only when `form.save` fulfils. A rejection skips it and goes to `work`, whose
  // `error` is shown above the buttons.
  const finish = (request: () => Promise<unknown>) => work.run(() => form.save(request).then(onDone))
  const save = () =>
    finish(async () => {
      // Built inside the request because `eventInput` throws on times it can't resolve: here that
      // rejects the promise and doesn't escape from the submit handler.
      const event = eventInput(draft, timing, agentId)
      await bridge.saveCalendarEvent(event)
      // Gets the event as it was sent, not an answer of the bridge, and runs before `onDone`.
      onSaved(event)
    })

  const heading = id ? 'Change event' : 'New event'
  return (
    <FormSheet noValidate label={heading} onSubmit={() => complete && !busy && void save()}>
      <div className="flex flex-col gap-2">
        <h2 className="font-semibold text-lg">{heading}</h2>
        <LaterActions current="calendar" />
      </div>
      {!allDay && <EventZone draft={draft} timing={timing} onTiming={setTiming} />}
      <Field
        ref={takeFocus}
        label="Event title"
        quietLabel
        placeholder="What's happening?"
        maxLength={200}
        value={title}
        onChange={event => change({ title: event.target.value })}
      />
      <EventDays draft={draft} onChange={change} valid={valid} />
      {!allDay && <EventOverrides timing={timing} onTiming={setTiming} />}
      <Field
        label="Location"
        quietLabel
        placeholder="Where (optional)"
        maxLength={300}
        value={draft.location}
        onChange={event => change({ location: event.target.value })}
      />
      <TextArea
        label="Notes"
        quietLabel
        placeholder="Notes (optional, kept private from reminders)"
        maxLength={4000}
        value={draft.notes}
        onChange={event => change({ notes: event.target.value })}
      />
      <div className="flex flex-wrap items-end gap-x-4">
        <Select
          label="Reminder"
          value={reminder ?? ''}
          onChange={({ target }) => change({ reminder: target.value === '' ? null : Number(target.value) })}
        >
          {/* A companion may have set any lead time; it stays until another is picked. */}
          {!REMINDERS.has(reminder) && (
            <option hidden value={reminder ?? ''}>
              {reminder} minutes before
            </option>
          )}
          {[...REMINDERS].map(([minutes, label]) => (
            <option key={label} value={minutes ?? ''}>
              {label}
            </option>
          ))}
        </Select>
        {reminder !== null && (tellsAnother || hasAccess) && (
          <div className="py-[7px]">
            <Checkbox
              label={`Also tell ${tellsAnother ? otherName : agentName}`}
              checked={draft.tellAgent}
              onChange={tellAgent =>
                change({ tellAgent, tellAgentId: (tellsAnother ? draft.tellAgentId : agentId) ?? undefined })
              }
            />
          </div>
        )}
      </div>
      {!valid && (
        <Failure>
          Choose an existing date and time, confirm repeated-time offsets, and correct any invalid ISO overrides.
        </Failure>
      )}
      <Failure>{error}</Failure>
      <FormButtons
        apart={
          id && (
            <Button
              look="plain"
              className="-ml-3.5"
              disabled={busy}
              onClick={() => finish(() => bridge.deleteCalendarEvent(id))}
            >
              <span className="text-bad">Delete event</span>
            </Button>
          )
        }
      >
        <Button look="plain" disabled={busy} onClick={form.close}>
          Cancel
        </Button>
        <Button look="first" type="submit" disabled={busy || !complete}>
          {id ? 'Save' : 'Add'}
        </Button>
      </FormButtons>
    </FormSheet>
  )
}
