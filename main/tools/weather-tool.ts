/*
 * Answers a companion's question about the weather in two stages: a place name is resolved to
 * coordinates, and the forecast for these becomes a short text. Only a name that comes down to one
 * place leads to a forecast; otherwise the answer says that nothing was found or lists the
 * candidates. Each request goes through one helper that sets the time limit, checks the answer's
 * shape and rewords failures. No state is kept between calls.
 */
import { z } from 'zod'
import { cutText } from '../../ground/cut-text.ts'
import { buildValue } from '../settings/build-values.ts'
import { type AgentTool, answered, textArgument } from './agent-tool.ts'
import { forecast, writeReport } from './weather-report.ts'

export const WEATHER_TOOL_NAME = 'get_weather'

const SERVICE_LIMIT_MS = 15_000
const LONGEST_PLACE = 100

const part = z.string().nullish()
/**
 * The parts of the name may be missing, but a result without coordinates makes the whole answer
 * unreadable.
 */
const places = z.object({
  results: z
    .array(z.object({ name: part, admin1: part, country: part, latitude: z.number(), longitude: z.number() }))
    .nullish(),
})

export const createWeatherTool = (read: { home(): string }): AgentTool => ({
  name: WEATHER_TOOL_NAME,
  label: 'Check the weather',
  description:
    "Check the weather and the next days' forecast for a place, including air pressure and whether it's rising or falling. Leave the place out for the user's home town.",
  parameters: {
    type: 'object',
    properties: {
      place: { type: 'string', description: "A town or city, e.g. 'Edinburgh'. Leave out for the user's home town." },
    },
  },
  execute: answered(async args => {
    // The home town is read at each call, so a change to it counts from the next question on. A
    // place of spaces alone falls back to it too.
    const place = textArgument(args.place).trim() || read.home().trim()
    if (place !== '') return weatherReport(cutText(place, LONGEST_PLACE))
    throw new Error("Which place? The user hasn't set a home town (Connectors → Weather), so ask them or name a town.")
  }),
})

async function weatherReport(name: string): Promise<string> {
  const [place, ...others] = await findPlaces(name)
  if (!place) return `Couldn't find a place called "${name}".`
  // This is an answer and not an error: with the full names before it, a companion can ask again
  // for one of them.
  if (others.length > 0)
    return `Couldn't find a place called "${name}". There are: ${[place, ...others].map(fullName).join('; ')}.`
  // With the timezone "auto" the current and the hourly times are both local to the place, which
  // pressureTrend needs to compare them as text. Three days of hours also leave a full day ahead
  // late in the evening.
  const weather = await askService(forecast, `${buildValue('weatherApiUrl')}/v1/forecast`, {
    latitude: `${place.latitude}`,
    longitude: `${place.longitude}`,
    current: 'temperature_2m,apparent_temperature,weather_code,wind_speed_10m,relative_humidity_2m,surface_pressure',
    daily: 'weather_code,temperature_2m_max,temperature_2m_min,precipitation_probability_max,sunrise,sunset',
    hourly: 'surface_pressure',
    timezone: 'auto',
    forecast_days: '3',
  })
  return writeReport(fullName(place), weather)
}

type Place = NonNullable<z.infer<typeof places>['results']>[number]

const fullName = ({ name, admin1, country }: Place) => [name, admin1, country].filter(Boolean).join(', ')

/**
 * The service knows a "Portland", but nothing called "Portland, Maine", as people and models write it. Several when it isn't
 * clear which is meant: "Paris, TX" isn't the largest of them.
 */
async function findPlaces(name: string): Promise<Place[]> {
  // The name as it stands goes first, and only its top result is asked for. A plain "Portland"
  // therefore gives one place and no list.
  const found = await placesCalled(name, 1)
  const [town, ...around] = name
    .toLowerCase()
    .split(',')
    .map(part => part.trim())
  // Without a comma there is nothing to narrow down by, so the empty result stands.
  if (found.length > 0 || !town || around.length === 0) return found
  const towns = await placesCalled(town, 20)
  const isNamed = (region?: string | null) => around.includes(region?.toLowerCase() ?? '-')
  const inCountry = towns.filter(({ country }) => isNamed(country))
  // Of "Portland, ME, United States" the country alone says too little; "Florence, Toscana, Italy" has only one there.
  const isEnough = around.length === 1 || inCountry.length === 1
  // A region decides before a country. "Portland, Maine, United States" finds Maine by its region;
  // "Portland, United States" takes the first in that country. "Portland, ME, United States"
  // matches no region and two towns in the country, so all the towns go back.
  const meant = towns.find(({ admin1 }) => isNamed(admin1)) ?? (isEnough ? inCountry[0] : undefined)
  return meant ? [meant] : towns
}

async function placesCalled(name: string, count: number) {
  const query = { name, count: `${count}`, language: 'en' }
  return (await askService(places, `${buildValue('placesApiUrl')}/v1/search`, query)).results ?? []
}

async function askService<Answer>(shape: z.ZodType<Answer>, address: string, query: Record<string, string>) {
  try {
    // The signal covers reading the body as well as connecting. Each request has its own limit,
    // and one question can take three of them.
    const signal = AbortSignal.timeout(SERVICE_LIMIT_MS)
    const response = await fetch(`${address}?${new URLSearchParams(query)}`, { signal })
    const text = await response.text()
    if (!response.ok) throw new Error(`The weather service answered ${response.status}.`)
    return shape.parse(JSON.parse(text))
  } catch (error) {
    throw inWords(error as Error)
  }
}

/** What the network and the parser say is no sentence that a companion could pass on. */
function inWords(failure: Error): Error {
  // fetch rejects with a TypeError when the connection fails, and JSON.parse throws a SyntaxError.
  // What is left, such as the error with the status, passes through as it is.
  if (failure.name === 'TimeoutError') return new Error("The weather service didn't answer in time.")
  if (failure instanceof TypeError) return new Error("Tallowmere couldn't reach the weather service.")
  const isUnreadable = failure instanceof SyntaxError || failure instanceof z.ZodError
  return isUnreadable ? new Error("The weather service's answer can't be read.") : failure
}
