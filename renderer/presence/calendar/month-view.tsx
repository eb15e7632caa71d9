/*
 * Shows a month as a grid of days with the first entries of each, and below it the list of the
 * selected day. Month and selection belong to the parent and change apart from each other, so
 * paging leaves the selection where it was. The grid and the selected day each have a listing,
 * whose occurrences are grouped by day before cells and list look up theirs. Keys in the grid
 * select another day, draw its month at once where needed, and then move the focus to its button.
 */
import { type KeyboardEvent, useMemo } from 'react'
import { flushSync } from 'react-dom'
import type { CalendarOccurrence } from '../../../bridge/requests/calendar.ts'
import { Button } from '../../ui/button.tsx'
import { IconButton } from '../../ui/icon-button.tsx'
import { ChevronLeftIcon, ChevronRightIcon } from '../../ui/icons.tsx'
import { DayList } from './agenda.tsx'
import {
  byCoveredDay,
  dayByKey,
  dayName,
  GRID_DAYS,
  localTime,
  monthBeside,
  monthGrid,
  monthLabel,
  monthOf,
  timeLabel,
} from './calendar-days.ts'
import { useListing } from './calendar-listing.ts'

/**
 * Only labels the columns, so the order has to match that of the days in `monthGrid`.
 */
const WEEKDAYS = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun']
const SHOWN_IN_A_DAY = 3

interface MonthViewProps {
  /**
   * In the form that `monthOf` gives, which has to be a day of the grid as well: it names the cell
   * that takes the Tab key when the selected day isn't shown.
   */
  month: string
  onMonth: (month: string) => void
  selected: string
  onSelect: (day: string) => void
  /** Today. */
  present: string
  /** Its rise lists again. */
  round: number
  onOpen: (occurrence: CalendarOccurrence) => void
}

export function MonthView({ month, onMonth, selected, onSelect, present, round, onOpen }: MonthViewProps) {
  const grid = monthGrid(month)
  // May still be the listing of another month while the new one loads; its `first` then differs
  // from `grid[0]`, and the grid is marked as busy.
  const { listing } = useListing(grid[0]!, GRID_DAYS, round)
  const days = useMemo(() => byCoveredDay(listing?.occurrences ?? []), [listing])
  // The selected day stays while other months are looked at, so it has a listing of its own.
  const { listing: ofSelected } = useListing(selected, 1, round)
  // `end` is exclusive. When the selection goes from the 13th to the 14th, a listing that still
  // runs from the 13th to the 14th doesn't cover it, and the grid's listing fills in if it does.
  // Day keys compare as text because the year comes first.
  const known = [ofSelected, listing].find(one => one && one.first <= selected && selected < one.end)
  // Undefined while neither listing covers the day. The list is then left out, where an empty one
  // would claim that nothing takes place.
  const selectedDays = useMemo(() => known && byCoveredDay(known.occurrences), [known])

  // The days are one stop of the Tab key, and the selected one may lie in another month.
  const tabDay = grid.includes(selected) ? selected : month

  // One handler serves all days. Only the day buttons carry `data-day`, so keys pressed on an
  // entry do nothing here, and neither do those held with Alt, Ctrl or Meta.
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const from = (event.target as HTMLElement).dataset.day
    const day = from && !event.altKey && !event.ctrlKey && !event.metaKey && dayByKey(from, event.key)
    if (!day) return
    // Comes after the check, so keys that lead to no day, such as Tab, keep their usual effect.
    event.preventDefault()
    const days = event.currentTarget
    // The query below needs the new month in the DOM. Without `flushSync` React would draw it only
    // after this handler, and the button might not be found.
    flushSync(() => {
      // A day of the next month that the grid already shows at its edge is selected by an arrow
      // key without turning the page; the Page keys turn it even then.
      if (!grid.includes(day) || event.key.startsWith('Page')) onMonth(monthOf(day))
      onSelect(day)
    })
    days.querySelector<HTMLElement>(`[data-day="${day}"]`)?.focus()
  }

  // Sets both, since selecting a day alone wouldn't bring back its month.
  function showToday() {
    onMonth(monthOf(present))
    onSelect(present)
  }

  return (
    <div className="flex flex-col gap-5">
      <div>
        <div className="mb-2 flex items-center gap-1">
          <IconButton label="Previous month" small onClick={() => onMonth(monthBeside(month, -1))}>
            <ChevronLeftIcon />
          </IconButton>
          <IconButton label="Next month" small onClick={() => onMonth(monthBeside(month, 1))}>
            <ChevronRightIcon />
          </IconButton>
          <h2 aria-live="polite" className="ml-2 flex-1 font-semibold text-lg">
            {monthLabel(month)}
          </h2>
          <Button small onClick={showToday}>
            Today
          </Button>
        </div>
        <div aria-hidden className="grid grid-cols-7 pb-1.5 text-hint text-xs">
          {WEEKDAYS.map(name => (
            <span key={name} className="px-2">
              {name}
            </span>
          ))}
        </div>
        <ol
          aria-label="Days"
          data-arrow-keys
          onKeyDown={onKeyDown}
          aria-busy={listing?.first !== grid[0]}
          className="@container grid grid-cols-7 gap-px overflow-hidden rounded-box border border-line bg-line"
        >
          {grid.map((day, place) => (
            <DayCell
              // biome-ignore lint/suspicious/noArrayIndexKey: the cells stay, and show other days
              key={place}
              day={day}
              occurrences={days.get(day) ?? []}
              dimmed={monthOf(day) !== month}
              isToday={day === present}
              isSelected={day === selected}
              tabIndex={day === tabDay ? 0 : -1}
              onSelect={onSelect}
              onOpen={onOpen}
            />
          ))}
        </ol>
      </div>
      {selectedDays && (
        <DayList day={selected} occurrences={selectedDays.get(selected) ?? []} present={present} onOpen={onOpen} />
      )}
    </div>
  )
}

