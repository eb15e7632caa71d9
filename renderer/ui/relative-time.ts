const MINUTE = 60_000

/** How long ago a time was, in few characters; nothing for an unknown time. */
export function relativeTime(timestamp: number | null | undefined, now = Date.now()): string {
  if (!timestamp) return ''
  const minutes = Math.floor((now - timestamp) / MINUTE)
  if (minutes < 1) return 'now'
  if (minutes < 60) return `${minutes}m`
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return `${hours}h`
  const days = Math.floor(hours / 24)
  if (days < 7) return `${days}d`
  return new Date(timestamp).toLocaleDateString(undefined, { month: 'short', day: 'numeric' })
}

/** The same as part of a sentence: "just now", "5m ago", and from a week on the date, after `beforeDate`. */
export function ago(timestamp: number, now = Date.now(), beforeDate = ''): string {
  const age = relativeTime(timestamp, now)
  if (age === 'now') return 'just now'
  // In some languages a date begins with a digit too.
  return /^\d+[mhd]$/.test(age) ? `${age} ago` : age && beforeDate + age
}

/** A moment in the person's zone and language, with its year only when that is another; nothing for what isn't one. */
export function messageTime(iso: string | null | undefined, now = new Date()): string | undefined {
  const date = new Date(iso || Number.NaN)
  if (Number.isNaN(date.getTime())) return undefined
  const year = date.getFullYear() === now.getFullYear() ? undefined : 'numeric'
  const day = { weekday: 'short', day: 'numeric', month: 'short', year } as const
  return date.toLocaleString(undefined, { ...day, hour: '2-digit', minute: '2-digit' })
}

/** A moment in full, for lists and facts. */
export const dateAndTime = (moment: string | number) =>
  new Date(moment).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' })
