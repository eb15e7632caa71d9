export const PAGE = 100

/**
 * Reads a list page by page, each after the last record of the one before. A short page ends it, and so does one
 * without anything new; a record that comes twice, since the list moved meanwhile, stands there once.
 */
export async function readPages<Entry extends { id: string }>(
  readPage: (query: { limit: number; after?: string }) => Promise<Entry[]>,
  maxPages = Number.POSITIVE_INFINITY,
): Promise<Entry[]> {
  const entries = new Map<string, Entry>()
  let after: string | undefined
  for (let page = 0; page < maxPages; page++) {
    const known = entries.size
    const listed = await readPage({ limit: PAGE, ...(after !== undefined && { after }) })
    for (const entry of listed) if (!entries.has(entry.id)) entries.set(entry.id, entry)
    if (listed.length < PAGE || entries.size === known) break
    after = listed.at(-1)!.id
  }
  return [...entries.values()]
}
