/*
 * Draws calendar occurrences as sections, one for each day, in order of date. Agenda groups the
 * list by the day on which each entry starts and hands every group to DayList, which draws the
 * heading and a button for each entry. Pressing a button passes its occurrence to onOpen;
 * read-only ones are disabled and carry the name of their source instead.
 */
import { memo } from 'react'
import type { CalendarOccurrence } from '../../../bridge/requests/calendar.ts'
import { BellIcon } from '../../ui/icons.tsx'
import { Badge } from '../../ui/states/badge.tsx'
import { EmptyList } from '../../ui/states/empty-state.tsx'
import { dayKey, dayLabel, timeLabel } from './calendar-days.ts'

/**
 * The calendar's screen asks for this many days too, so the sentence about an empty list stays
 * true to what was read.
 */
export const DAYS_SHOWN = 60

interface ListProps {
  occurrences: CalendarOccurrence[]
  /** Today. */
  present: string
  onOpen: (occurrence: CalendarOccurrence) => void
}

/** What began before today and still runs stands under its first day. */
export const Agenda = memo(({ occurrences, ...rest }: ListProps) => {
  // Keys are YYYY-MM-DD, so comparing them as text puts them in order of time, and no two are
  // equal after grouping. Within a day the entries keep the order in which they came.
  const days = [...Map.groupBy(occurrences, dayKey)].sort(([a], [b]) => (a < b ? -1 : 1))
  if (days.length === 0) return <EmptyList>Nothing in the next {DAYS_SHOWN} days.</EmptyList>
  return (
    <div className="flex flex-col gap-5">
      {days.map(([day, occurrences]) => (
        <DayList key={day} day={day} occurrences={occurrences} bells {...rest} />
      ))}
    </div>
  )
})

/**
 * Agenda never passes an empty day, since a group exists only through its entries; the sentence
 * for an empty one serves a caller that names the day itself. Bells are drawn only where they are
 * asked for.
 */
export function DayList({ day, occurrences, present, bells, onOpen }: ListProps & { day: string; bells?: boolean }) {
  const label = dayLabel(day, present)
  return (
    <section aria-label={label} className="-mx-3 px-3 [contain-intrinsic-height:auto_120px] [content-visibility:auto]">
      <h2 className={`mb-1 border-line border-b pb-1.5 font-semibold ${day === present ? 'text-accent' : ''}`}>
        {label}
      </h2>
      {occurrences.length === 0 && <p className="py-2 text-quiet">Nothing that day.</p>}
      {occurrences.map((occurrence, place) => (
        <button
          // biome-ignore lint/suspicious/noArrayIndexKey: a feed may name two entries alike
          key={`${occurrence.id} ${place}`}
          type="button"
          disabled={occurrence.readOnly}
          onClick={() => onOpen(occurrence)}
          className="-mx-3 flex min-h-9 w-[calc(100%+24px)] items-center gap-3 rounded-control px-3 text-left -outline-offset-2 transition-colors enabled:hover:bg-hover"
        >
          <span className="w-[10.5em] shrink-0 text-quiet text-sm tabular-nums">{timeLabel(occurrence)}</span>
          <span className="min-w-0 flex-1 truncate text-quiet">
            <span className={`text-ink ${occurrence.readOnly ? '' : 'font-medium'}`}>{occurrence.title}</span>
            {occurrence.location && <span className="ml-2.5 text-sm">{occurrence.location}</span>}
          </span>
          {bells && occurrence.reminderMinutes !== null && (
            <span role="img" aria-label="Reminder set" title="Reminder set" className="text-quiet">
              <BellIcon size={14} />
            </span>
          )}
          {occurrence.readOnly && <Badge>{occurrence.sourceName}</Badge>}
        </button>
      ))}
    </section>
  )
}
