// The fields at the top of a note or a skill. People and programs write them by hand, so each is read for itself: one
// that isn't YAML counts as it stands, and spoils no other.
import { parse } from 'yaml'

const FIELD = /^([A-Za-z_-]+):(.*)$/
/** Quoted, or a block of lines below. */
const WRITTEN_OUT = /^\s*(?:["']|[|>][-+\d]*\s*$)/

/** By their names in lower case. A value that isn't text, such as a list, is left out. */
export function frontFields(block: string): Map<string, string> {
  const fields = new Map<string, string>()
  const lines = block.split(/\r?\n/)
  lines.forEach((line, at) => {
    const [, key, value = ''] = FIELD.exec(line) ?? []
    if (!key) return
    const next = lines.findIndex((later, place) => place > at && /^\S/.test(later))
    const below = lines.slice(at + 1, next === -1 ? undefined : next)
    const isLong = WRITTEN_OUT.test(value) || below.some(more => more.trim() !== '')
    const read = isLong ? textIn([line, ...below].join('\n'), key) : undefined
    fields.set(key.toLowerCase(), read ?? value.trim().replace(/^["']|["']$/g, ''))
  })
  return fields
}

function textIn(yaml: string, key: string): string | undefined {
  try {
    const value: unknown = parse(yaml)?.[key]
    return typeof value === 'string' ? value.trim() : ''
  } catch {
    return undefined
  }
}
