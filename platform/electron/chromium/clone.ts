// Values on their way between the processes: JSON, with a mark for what JSON would lose.
// Both functions also run in the page, from their source text: they may use nothing outside themselves. Lists of
// thousands pass here, so what needs no mark isn't copied.

export function encode(value: unknown): string {
  const failure = () => new Error('An object could not be cloned.')
  const pack = (item: unknown): unknown => {
    if (item === undefined) return { $: 'undefined' }
    if (item === null || typeof item === 'string' || typeof item === 'boolean') return item
    if (typeof item === 'number') return Number.isFinite(item) ? item : { $: 'number', value: String(item) }
    if (typeof item !== 'object') throw failure()
    if (Array.isArray(item)) {
      let packed: unknown[] | undefined
      for (let index = 0; index < item.length; index++) {
        const member = pack(item[index])
        if (member !== item[index]) (packed ??= [...item])[index] = member
      }
      return packed ?? item
    }
    if (item instanceof Date) return { $: 'date', value: item.getTime() }
    if (item instanceof Uint8Array) return { $: 'bytes', value: Array.from(item) }
    const isPlain = Object.getPrototypeOf(item) === Object.prototype
    // Maps, promises and the like have no fields: as records they would arrive empty.
    if (!isPlain && !/^\[object (Object|Error)\]$/.test(Object.prototype.toString.call(item))) throw failure()
    const fields = item as Record<string, unknown>
    let changed: Map<string, unknown> | undefined
    for (const key of Object.keys(fields)) {
      const field = fields[key]
      const packed = pack(field)
      if (packed !== field) (changed ??= new Map()).set(key, packed)
    }
    const record = isPlain && !changed ? item : { ...item, ...(changed && Object.fromEntries(changed)) }
    return Object.hasOwn(record, '$') ? { $: 'record', value: record } : record
  }
  return JSON.stringify(pack(value))
}

export function decode(text: string): unknown {
  const unpack = (item: unknown): unknown => {
    if (item === null || typeof item !== 'object') return item
    const { $: mark, value } = item as { $?: string; value?: unknown }
    if (mark === 'undefined') return undefined
    if (mark === 'number') return Number(value)
    if (mark === 'date') return new Date(value as number)
    if (mark === 'bytes') return Uint8Array.from(value as number[])
    const record = (mark === 'record' ? value : item) as Record<string, unknown>
    for (const key of Object.keys(record)) {
      const field = record[key]
      if (field !== null && typeof field === 'object') record[key] = unpack(field)
    }
    return record
  }
  return unpack(JSON.parse(text))
}
