// Values on their way between the processes: JSON, with a mark for what JSON would lose.
// Both functions also run in the page, from their source text: they may use nothing outside themselves.

export function encode(value: unknown): string {
  const failure = () => new Error('An object could not be cloned.')
  const pack = (item: unknown): unknown => {
    if (item === undefined) return { $: 'undefined' }
    if (item === null || typeof item === 'string' || typeof item === 'boolean') return item
    if (typeof item === 'number') return Number.isFinite(item) ? item : { $: 'number', value: String(item) }
    if (typeof item !== 'object') throw failure()
    if (Array.isArray(item)) return Array.from(item, pack)
    if (item instanceof Date) return { $: 'date', value: item.getTime() }
    if (item instanceof Uint8Array) return { $: 'bytes', value: Array.from(item) }
    // Maps, promises and the like have no fields: as records they would arrive empty.
    if (!/^\[object (Object|Error)\]$/.test(Object.prototype.toString.call(item))) throw failure()
    const record = Object.fromEntries(Object.entries(item).map(([key, field]) => [key, pack(field)]))
    return '$' in record ? { $: 'record', value: record } : record
  }
  return JSON.stringify(pack(value))
}

export function decode(text: string): unknown {
  const unpack = (item: unknown): unknown => {
    if (item === null || typeof item !== 'object') return item
    if (Array.isArray(item)) return item.map(unpack)
    const { $: mark, value } = item as { $?: string; value?: unknown }
    if (mark === 'undefined') return undefined
    if (mark === 'number') return Number(value)
    if (mark === 'date') return new Date(value as number)
    if (mark === 'bytes') return Uint8Array.from(value as number[])
    const record = mark === 'record' ? (value as object) : item
    return Object.fromEntries(Object.entries(record).map(([key, field]) => [key, unpack(field)]))
  }
  return unpack(JSON.parse(text))
}
