// The person's calendar: an agenda or a month, their own events, and the calendars that they brought in.

import { useCallback, useEffect, useReducer, useState } from 'react'
import { bounds, localDate, localMidnight } from '../../../bridge/calendar-time.ts'
import type { CalendarOccurrence } from '../../../bridge/requests/calendar.ts'
import { draftKey } from '../../store/kept-drafts.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Checkbox } from '../../ui/forms/checkbox.tsx'
import { Choice } from '../../ui/forms/choice.tsx'
import { PlusIcon } from '../../ui/icons.tsx'
import { useOpener } from '../../ui/keyboard/use-opener.ts'
import { Lead } from '../../ui/layout/prose.tsx'
import { Screen } from '../../ui/layout/screen.tsx'
import { remember, remembered } from '../../ui/remembered.ts'
import { Loading } from '../../ui/states/loading.tsx'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { useAskedOpening } from '../../ui/use-asked-opening.tsx'
import { useKeptForm } from '../../ui/use-kept-form.ts'
import { useOutlivesWindow } from '../../ui/use-outlives-window.ts'
import { Agenda, DAYS_SHOWN } from './agenda.tsx'
import { GRID_DAYS, monthGrid, monthOf, today } from './calendar-days.ts'
import { useCalendarAccess, useListing } from './calendar-listing.ts'
import { blankDraft, draftFrom, type WholeEvent } from './event-draft.ts'
import { EventForm, type EventFormDraft, eventForm } from './event-form.tsx'
import { MonthView } from './month-view.tsx'
import { Subscriptions } from './subscriptions.tsx'

/**
 * Each tick raises round, which makes the listing and the access list be read again.
 */
const LIST_EVERY_MS = 15_000
const REMEMBERED = 'tallowmere.calendarMode'

type Mode = 'agenda' | 'month'

const MODES: { value: Mode; label: string }[] = [
  { value: 'agenda', label: 'Agenda' },
  { value: 'month', label: 'Month' },
]

/**
 * Everything that may have changed the calendar goes through one counter: the timer, a finished
 * form and the subscriptions all call listAgain, and the new round makes the hooks that receive it
 * ask again. The agenda's listing is held here even while the month is shown, so going back to it
 * needs no wait for a first answer.
 */
export function CalendarView() {
  const agentId = useAppStore(state => state.agentId)
  const name = useAppStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name || 'your agent')
  const closing = useOutlivesWindow() ? ', even with its window closed' : '; closing its window quits it'
  // Worked out at every render. As the timer renders the screen again, the agenda moves on to the
  // new day soon after midnight.
  const present = today()
  const [mode, setMode] = useState<Mode>(() => (remembered(REMEMBERED) === 'month' ? 'month' : 'agenda'))
  // Only the first render's month counts here. Afterwards it changes through MonthView or show,
  // and not because a new month has begun.
  const [month, setMonth] = useState(monthOf(present))
  /** Today until the person selects another day. */
  const [chosenDay, setChosenDay] = useState<string | null>(null)
  const form = useKeptForm<EventFormDraft>(draftKey('event'))
  // React keeps the dispatch function the same for the component's whole life, so the timer can be
  // set up once and still count correctly.
  const [round, listAgain] = useReducer((count: number) => count + 1, 0)
  const { listing: agenda, error: listingError } = useListing(present, DAYS_SHOWN, round)
  const { allowed, allow, error: accessError } = useCalendarAccess(round)
  const error = accessError ?? listingError
  const opener = useOpener(form.draft !== null)
  const hasAccess = agentId !== null && allowed.includes(agentId)

  useEffect(() => {
    const timer = setInterval(listAgain, LIST_EVERY_MS)
    return () => clearInterval(timer)
  }, [])

  const { open: openForm } = form
  const { open: openEvent, question } = useAskedOpening(form)
  // Agenda is memoised: with a new function at each render it would draw its whole list again at
  // every tick. This one changes only with openEvent or the selected agent.
  const open = useCallback(
    (occurrence: CalendarOccurrence) => openEvent(eventForm(draftFrom(occurrence, agentId))),
    [openEvent, agentId],
  )
  // Opens without a question, since the button is there only while no draft is. In the agenda, or
  // with no day selected, the spread adds nothing and the blank draft's own date stays.
  const addEvent = () =>
    openForm(
      eventForm({ ...blankDraft(), ...(mode === 'month' && chosenDay && { date: chosenDay, endDate: chosenDay }) }),
    )

  /** What lies beyond the days shown would be nowhere to be seen, and be entered again. */
  function show({ start, end, allDay }: WholeEvent) {
    // Without bounds there is no place to go to, and the view stays as it is.
    const span = bounds(start, end, allDay)
    if (!span) return
    // The days on the screen: sixty from today, or the 42 of the grid. For November 2026 those
    // begin on Monday 26 October, so a trip from 28 October to 6 November counts as visible.
    const [first, days] = mode === 'agenda' ? [present, DAYS_SHOWN] : [monthGrid(month)[0]!, GRID_DAYS]
    // Any overlap is enough. An event that ends at the first midnight, or begins at the one after
    // the last day, is outside.
    if (span.to > localMidnight(first) && span.from < localMidnight(first, days)) return
    // The selected day stays: the next event begins with it.
    setMode('month')
    // The month is that of the event's start on the local calendar, also when it runs on into the
    // next.
    setMonth(monthOf(localDate(span.from)))
  }

  // Only a choice made by hand is remembered. When show turns to the month it sets the mode
  // directly, so the screen opens next time in the view the person last picked.
  function choose(mode: Mode) {
    setMode(mode)
    remember(REMEMBERED, mode)
  }

  return (
    <Screen title="Calendar">
      <Lead>
        Reminders work while Tallowmere is running{closing}. If you quit it, they can't fire; you'll get one "missed"
        note when it's back.
      </Lead>
      <div className="flex flex-wrap items-center gap-3">
        <div className="mr-auto">
          {agentId && (
            <Checkbox
              label={`Let ${name} see and add to your calendar`}
              checked={hasAccess}
              onChange={may => allow(agentId, may)}
            />
          )}
        </div>
        <Choice label="Calendar view" quietLabel options={MODES} value={mode} onChange={choose} />
        {!form.draft && (
          <Button ref={opener} look="first" onClick={addEvent}>
            <PlusIcon />
            New event
          </Button>
        )}
      </div>
      {form.draft && (
        <EventForm
          key={form.opening}
          form={form}
          typed={form.draft}
          agentId={agentId}
          agentName={name}
          hasAccess={hasAccess}
          onSaved={show}
          onDone={listAgain}
        />
      )}
      {error ? <InlineNotice kind="failure">{error}</InlineNotice> : !agenda && <Loading />}
      {mode === 'month' ? (
        <MonthView
          month={month}
          onMonth={setMonth}
          selected={chosenDay ?? present}
          onSelect={day => setChosenDay(day === present ? null : day)}
          present={present}
          round={round}
          onOpen={open}
        />
      ) : (
        agenda && <Agenda occurrences={agenda.occurrences} present={present} onOpen={open} />
      )}
      <Subscriptions onChanged={listAgain} />
      {question}
    </Screen>
  )
}
