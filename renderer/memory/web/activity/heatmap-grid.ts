// Commits counted by the local day on which they were made, in columns of weeks.
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']

export interface HeatmapDay {
  date: string
  count: number
  /** False for the days of this week that are still to come. */
  inRange: boolean
  /** From 0 to 4. */
  level: number
}

interface HeatmapMonth {
  week: number
  label: string
}

interface HeatmapGrid {
  /** The oldest first, each from Monday to Sunday. */
  weeks: HeatmapDay[][]
  total: number
  max: number
  months: HeatmapMonth[]
}

const twoDigits = (value: number) => String(value).padStart(2, '0')

export const localDateKey = (date: Date) =>
  `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`

const levelFor = (count: number, max: number) => (count > 0 && max > 0 ? Math.min(4, Math.ceil((count / max) * 4)) : 0)

export function buildHeatmap(timestamps: number[], today: Date, weekCount = 26): HeatmapGrid {
  const byDay = Map.groupBy(timestamps.filter(Boolean), timestamp => localDateKey(new Date(timestamp)))
  const todayIndex = (weekCount - 1) * 7 + ((today.getDay() + 6) % 7)
  // By the calendar, since not every day has 24 hours.
  const dateAt = (index: number) =>
    new Date(today.getFullYear(), today.getMonth(), today.getDate() - todayIndex + index, 12)

  const days = Array.from({ length: weekCount * 7 }, (_, index) => {
    const date = localDateKey(dateAt(index))
    const inRange = index <= todayIndex
    return { date, inRange, count: inRange ? (byDay.get(date)?.length ?? 0) : 0 }
  })
  const max = Math.max(0, ...days.map(({ count }) => count))
  const weeks = Array.from({ length: weekCount }, (_, week) =>
    days.slice(week * 7, week * 7 + 7).map(day => ({ ...day, level: levelFor(day.count, max) })),
  )
  const months = weeks
    .map((_, week) => ({ week, label: MONTHS[dateAt(week * 7).getMonth()]! }))
    .filter(({ label }, week, all) => label !== all[week - 1]?.label)
  return { weeks, total: days.reduce((sum, { count }) => sum + count, 0), max, months }
}
