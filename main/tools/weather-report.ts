// The weather service's numbers as a few lines that a companion can read out.
import { z } from 'zod'

/** The codes of the World Meteorological Organization. */
const CODES: Record<number, string> = {
  0: 'clear sky',
  1: 'mainly clear',
  2: 'partly cloudy',
  3: 'overcast',
  45: 'fog',
  48: 'freezing fog',
  51: 'light drizzle',
  53: 'drizzle',
  55: 'heavy drizzle',
  56: 'freezing drizzle',
  57: 'heavy freezing drizzle',
  61: 'light rain',
  63: 'rain',
  65: 'heavy rain',
  66: 'freezing rain',
  67: 'heavy freezing rain',
  71: 'light snow',
  73: 'snow',
  75: 'heavy snow',
  77: 'snow grains',
  80: 'light showers',
  81: 'showers',
  82: 'violent showers',
  85: 'snow showers',
  86: 'heavy snow showers',
  95: 'thunderstorm',
  96: 'thunderstorm with hail',
  99: 'thunderstorm with heavy hail',
}

/** The service writes null where it has no reading. */
const reading = z.number().optional().catch(undefined)
/**
 * The inner catch turns one bad entry into undefined and keeps its place, so the value at an index
 * still belongs to the time at that index. The outer one turns anything that isn't an array into
 * an empty list.
 */
const readings = z.array(reading).catch([])
const texts = z.array(z.string().catch('')).catch([])

const current = z.object({
  time: z.string().catch(''),
  temperature_2m: reading,
  apparent_temperature: reading,
  weather_code: reading,
  wind_speed_10m: reading,
  relative_humidity_2m: reading,
  surface_pressure: reading,
})
const hourly = z.object({ time: texts, surface_pressure: readings })
const daily = z.object({
  time: texts,
  weather_code: readings,
  temperature_2m_max: readings,
  temperature_2m_min: readings,
  precipitation_probability_max: readings,
  sunrise: texts,
  sunset: texts,
})

/**
 * A part that is null or absent passes, and the report goes without it. A part of another kind,
 * such as a string, still fails the parse.
 */
export const forecast = z.object({ current: current.nullish(), hourly: hourly.nullish(), daily: daily.nullish() })

const wordsFor = (code: number | undefined) => CODES[code ?? -1] ?? 'unknown'
/**
 * "2026-12-26T08:43" gives "08:43". An index past the end of the list arrives as undefined and,
 * like an empty text, gives "?".
 */
const timeOfDay = (dateTime = '') => dateTime.split('T')[1] || '?'

export function writeReport(label: string, { current, hourly, daily }: z.output<typeof forecast>): string {
  const trend = hourly && pressureTrend(hourly, current?.time)
  const lines = [
    `Weather for ${label}:`,
    current?.temperature_2m !== undefined && nowLine(current),
    trend && `Pressure: ${trend}.`,
    ...(daily?.time.map((_date, day) => dayLine(daily, day)) ?? []),
    'Weather data by Open-Meteo',
  ]
  // Parts without data have left false, undefined or null in the list, and these must go before
  // the join.
  return lines.filter(Boolean).join('\n')
}

function nowLine(now: z.output<typeof current>): string {
  // The felt temperature falls back to the measured one, so that has to be taken out first.
  // writeReport calls this only when there is a measured one.
  const { temperature_2m: temperature, apparent_temperature: felt = temperature } = now
  const { wind_speed_10m: wind = '?', relative_humidity_2m: humidity = '?' } = now
  const pressure = now.surface_pressure === undefined ? '?' : Math.round(now.surface_pressure)
  return `Now: ${wordsFor(now.weather_code)}, ${temperature}°C (feels like ${felt}°C), wind ${wind} km/h, humidity ${humidity}%, pressure ${pressure} hPa.`
}

function dayLine(days: z.output<typeof daily>, day: number): string {
  const label = ['Today', 'Tomorrow'][day] ?? days.time[day]
  // With `??` a reading of 0 stays 0; only a missing one becomes "?".
  const range = `${days.temperature_2m_min[day] ?? '?'}–${days.temperature_2m_max[day] ?? '?'}`
  const chance = days.precipitation_probability_max[day] ?? 0
  return `${label}: ${wordsFor(days.weather_code[day])}, ${range}°C, ${chance}% chance of rain, sunrise ${timeOfDay(days.sunrise[day])}, sunset ${timeOfDay(days.sunset[day])}.`
}

/** From the current hour on. */
export function pressureTrend(hours: z.output<typeof hourly>, now = ''): string | undefined {
  // "2026-12-26T13:15" is cut to "2026-12-26T13". As text, "2026-12-26T12:00" sorts before that
  // and "2026-12-26T13:00" after it, so the running hour is the first to match. Without a time, or
  // when no hour matches, the window starts at index 0.
  const thisHour = now.slice(0, 13)
  const start = Math.max(
    0,
    hours.time.findIndex(time => time >= thisHour),
  )
  // 25 hourly readings span 24 hours. Gaps are dropped after the slice, as dropping them earlier
  // would shift the start and stretch the window past a day.
  const window = hours.surface_pressure.slice(start, start + 25).filter(pressure => pressure !== undefined)
  if (window.length < 2) return
  const [first, last] = [window[0]!, window.at(-1)!]
  // Readings have one decimal, which a difference of two doesn't keep exactly.
  const change = Number((last - first).toFixed(2))
  const direction = change < 0 ? 'falling' : 'rising'
  // From 1013.4 to 1009.6 the change is -3.8, so "falling"; from 6 on it is "fast". No change at
  // all counts as "steady", whatever the direction says.
  const words = Math.abs(change) < 3 ? 'steady' : Math.abs(change) < 6 ? direction : `${direction} fast`
  // Rounded only for display, after the change was worked out: 1013.4 and 1009.6 show as 1013 →
  // 1010.
  const [from, to, lowest, highest] = [first, last, Math.min(...window), Math.max(...window)].map(Math.round)
  return `${words} over the next 24 hours (${from} → ${to} hPa, range ${lowest}–${highest})`
}
