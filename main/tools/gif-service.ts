// The outside service in which people and companions look for GIFs. Its key is part of each address, so no address of it
// may be shown or logged.
import { z } from 'zod'
import { isGifAddress } from '../../bridge/chat/gif-address.ts'
import type { GifFilter } from '../../bridge/records/settings.ts'
import type { GifItem } from '../../bridge/requests/media.ts'
import { buildValue, requiredBuildValue } from '../settings/build-values.ts'
import { DownloadTooBig, readCapped, safeFetch } from '../system/guarded-download.ts'

const SEARCH_LIMIT_MS = 15_000
const DOWNLOAD_LIMIT_MS = 20_000
const LARGEST_GIF = 15 * 1024 * 1024
export const LONGEST_QUERY = 100
const LISTED = 24
/** Enough that one of them is a GIF with a file. */
const CANDIDATES = 8

const text = z.string().catch('')
const length = z.number().catch(0)

const serviceFile = z
  .object({ url: z.string().min(1), width: length, height: length })
  .optional()
  .catch(undefined)
const variant = z.object({ gif: serviceFile, webp: serviceFile }).catch({})

/** What the service lists besides GIFs, such as stickers, has another type. */
const serviceItem = z.object({
  type: z.literal('gif').optional(),
  id: z.union([z.string(), z.number()]).optional().catch(undefined),
  slug: text,
  title: text,
  file: z.object({ hd: variant, md: variant, sm: variant }),
})

/** GIFs for these words, or what is popular now when there are none. */
export async function listGifs(query: string, filter: GifFilter, customerId: string): Promise<GifItem[]> {
  const words = query.trim().slice(0, LONGEST_QUERY)
  return findGifs(words, LISTED, filter, customerId)
}

/** The one that fits the words best. */
export async function searchGif(words: string, filter: GifFilter, customerId: string): Promise<GifItem | undefined> {
  return (await findGifs(words, CANDIDATES, filter, customerId))[0]
}

async function findGifs(words: string, count: number, filter: GifFilter, customerId: string): Promise<GifItem[]> {
  const items = await askService(words ? 'search' : 'trending', {
    page: '1',
    per_page: `${count}`,
    customer_id: customerId,
    locale: 'en',
    content_filter: filter,
    ...(words && { q: words }),
  })
  return items.flatMap(item => toGifItem(item, words || 'GIF')).slice(0, count)
}

/** The file's bytes as base64. */
export async function fetchGif(url: string): Promise<string> {
  if (!isGifAddress(url, buildValue('gifMediaHost'))) throw new Error('Only KLIPY GIFs.')
  try {
    const response = checked(await safeFetch(url, { timeoutMs: DOWNLOAD_LIMIT_MS }))
    return (await readCapped(response, LARGEST_GIF)).toString('base64')
  } catch (error) {
    throw error instanceof DownloadTooBig ? new Error('That GIF is too big.') : inWords(error)
  }
}

async function askService(list: 'search' | 'trending', query: Record<string, string>): Promise<unknown[]> {
  const key = buildValue('gifApiKey')
  if (!key) throw new Error("GIFs aren't set up in this build.")
  const service = requiredBuildValue('gifApiUrl', "the GIF service's address")
  const address = `${service}/api/v1/${encodeURIComponent(key)}/gifs/${list}?${new URLSearchParams(query)}`
  try {
    const response = checked(await fetch(address, { signal: AbortSignal.timeout(SEARCH_LIMIT_MS) }))
    return itemsOf(await response.text())
  } catch (error) {
    throw inWords(error)
  }
}

function checked(response: Response): Response {
  if (!response.ok) throw new Error(`KLIPY answered ${response.status}.`)
  return response
}

/** What the network says of a failure is no sentence for the person, and may name the address. */
function inWords(failure: unknown): unknown {
  if ((failure as Error).name === 'TimeoutError')
    return new Error("KLIPY didn't answer in time. Try again in a moment.")
  if (!(failure instanceof TypeError)) return failure
  return new Error("Tallowmere couldn't reach KLIPY. Check your internet connection and try again.")
}

function itemsOf(reply: string): unknown[] {
  try {
    const items = JSON.parse(reply).data.data
    if (Array.isArray(items)) return items
  } catch {}
  throw new Error("KLIPY's answer can't be read.")
}

/** Nothing for an item that is no GIF or has no file. */
function toGifItem(item: unknown, fallback: string): GifItem[] {
  const { data } = serviceItem.safeParse(item)
  const gif = data && (data.file.md.gif ?? data.file.sm.gif ?? data.file.hd.gif)
  if (!gif) return []
  const { id, slug, title, file } = data
  const site = buildValue('gifSiteUrl')
  return [
    {
      id: `${id ?? slug}`,
      title: title || fallback,
      preview: file.sm.webp?.url ?? file.sm.gif?.url ?? gif.url,
      ...gif,
      page: slug ? `${site}/gifs/${encodeURIComponent(slug)}` : site,
    },
  ]
}
