// What callers send, checked before it is used.
import type { z } from 'zod'
import { type Call, HttpError } from './router.ts'

export async function bodyOf<Schema extends z.ZodType>(call: Call, schema: Schema): Promise<z.output<Schema>> {
  const result = schema.safeParse(await call.json())
  if (result.success) return result.data
  const [first] = result.error.issues
  throw new HttpError(422, `${first?.path.join('.') || 'body'}: ${first?.message}`)
}

/** A page's length: `limit` when it is given, never above `most`. */
export function limitOf(query: URLSearchParams, most = 100): number {
  const limit = Number(query.get('limit') ?? most)
  if (!Number.isInteger(limit) || limit < 1) throw new HttpError(422, 'limit: a whole number from 1 is expected.')
  return Math.min(limit, most)
}

export const orderOf = (query: URLSearchParams, otherwise: 'asc' | 'desc'): 'asc' | 'desc' => {
  const order = query.get('order') ?? otherwise
  if (order !== 'asc' && order !== 'desc') throw new HttpError(422, 'order: "asc" or "desc" is expected.')
  return order
}

/** The items after the one with the id `after`; when that is gone, none is left out. */
export function pageAfter<Item>(
  items: readonly Item[],
  idOf: (item: Item) => string,
  query: URLSearchParams,
  most = 100,
): Item[] {
  const after = query.get('after')
  const start = after === null ? 0 : items.findIndex(item => idOf(item) === after) + 1
  return items.slice(start, start + limitOf(query, most))
}
