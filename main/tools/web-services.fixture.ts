// The weather service and the GIF search: they know three places and a hug.
import { serveOnLoopback } from '../../platform/loopback.fixture.ts'

/** The largest first, and by the town's name alone. */
const PLACES = [
  { name: 'Edinburgh', admin1: '', country: 'United Kingdom', latitude: 55.95, longitude: -3.19 },
  { name: 'Portland', admin1: 'Oregon', country: 'United States', latitude: 45.52, longitude: -122.68 },
  { name: 'Portland', admin1: 'Maine', country: 'United States', latitude: 43.66, longitude: -70.26 },
]

/** With the gaps that a real one has. */
const FORECAST = {
  current: {
    time: '2026-12-26T13:15',
    temperature_2m: 0,
    weather_code: 61,
    wind_speed_10m: null,
    relative_humidity_2m: 81,
    surface_pressure: 1013.4,
  },
  hourly: {
    time: ['12', '13', '14', '15'].map(hour => `2026-12-26T${hour}:00`),
    surface_pressure: [1030, 1013.4, null, 1009.6],
  },
  daily: {
    time: ['2026-12-26', '2026-12-27', '2026-12-28'],
    weather_code: [3, 4, 73],
    temperature_2m_min: [-1, 2, 3],
    temperature_2m_max: [7.5, 8, 9],
    precipitation_probability_max: [40, null, 5],
    sunrise: ['2026-12-26T08:43'],
    sunset: ['2026-12-26T15:44'],
  },
}

/** `env` leads the application to them. */
export async function webServices(gifMediaHost: string) {
  // A search for "hug" returns this second, after a copy whose type is "sticker", so a reader that
  // takes the first result blindly gets the wrong one.
  const hug = { id: 1, title: 'A hug', file: { md: { gif: { url: `https://${gifMediaHost}/hug.gif` } } } }
  const asked: URL[] = []
  const { url } = await serveOnLoopback((request, response) => {
    // request.url holds only the path and the query, and URL needs a base to parse them. The host
    // in it plays no part.
    const address = new URL(request.url!, 'http://service')
    const { name = '', count, q } = Object.fromEntries(address.searchParams)
    // The whole name has to match, so "Portland, Maine" finds nothing, while "portland" finds two
    // with a count of 20 and only Oregon's with a count of 1. Without a count, Number gives NaN
    // and the slice is empty.
    const results = PLACES.filter(place => place.name.toLowerCase() === name.toLowerCase()).slice(0, Number(count))
    const answer = (value: object) => void response.end(JSON.stringify(value))
    // Noted before any answer goes out, so whoever has the answer finds its request here, the
    // refused ones too.
    asked.push(address)
    if (name === 'Busy') response.writeHead(429).end()
    else if (address.pathname === '/v1/search') answer(results.length > 0 ? { results } : {})
    else if (address.pathname === '/v1/forecast') answer(FORECAST)
    else answer({ data: { data: q === 'hug' ? [{ ...hug, type: 'sticker', title: 'No GIF' }, hug] : [] } })
  })
  // One server stands behind all three addresses, and the path tells the requests apart.
  const env = {
    TALLOWMERE_PLACES_API_URL: url,
    TALLOWMERE_WEATHER_API_URL: url,
    TALLOWMERE_GIF_API_URL: url,
    TALLOWMERE_GIF_API_KEY: 'k1'.repeat(32),
  }
  return { asked, env }
}