interface DayCellProps extends Pick<MonthViewProps, 'onSelect' | 'onOpen'> {
  day: string
  occurrences: CalendarOccurrence[]
  /**
   * Lies outside the month that is shown. It can be selected all the same, and a click doesn't
   * turn to its month.
   */
  dimmed: boolean
  isToday: boolean
  isSelected: boolean
  /** Of the day and of its entries. */
  tabIndex: number
}

function DayCell({ day, occurrences, dimmed, isToday, isSelected, tabIndex, onSelect, onOpen }: DayCellProps) {
  // Five entries give "+2 more"; with three or fewer this is 0 or below, and nothing is said.
  const more = occurrences.length - SHOWN_IN_A_DAY
  // Selects the day first, so the list below follows even for a read-only entry, for which nothing
  // opens.
  function open(occurrence: CalendarOccurrence) {
    onSelect(day)
    if (!occurrence.readOnly) onOpen(occurrence)
  }
  // The `li` is `relative` to bound the stretched area of the day button. The entries are
  // `relative` too and come later, so they lie above that area and get their own clicks; otherwise
  // a click on one would only select the day.
  return (
    <li
      className={`relative flex min-h-[5.6rem] min-w-0 flex-col gap-0.5 p-1 text-xs ${isSelected ? 'bg-chosen' : dimmed ? 'bg-page' : 'bg-card'}`}
    >
      {/* Its reach is the whole day, behind the entries. */}
      <button
        type="button"
        data-day={day}
        tabIndex={tabIndex}
        aria-label={dayName(day)}
        aria-description={occurrences.map(({ title }) => title).join(', ') || undefined}
        aria-pressed={isSelected}
        aria-current={isToday ? 'date' : undefined}
        onClick={() => onSelect(day)}
        className={`grid size-[1.85em] place-items-center rounded-full tabular-nums outline-offset-1 after:absolute after:inset-0 ${isToday ? 'bg-accent font-semibold text-on-accent' : dimmed ? 'text-hint' : 'font-medium'}`}
      >
        {Number(day.slice(8))}
      </button>
      {occurrences.slice(0, SHOWN_IN_A_DAY).map((occurrence, place) => {
        // The tooltip repeats time and title because the cell cuts long ones off, and it names the
        // source of a read-only entry, which is nowhere else in the cell.
        const { title, allDay, start, readOnly, sourceName } = occurrence
        return (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: a feed may name two entries alike
            key={place}
            type="button"
            title={`${timeLabel(occurrence)} · ${title}${readOnly ? ` (${sourceName})` : ''}`}
            tabIndex={tabIndex}
            onClick={() => open(occurrence)}
            className={`relative truncate rounded-[4px] px-1 py-px text-left -outline-offset-1 ${readOnly ? 'inset-ring inset-ring-line text-quiet' : 'bg-accent/15 font-medium hover:bg-accent/25'}`}
          >
            {/* In a narrow day the time would leave nothing of the title. */}
            {!allDay && <span className="block font-normal text-[0.85em] @max-2xl:sr-only">{localTime(start)} </span>}
            {title}
          </button>
        )
      })}
      {more > 0 && <span className="truncate px-1 text-hint @max-2xl:px-0 @max-2xl:text-[0.85em]">+{more} more</span>}
    </li>
  )
}
