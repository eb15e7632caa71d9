// The outside service in which people and companions look for GIFs. Its key is part of each address, so no address of it
// may be shown or logged.
import { isGifAddress } from '../../bridge/gif-address.ts'
import type { GifFilter } from '../../bridge/records/settings.ts'
import type { GifItem } from '../../bridge/requests/media.ts'
import { buildValue, requiredBuildValue } from '../settings/build-values.ts'
import { DownloadTooBig, readCapped, safeFetch } from '../system/guarded-download.ts'

const SEARCH_LIMIT_MS = 15_000
const DOWNLOAD_LIMIT_MS = 20_000
const LARGEST_GIF = 15 * 1024 * 1024
const LONGEST_QUERY = 100
const LISTED = 24

interface ServiceFile {
  url?: string
  width?: number
  height?: number
}

interface ServiceItem {
  /** Absent on a GIF, or "gif". */
  type?: string
  id?: string | number
  slug?: string
  title?: string
  file?: Record<'hd' | 'md' | 'sm', { gif?: ServiceFile; webp?: ServiceFile } | undefined>
}

/** GIFs for these words, or what is popular now when there are none. */
export async function listGifs(query: string, filter: GifFilter, customerId: string): Promise<GifItem[]> {
  const words = query.trim().slice(0, LONGEST_QUERY)
  const items = await askService(words ? 'search' : 'trending', {
    page: '1',
    per_page: `${LISTED}`,
    customer_id: customerId,
    locale: 'en',
    content_filter: filter,
    ...(words && { q: words }),
  })
  return items.flatMap(item => toGifItem(item, words || 'GIF')).slice(0, LISTED)
}

/** The file's bytes as base64. */
export async function fetchGif(url: string): Promise<string> {
  if (!isGifAddress(url, buildValue('gifMediaHost'))) throw new Error('Only KLIPY GIFs.')
  const response = await safeFetch(url, { timeoutMs: DOWNLOAD_LIMIT_MS })
  if (!response.ok) throw new Error(`KLIPY answered ${response.status}.`)
  const bytes = await readCapped(response, LARGEST_GIF).catch(error => {
    throw error instanceof DownloadTooBig ? new Error('That GIF is too big.') : error
  })
  return bytes.toString('base64')
}

async function askService(list: 'search' | 'trending', query: Record<string, string>): Promise<ServiceItem[]> {
  const key = buildValue('gifApiKey')
  if (!key) throw new Error("GIFs aren't set up in this build.")
  const service = requiredBuildValue('gifApiUrl', "the GIF service's address")
  const address = `${service}/api/v1/${encodeURIComponent(key)}/gifs/${list}?${new URLSearchParams(query)}`
  const response = await fetch(address, { signal: AbortSignal.timeout(SEARCH_LIMIT_MS) })
  if (!response.ok) throw new Error(`KLIPY answered ${response.status}.`)
  return itemsOf(await response.text())
}

function itemsOf(reply: string): ServiceItem[] {
  try {
    const items = JSON.parse(reply).data.data
    if (Array.isArray(items)) return items
  } catch {}
  throw new Error("KLIPY's answer can't be read.")
}

/** Nothing for a sticker, a clip or an item without a file. */
function toGifItem({ type = 'gif', id, slug, title, file }: ServiceItem, fallback: string): GifItem[] {
  const gif = [file?.md?.gif, file?.sm?.gif, file?.hd?.gif].find(variant => variant?.url)
  if (type !== 'gif' || !gif?.url) return []
  const site = buildValue('gifSiteUrl')
  return [
    {
      id: `${id ?? slug ?? ''}`,
      title: title || fallback,
      url: gif.url,
      preview: file?.sm?.webp?.url || file?.sm?.gif?.url || gif.url,
      width: gif.width ?? 0,
      height: gif.height ?? 0,
      page: slug ? `${site}/gifs/${slug}` : site,
    },
  ]
}
