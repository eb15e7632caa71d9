// Fetches an attachment from an address that stands in a message, and so may have been written by anybody. Failures
// are short reasons for the inventory.
import { lookup } from 'node:dns/promises'
import { get } from 'node:https'
import { isIPv4 } from 'node:net'
import { unlessAborted } from '../../../ground/unless-aborted.ts'

/**
 * Per attachment, not per backup. The collector derives its base64 limit from it: 20,971,520 bytes
 * need 6,990,507 groups of four, or 27,962,028 letters.
 */
export const MAX_BYTES = 20 * 1024 * 1024
const MAX_REDIRECTS = 3

/**
 * Exactly one type and one subtype, without parameters: "image/png" passes, "image/png; q=1"
 * doesn't.
 */
export const isMediaType = (text: unknown): text is string =>
  typeof text === 'string' && /^[A-Za-z0-9!#$&^_.+-]+\/[A-Za-z0-9!#$&^_.+-]+$/.test(text)

export interface Attachment {
  bytes: Uint8Array
  mediaType: string
}

interface Reply {
  status: number
  location?: string | undefined
  mediaType?: string | undefined
  bytes: Uint8Array
}

export interface AttachmentTransport {
  lookup(host: string): Promise<{ address: string; family: number }[]>
  /** Connects to `address` itself: a second look at the name could give another answer. */
  get(url: URL, address: string, signal: AbortSignal, maxBytes: number): Promise<Reply>
}

/** `ca`: whom to trust in place of the system's authorities. */
export const httpsTransport = (ca?: string): AttachmentTransport => ({
  lookup: host => lookup(host, { all: true }),
  get: (url, address, signal, maxBytes) =>
    new Promise((resolve, reject) => {
      // `agent: false` gives each request a connection of its own, so no pooled socket can bypass
      // the `lookup` below.
      const request = get(url, {
        agent: false,
        family: 4,
        headers: { Accept: '*/*' },
        signal,
        ...(ca && { ca }),
        // Answers with the address already checked, while the URL's host name still serves for the
        // certificate check. Node wants a list when `all` is set.
        lookup: (_host, { all }, found) => (all ? found(null, [{ address, family: 4 }]) : found(null, address, 4)),
      })
      request.on('error', reject).on('response', response => {
        const parts: Buffer[] = []
        let size = 0
        response.on('error', reject).on('data', (part: Buffer) => {
          size += part.length
          if (size <= maxBytes) return void parts.push(part)
          // Rejecting before destroying keeps "byte-limit" as the reason: a later error from the
          // torn connection finds the promise settled.
          reject(new Error('byte-limit'))
          request.destroy()
        })
        response.on('end', () => {
          const { location, 'content-type': type } = response.headers
          const mediaType = type?.split(';')[0]?.trim()
          resolve({ status: response.statusCode ?? 0, location, mediaType, bytes: Buffer.concat(parts) })
        })
      })
    }),
})

export function publicAddress(address: string): boolean {
  if (!isIPv4(address)) return false
  const [a, b] = address.split('.').map(Number) as [number, number]
  const isReserved =
    [0, 10, 127].includes(a) ||
    a >= 224 ||
    (a === 100 && b >= 64 && b <= 127) ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 192 && [0, 168].includes(b)) ||
    (a === 198 && [18, 19, 51].includes(b)) ||
    (a === 203 && b === 0)
  return !isReserved
}

/** Stops waiting once the signal fires; the operation itself may go on. */
export function bounded<Result>(operation: Promise<Result>, signal: AbortSignal): Promise<Result> {
  // An abort by the caller's own signal also reads as "timeout".
  return unlessAborted(operation, signal).catch(error => {
    throw signal.aborted && error === signal.reason ? new Error('timeout') : error
  })
}

/**
 * Messages thrown here keep to lowercase letters and hyphens, since the collector records anything
 * else as "capture-failed".
 */
export async function fetchAttachment(
  address: string,
  signal: AbortSignal,
  transport = httpsTransport(),
  maxBytes = MAX_BYTES,
): Promise<Attachment> {
  let url = new URL(address)
  // Four requests at most: the first and three redirects. Each target passes the same address
  // checks again.
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    // An explicit :443 passes, because URL drops the default port.
    if (url.protocol !== 'https:' || url.username || url.password || url.port) throw new Error('unsafe-url')
    const found = await bounded(transport.lookup(url.hostname), signal)
    // One non-public answer refuses the whole host, as does an empty list.
    if (!found[0] || !found.every(({ address }) => publicAddress(address))) {
      throw new Error('private-or-unsupported-address')
    }
    if (signal.aborted) throw new Error('timeout')
    const reply = await bounded(transport.get(url, found[0].address, signal, maxBytes), signal)
    const { status, location, mediaType, bytes } = reply
    // A redirect without a location falls through to "http-failure".
    if (status >= 300 && status <= 399 && location) {
      url = new URL(location, url)
      continue
    }
    if (status === 401 || status === 403) throw new Error('authentication-required-or-expired')
    if (status === 404 || status === 410) throw new Error('expired-or-missing')
    if (status !== 200) throw new Error('http-failure')
    // Holds the limit even for a supplied transport that ignores `maxBytes`.
    if (bytes.length > maxBytes) throw new Error('byte-limit')
    if (!isMediaType(mediaType)) throw new Error('invalid-media-type')
    return { bytes, mediaType }
  }
  throw new Error('redirect-limit')
}
