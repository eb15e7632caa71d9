// A feed as the parser gives it: plain lists. They are read as they are, since the library's classes above them are
// slow for thousands of events, and mistake both zones without a definition and the moved instances of other series.
import ICAL from 'ical.js'

export type Property = [name: string, parameters: Record<string, unknown>, type: string, ...values: unknown[]]
export type Component = [name: string, properties: Property[], components: Component[]]

/** "tzone://Microsoft/Utc" stands in Outlook's calendars without the quotation marks that it needs. */
const ZONE_WITH_COLON = /;TZID=([^":;\r\n]*:[^":;\r\n]*)(?=:\d{8})/g

/** What the calendars of a text hold; null for one that was cut short, or only speaks of a calendar. */
export function parseComponents(text: string): Component[] | null {
  const body = text.slice(text.indexOf('BEGIN:VCALENDAR')).replace(ZONE_WITH_COLON, ';TZID="$1"')
  try {
    const parsed = ICAL.parse(body)
    const calendars = (typeof parsed[0] === 'string' ? [parsed] : parsed) as Component[]
    const components = calendars.flatMap(([, , components]) => components)
    if (components.some(([name]) => name === 'vevent')) return components
  } catch {
    // One wrong line makes the parser give up on all.
  }
  return parseLineByLine(body)
}

/** Lines that say when an event is: without one of them it would be shown at a wrong time. */
const TIMING = /^(DTSTART|RRULE|RECURRENCE-ID)[;:]/i

/** For feeds that were written carelessly: a wrong line costs only itself, or its event. */
function parseLineByLine(body: string): Component[] | null {
  const lines = body
    .replace(/\r+\n?/g, '\n')
    .replace(/\n[ \t]/g, '')
    .split('\n')
    .map(line => line.trim())
  if (!lines.includes('END:VCALENDAR')) return null
  const found: Component[] = []
  const untimely = new Set<Component | undefined>()
  let open: Component[] = []
  for (const line of lines) {
    const [, edge, name = ''] = /^(begin|end):(\w+)$/.exec(line.toLowerCase()) ?? []
    if (edge === 'begin') {
      const component: Component = [name, [], []]
      // Events and time zones never lie inside another component: one that is still open was only never closed.
      if (name === 'vevent' || name === 'vtimezone') open = []
      const siblings = open.at(-1)?.[2] ?? found
      siblings.push(component)
      open.push(component)
    } else if (edge === 'end') open.pop()
    else if (line !== '') {
      const parsed = parseLine(line)
      if (parsed) open.at(-1)?.[1].push(parsed)
      else if (TIMING.test(line)) untimely.add(open[0])
    }
  }
  return found.filter(component => !untimely.has(component))
}

function parseLine(line: string): Property | null {
  // Rules come in small letters, with spaces, or with parts that say nothing.
  const tidy = /^RRULE:/i.test(line) ? line.toUpperCase().replace(/\s|;\w+=(?=;|$)/g, '') : line
  try {
    return ICAL.parse.property(tidy) as Property
  } catch {
    return null
  }
}

/** Some programs write every property that they know, with or without a value. */
const isFilled = ([, , type, value]: Property) =>
  type === 'recur' ? Boolean((value as { freq?: string }).freq) : /[^-T:\s]/.test(String(value)) || type === 'text'

export const property = ([, properties]: Component, name: string) =>
  properties.find(one => one[0] === name && isFilled(one))

export const allProperties = ([, properties]: Component, name: string) =>
  properties.filter(one => one[0] === name && isFilled(one))

export function textOf(component: Component, name: string): string {
  const value = property(component, name)?.[3]
  return typeof value === 'string' ? value : ''
}
