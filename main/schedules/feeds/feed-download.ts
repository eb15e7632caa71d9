// Fetches a calendar by its private link. No failure repeats any part of the link.
import { isUtf8 } from 'node:buffer'
import { DownloadTooBig, readCapped, safeFetch } from '../../system/guarded-download.ts'

export const MAX_ICS_BYTES = 5 * 1024 * 1024
const DOWNLOAD_MS = 20_000

export const TOO_BIG = 'That calendar is too big to import.'
export const UNREACHED = "The calendar server couldn't be reached."
export const NO_CALENDAR = "That link isn't an iCal calendar."

export function normaliseUrl(link: string): string {
  // webcal: is swapped for https: before parsing, so such a link passes the protocol check that
  // refuses http:. URL.parse gives null for nonsense, where `new URL` would throw.
  const url = URL.parse(link.trim().replace(/^webcal:\/\//i, 'https://'))
  if (!url) throw new Error("That isn't a link. Paste the calendar's whole private address.")
  if (url.protocol !== 'https:') throw new Error('Calendar links must start with https:// (or webcal://).')
  if (url.username || url.password) {
    throw new Error("That link has a password in it; use the calendar's private address instead.")
  }
  return url.href
}

/** No text when the calendar is still the one that `etag` names. */
export async function fetchIcs(link: string, etag?: string): Promise<{ text: string | null; etag?: string }> {
  const headers = { Accept: 'text/calendar, */*', ...(etag && { 'If-None-Match': etag }) }
  const response = await safeFetch(link, { timeoutMs: DOWNLOAD_MS, headers }).catch(({ message }: Error) => {
    // Only a message about redirects or https, and without an address in it, is passed on; any
    // other becomes the general one.
    const isAboutLink = /redirect|https/.test(message) && !message.includes('://')
    throw new Error(isAboutLink ? `The calendar link: ${message}` : UNREACHED)
  })
  const { status } = response
  // A 304 isn't `ok`, so it has to be dealt with before the failure branch.
  if (status === 304) return { text: null, etag }
  if (!response.ok) {
    // The unread body is let go, and a failure to do so is swallowed so that the status is what
    // gets reported.
    await response.body?.cancel().catch(() => {})
    throw new Error(
      status === 404
        ? "That calendar link wasn't found. It may have been reset."
        : `The calendar server answered ${status}.`,
    )
  }
  const body = await readCapped(response, MAX_ICS_BYTES).catch(failure => {
    throw failure instanceof DownloadTooBig ? new Error(TOO_BIG) : failure
  })
  const text = decodeFeed(body)
  if (!text.includes('BEGIN:VCALENDAR')) throw new Error(NO_CALENDAR)
  return { text, etag: response.headers.get('etag') ?? undefined }
}

/** Long lines are folded after 75 bytes, by many programs in the midst of a character. */
export function decodeFeed(body: Buffer): string {
  if (isUtf8(body)) return body.toString('utf8')
  // latin1 maps each byte to one character and back, so the fold can be taken out without harm to
  // half characters: C3, line break, space, A9 becomes C3 A9, which is é.
  return Buffer.from(body.toString('latin1').replace(/\r?\n[ \t]/g, ''), 'latin1').toString('utf8')
}
