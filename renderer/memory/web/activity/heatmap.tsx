/*
 * Draws the commits of the last 26 weeks as an SVG calendar, a column for each week and a row for
 * each weekday, with a legend below. The commit times go through buildHeatmap, which returns the
 * weeks, the month names and the total, and each day up to today becomes a Day. The chosen day
 * belongs to the caller: it comes in as a date key and a press reports the new choice through
 * onDay.
 */
import { type KeyboardEvent, useMemo } from 'react'
import type { MemoryCommit } from '../../../../bridge/requests/memory.ts'
import { counted } from '../../../ui/counted.ts'
import { arrowList } from '../../../ui/keyboard/arrow-list.ts'
import { buildHeatmap, type HeatmapDay } from './heatmap-grid.ts'

const HEATMAP_WEEKS = 26
const CELL = 11
const STEP = CELL + 3
/**
 * The viewBox follows from these sizes: 26 + 26 × 14 = 390 wide and 14 + 7 × 14 = 112 high.
 * Changing a size or the number of weeks means changing the viewBox too.
 */
const GUTTER = 26
const BAND = 14
/**
 * Rows count from Monday as 0, the order in which buildHeatmap fills a week.
 */
const WEEKDAYS = { Mon: 0, Wed: 2, Fri: 4 }
/**
 * Indexed by a day's level, so it needs one entry for each level from 0 to 4.
 */
const LEVEL_FILL = [0, 30, 55, 80, 100].map(share => `color-mix(in oklab, var(--accent) ${share}%, var(--border))`)

const changes = (count: number) => counted(count, 'change')

interface HeatmapProps {
  commits: MemoryCommit[]
  /**
   * A local date such as 2024-03-09, in the form localDateKey gives, or null when no day is
   * chosen.
   */
  day: string | null
  onDay(day: string | null): void
}

export function Heatmap({ commits, day, onDay }: HeatmapProps) {
  const { weeks, months, total } = useMemo(() => {
    const times = commits.map(({ timestamp }) => timestamp)
    return buildHeatmap(times, new Date(), HEATMAP_WEEKS)
  }, [commits])
  return (
    <div>
      {/* biome-ignore lint/a11y/useSemanticElements: a drawing with buttons in it */}
      <svg
        ref={arrowList}
        viewBox="0 0 390 112"
        role="group"
        aria-label="Changes by day"
        className="w-full overflow-visible"
      >
        <g aria-hidden className="fill-hint" fontSize={10}>
          {months.map(({ week, label }, index) => (
            // A month of which only the last week is in the picture has no room for its name.
            <text key={week} x={GUTTER + week * STEP} y={9} opacity={months[index + 1]?.week === week + 1 ? 0 : 1}>
              {label}
            </text>
          ))}
          {Object.entries(WEEKDAYS).map(([name, row]) => (
            <text key={name} y={BAND + row * STEP + 9}>
              {name}
            </text>
          ))}
        </g>
        {weeks.map((days, week) =>
          days
            .filter(({ inRange }) => inRange)
            .map((cell, row) => <Day key={cell.date} {...{ cell, week, row, onDay }} chosen={cell.date === day} />),
        )}
      </svg>
      <div className="mt-2 flex flex-wrap items-center gap-[3px] text-hint text-xs">
        <span className="mr-auto">{changes(total)} in the last 6 months</span>
        <span className="flex items-center gap-[3px]">
          Less
          {LEVEL_FILL.map(background => (
            <span key={background} style={{ background }} className="size-2 rounded-[2px]" />
          ))}
          More
        </span>
      </div>
    </div>
  )
}

interface DayProps extends Pick<HeatmapProps, 'onDay'> {
  cell: HeatmapDay
  week: number
  /**
   * Days to come stand only at the end of the last week, so filtering them out leaves the index of
   * the others equal to their weekday.
   */
  row: number
  chosen: boolean
}

function Day({ cell: { date, count, level }, week, row, chosen, onDay }: DayProps) {
  const label = `${date}: ${changes(count)}`
  // Pressing the chosen day again takes the choice back.
  const onClick = () => onDay(chosen ? null : date)
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter' && event.key !== ' ') return
    // Keeps the space key from scrolling the page. A rect has no key handling of its own, unlike a
    // real button.
    event.preventDefault()
    onClick()
  }
  const asButton = { role: 'button', 'aria-pressed': chosen, cursor: 'pointer', onClick, onKeyDown }
  return (
    <rect
      x={GUTTER + week * STEP}
      y={BAND + row * STEP}
      width={CELL}
      height={CELL}
      rx={2.5}
      aria-label={label}
      style={{ fill: LEVEL_FILL[level] }}
      className={`outline-offset-1 ${chosen ? 'stroke-[1.5] stroke-ink' : ''}`}
      {...(count > 0 ? asButton : { role: 'img' })}
    >
      <title>{label}</title>
    </rect>
  )
}
