// The person's calendar: an agenda or a month, their own events, and the calendars that they brought in.

import { useCallback, useEffect, useReducer, useState } from 'react'
import type { CalendarOccurrence } from '../../../bridge/requests/calendar.ts'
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
import { useOutlivesWindow } from '../../ui/use-outlives-window.ts'
import { Agenda, DAYS_SHOWN } from './agenda.tsx'
import { monthOf, today } from './calendar-days.ts'
import { useCalendarAccess, useListing } from './calendar-listing.ts'
import { blankDraft, draftFrom, type EventDraft } from './event-draft.ts'
import { EventForm } from './event-form.tsx'
import { MonthView } from './month-view.tsx'
import { Subscriptions } from './subscriptions.tsx'

const LIST_EVERY_MS = 15_000
const REMEMBERED = 'tallowmere.calendarMode'

type Mode = 'agenda' | 'month'

const MODES: { value: Mode; label: string }[] = [
  { value: 'agenda', label: 'Agenda' },
  { value: 'month', label: 'Month' },
]

export function CalendarView() {
  const agentId = useAppStore(state => state.agentId)
  const name = useAppStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name || 'your agent')
  const closing = useOutlivesWindow() ? ', even with its window closed' : '; closing its window quits it'
  const present = today()
  const [mode, setMode] = useState<Mode>(() => (remembered(REMEMBERED) === 'month' ? 'month' : 'agenda'))
  const [month, setMonth] = useState(monthOf(present))
  const [selected, setSelected] = useState(present)
  /** Each opening has a form of its own. */
  const [form, setForm] = useState<{ draft: EventDraft; opening: number } | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [round, listAgain] = useReducer((count: number) => count + 1, 0)
  const agenda = useListing(present, DAYS_SHOWN, round, setError)
  const { allowed, allow } = useCalendarAccess(round, setError)
  const opener = useOpener(form !== null)
  const hasAccess = agentId !== null && allowed.includes(agentId)

  useEffect(() => {
    const timer = setInterval(listAgain, LIST_EVERY_MS)
    return () => clearInterval(timer)
  }, [])

  const edit = useCallback((draft: EventDraft) => setForm(open => ({ draft, opening: (open?.opening ?? 0) + 1 })), [])
  const open = useCallback((occurrence: CalendarOccurrence) => edit(draftFrom(occurrence, agentId)), [edit, agentId])
  const addEvent = () => edit({ ...blankDraft(), ...(mode === 'month' && { date: selected, endDate: selected }) })

  function choose(mode: Mode) {
    setMode(mode)
    remember(REMEMBERED, mode)
  }

  /** Another event may have been opened while this one was being saved. */
  function finish(opening: number) {
    setForm(open => (open?.opening === opening ? null : open))
    listAgain()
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
        {!form && (
          <Button ref={opener} look="first" onClick={addEvent}>
            <PlusIcon />
            New event
          </Button>
        )}
      </div>
      {form && (
        <EventForm
          key={form.opening}
          opened={form.draft}
          agentId={agentId}
          agentName={name}
          hasAccess={hasAccess}
          onClose={() => setForm(null)}
          onDone={() => finish(form.opening)}
        />
      )}
      {error ? <InlineNotice kind="failure">{error}</InlineNotice> : !agenda && <Loading />}
      {mode === 'month' ? (
        <MonthView
          month={month}
          onMonth={setMonth}
          selected={selected}
          onSelect={setSelected}
          present={present}
          round={round}
          onOpen={open}
        />
      ) : (
        agenda && <Agenda occurrences={agenda.occurrences} present={present} onOpen={open} />
      )}
      <Subscriptions onChanged={listAgain} />
    </Screen>
  )
}
