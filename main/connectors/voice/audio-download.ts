// A finished generation names its audio somewhere among other addresses.
import { buildValue } from '../../settings/build-values.ts'
import { hostIsOrUnder, readCapped, safeFetch } from '../../system/guarded-download.ts'
import { valuesIn } from './server-answers.ts'

const MAX_AUDIO_BYTES = 25 * 1024 * 1024
const MOST_ADDRESSES = 6
const DOWNLOAD_LIMIT_MS = 60_000

const PICTURE = /orb|thumbnail|\.webp|\.png|\.jpe?g/i

function rankOf(address: string): number {
  if (/\.(mp3|wav|ogg|m4a|opus|flac|webm)(\?|$)/i.test(address)) return 0
  return /audio|speech|generation|output/i.test(address) ? 1 : 2
}

/** The likeliest first. */
export function audioUrls(status: unknown): string[] {
  const found = [...valuesIn(status)].flatMap(value =>
    typeof value === 'string' ? (value.match(/https?:\/\/[^\s"'<>]+/g) ?? []) : [],
  )
  // The sort is stable, so addresses of equal rank keep the order in which the answer named them.
  return [...new Set(found)].filter(address => !PICTURE.test(address)).sort((a, b) => rankOf(a) - rankOf(b))
}

/** The connector's token goes to the speech service and to the connector's own host, and nowhere else. */
export function tokenHostCheck(connectorUrl: string): (address: URL) => boolean {
  // An address that can't be parsed leaves this undefined, which equals no hostname, so only the
  // service's domain is left.
  const ownHost = URL.parse(connectorUrl)?.hostname
  const domain = buildValue('elevenLabsDomain')
  return ({ protocol, hostname }) => protocol === 'https:' && (hostIsOrUnder(hostname, domain) || hostname === ownHost)
}

interface Audio {
  bytes: Buffer
  mimeType: string
}

/** Nothing when no address gives audio. The token is sent only where it doesn't work without. */
export async function downloadAudio(
  addresses: string[],
  token: string | null,
  trusted: (address: URL) => boolean,
  signal?: AbortSignal,
): Promise<Audio | undefined> {
  // The cut comes before the parsing, so an unreadable address still uses up one of the six
  // places.
  for (const address of addresses.slice(0, MOST_ADDRESSES).flatMap(text => URL.parse(text) ?? [])) {
    // Each address is tried bare first, and a second time with the token only if it is trusted.
    const ways = token && trusted(address) ? [undefined, `Bearer ${token}`] : [undefined]
    for (const authorization of ways) {
      // A failure counts as no audio, so that the next way or address gets its turn.
      const audio = await safeFetch(address, { authorization, trusted, signal, timeoutMs: DOWNLOAD_LIMIT_MS })
        .then(audioOf)
        .catch(() => undefined)
      if (audio) return audio
    }
  }
}

async function audioOf(response: Response): Promise<Audio | undefined> {
  const type = (response.headers.get('content-type') ?? '').split(';')[0]!.trim().toLowerCase()
  const isAudio = type.startsWith('audio/')
  if (response.ok && (isAudio || type === 'application/octet-stream')) {
    // The general binary type says nothing about the format, so such bytes are passed on as MP3.
    return { bytes: await readCapped(response, MAX_AUDIO_BYTES), mimeType: isAudio ? type : 'audio/mpeg' }
  }
  await response.body?.cancel()
}
