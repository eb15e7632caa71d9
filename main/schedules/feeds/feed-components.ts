// A feed as the parser gives it: plain lists. They are read as they are, since the library's classes above them are
// slow for thousands of events, and mistake both zones without a definition and the moved instances of other series.
import ICAL from 'ical.js'

export type Property = [name: string, parameters: Record<string, unknown>, type: string, ...values: unknown[]]
export type Component = [name: string, properties: Property[], components: Component[]]

const BLOCK = /^BEGIN:(VEVENT|VTIMEZONE)\r?$[\s\S]*?^END:\1\r?$/gm

/** What the calendars of a text hold; null for one that was cut short. */
export function parseComponents(text: string): Component[] | null {
  const body = text.slice(text.indexOf('BEGIN:VCALENDAR'))
  try {
    const parsed = ICAL.parse(body)
    const calendars = (typeof parsed[0] === 'string' ? [parsed] : parsed) as Component[]
    return calendars.flatMap(([, , components]) => components)
  } catch {
    // One wrong line makes the parser give up on all, but should cost its own event only.
    return body.includes('END:VCALENDAR') ? (body.match(BLOCK) ?? []).flatMap(parseAlone) : null
  }
}

function parseAlone(block: string): Component[] {
  try {
    return [ICAL.parse(block.trimEnd()) as Component]
  } catch {
    return []
  }
}

export const property = ([, properties]: Component, name: string) => properties.find(([found]) => found === name)

export const allProperties = ([, properties]: Component, name: string) => properties.filter(([found]) => found === name)

export function textOf(component: Component, name: string): string {
  const value = property(component, name)?.[3]
  return typeof value === 'string' ? value : ''
}
