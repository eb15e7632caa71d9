import { splitFront } from './front-block.ts'

/** As other programs' templates leave them. */
const EMPTY = /^(?:name|description):[ \t]*(?:""|'')?[ \t]*\r?\n(?![ \t])/gim

/** The text of a new note with the fields that each has. Those that it says by itself stay as they are. */
export function withFields(path: string, text: string, description: string): string {
  const parts = path.replace(/\.[^./]*$/, '').split('/')
  const fields = { name: parts.findLast(part => part !== 'SKILL'), description }
  const block = splitFront(text)?.block ?? ''
  // A line across a text is none of its fields.
  const hasOwn = /^[a-z_-]+:/im.test(block)
  const own = hasOwn ? block.replace(EMPTY, '') : ''
  const missing = Object.entries(fields).filter(([field]) => !new RegExp(`^${field}:`, 'im').test(own))
  const front = missing.map(([field, value]) => `${field}: ${value}\n`).join('') + own
  return hasOwn ? text.replace(block, () => front) : `---\n${front}---\n\n${text}`
}
