// Downloads from addresses that tools or people supplied.

/** Callers put it into words of their own. */
export class DownloadTooBig extends Error {
  constructor() {
    super('The download is bigger than Tallowmere accepts.')
  }
}

interface DownloadOptions {
  maxRedirects?: number
  /** For all hops together, and for reading the body of the reply. */
  timeoutMs?: number
  signal?: AbortSignal
  headers?: Record<string, string>
  /** Sent only to addresses that are trusted. */
  authorization?: string
  trusted?(address: URL): boolean
}

/** The first reply that leads nowhere else, whatever its status. Each address on the way has to be a safe one. */
export async function safeFetch(url: string | URL, options: DownloadOptions = {}): Promise<Response> {
  const { maxRedirects = 3, timeoutMs = 60_000, headers, authorization, trusted } = options
  const limit = AbortSignal.timeout(timeoutMs)
  const signal = options.signal ? AbortSignal.any([limit, options.signal]) : limit
  let address = new URL(url)
  for (let hop = 0; hop <= maxRedirects; hop++) {
    if (address.protocol !== 'https:') throw new Error('Only https addresses are downloaded.')
    if (address.username || address.password) {
      throw new Error("Addresses with a name and password in them aren't downloaded.")
    }
    const sent = new Headers(headers)
    if (authorization && trusted?.(address)) sent.set('Authorization', authorization)
    const response = await fetch(address, { headers: sent, redirect: 'manual', signal })
    const { status } = response
    if (status < 300 || status > 399 || status === 304) return response
    await response.body?.cancel()
    const location = response.headers.get('location')
    if (!location) throw new Error('The address redirected nowhere.')
    address = new URL(location, address)
  }
  throw new Error('The address redirected too many times.')
}

/** The whole body, unless it's larger than `maxBytes`. */
export async function readCapped(response: Response, maxBytes: number): Promise<Buffer> {
  if (!response.body) return Buffer.alloc(0)
  if (Number(response.headers.get('content-length')) > maxBytes) {
    await response.body.cancel()
    throw new DownloadTooBig()
  }
  const parts: Uint8Array[] = []
  let total = 0
  // Leaving the loop early cancels the rest.
  for await (const part of response.body) {
    total += part.length
    if (total > maxBytes) throw new DownloadTooBig()
    parts.push(part)
  }
  return Buffer.concat(parts)
}

/** Whether a host is the site or lies under it. */
export function hostIsOrUnder(host: string, site: string): boolean {
  const name = host.toLowerCase().replace(/\.$/, '')
  const domain = site.toLowerCase()
  return name === domain || name.endsWith(`.${domain}`)
}
