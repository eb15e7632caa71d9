// The words and names in imported files. They are a format: with other ones, the next import finds everything changed, and
// companions take the lines around a conversation for what was said in it (`FRAME` in the runtime's `tools/archives.ts`).

export const MONTHS = [
  ...['January', 'February', 'March', 'April', 'May', 'June'],
  ...['July', 'August', 'September', 'October', 'November', 'December'],
]

/** A text as a word of a file name. */
export function slug(value: string, fallback: string): string {
  const words = value
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
  return words.replace(/^-/, '').slice(0, 40).replace(/-$/, '') || fallback
}

/** What stands for a conversation's id in the names of its files. */
export const idPart = (id: string) =>
  id
    .replace(/[^A-Za-z0-9]/g, '')
    .slice(0, 8)
    .toLowerCase() || 'x'

// All in UTC.

/** "3 May 2024" */
export function longDate(at: number): string {
  const date = new Date(at)
  return `${date.getUTCDate()} ${MONTHS[date.getUTCMonth()]} ${date.getUTCFullYear()}`
}

/** "2024-05-03" */
export const day = (at: number) => new Date(at).toISOString().slice(0, 10)

/** "2024-05-03 14:07 UTC" */
export function minute(at: number): string {
  const time = new Date(at).toISOString()
  return `${time.slice(0, 10)} ${time.slice(11, 16)} UTC`
}

/** Paths in a memory begin with it; a repository on Ruror Oviva holds the same tree without. */
export const HISTORY = 'history/'

export const belowHistory = (path: string) => (path.startsWith(HISTORY) ? path.slice(HISTORY.length) : path)
