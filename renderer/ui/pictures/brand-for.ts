// Which brand a name, an address or a command line speaks of.
import { brandIcons } from './brand-icons.ts'

/** A shorter name is part of too many words. */
const SHORTEST_PART = 5

const EXTRA: Record<string, string[]> = {
  elevenlabs: ['11labs', 'eleven'],
  googlecalendar: ['gcal'],
  homeassistant: ['hass'],
  postgresql: ['postgres'],
}

const SLUGS = Object.keys(brandIcons).sort((a, b) => b.length - a.length)

const squash = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '')

export function brandFor(...texts: (string | null | undefined)[]): string | null {
  const words = texts
    .join(' ')
    .toLowerCase()
    .split(/[^a-z0-9]+/)
  const haystack = words.join('')
  const occurs = (name: string) => (name.length >= SHORTEST_PART ? haystack.includes(name) : words.includes(name))
  return SLUGS.find(slug => [slug, squash(brandIcons[slug]!.title), ...(EXTRA[slug] ?? [])].some(occurs)) ?? null
}
