// The bridge between the page and the bridge script, which share a document and no values.
// It runs in both, from its source text: it may use nothing outside itself.

export type Callable = (...args: unknown[]) => unknown
type Mark = { path: string[]; kind: 'function' | 'promise'; id: number }
type Packed = { data: unknown; marks: Mark[] }

/**
 * Joins two worlds of one document: what one side offers can be called from the other. Values are copied; functions and
 * promises stay where they are and are answered from there.
 */
export function joinWorlds(link: EventTarget, own: string, other: string, onOffer: (api: unknown) => void) {
  const kept: Callable[] = []
  const settling = new Map<number, { resolve: (value: unknown) => void; reject: (reason: unknown) => void }>()
  let promises = 0
  let returned: { value?: Packed; error?: unknown } | undefined

  const tell = (detail: unknown) => link.dispatchEvent(new CustomEvent(other, { detail }))

  const pack = (value: unknown): Packed => {
    const marks: Mark[] = []
    const path: string[] = []
    // Lists of thousands pass here: what holds no function and no promise isn't copied, since the event does that.
    const strip = (item: unknown): unknown => {
      if (typeof item === 'function') {
        marks.push({ path: [...path], kind: 'function', id: kept.push(item as Callable) - 1 })
        return undefined
      }
      if (typeof item !== 'object' || item === null) return item
      if (item instanceof Promise) {
        const id = promises++
        marks.push({ path: [...path], kind: 'promise', id })
        item.then(
          result => tell({ type: 'settled', id, value: pack(result) }),
          error => tell({ type: 'settled', id, error }),
        )
        return undefined
      }
      if (!Array.isArray(item) && Object.prototype.toString.call(item) !== '[object Object]') return item
      const fields = item as Record<string, unknown>
      let stripped: Record<string, unknown> | undefined
      for (const key of Object.keys(fields)) {
        const field = fields[key]
        if (typeof field !== 'function' && typeof field !== 'object') continue
        path.push(key)
        const left = strip(field)
        path.pop()
        if (left === field) continue
        stripped ??= (Array.isArray(item) ? [...item] : { ...item }) as Record<string, unknown>
        stripped[key] = left
      }
      return stripped ?? item
    }
    return { data: strip(value), marks }
  }

  const unpack = ({ data, marks }: Packed): unknown => {
    const root = { data }
    for (const { path, kind, id } of marks) {
      const steps = ['data', ...path]
      const last = steps.pop()!
      // biome-ignore lint/suspicious/noExplicitAny: the path was made from this very value
      const holder = steps.reduce<any>((item, step) => item[step], root)
      holder[last] =
        kind === 'function'
          ? (...args: unknown[]) => call(id, args)
          : new Promise((resolve, reject) => settling.set(id, { resolve, reject }))
    }
    return root.data
  }

  const call = (id: number, args: unknown[]) => {
    returned = undefined
    tell({ type: 'call', id, args: pack(args) })
    // The other side has answered within the event, unless the arguments couldn't be copied.
    const answer = returned as { value?: Packed; error?: unknown } | undefined
    if (!answer) throw new TypeError('An object could not be cloned.')
    if (!answer.value) throw answer.error
    return unpack(answer.value)
  }

  link.addEventListener(own, event => {
    const message = (event as CustomEvent).detail
    if (message?.type === 'call') {
      let answer: { value?: Packed; error?: unknown }
      try {
        answer = { value: pack(kept[message.id]!(...(unpack(message.args) as unknown[]))) }
      } catch (error) {
        answer = { error }
      }
      tell({ type: 'returned', ...answer })
    } else if (message?.type === 'returned') {
      returned = message
    } else if (message?.type === 'settled') {
      const { resolve, reject } = settling.get(message.id)!
      settling.delete(message.id)
      if (message.value) resolve(unpack(message.value))
      else reject(message.error)
    } else if (message?.type === 'offer') {
      onOffer(unpack(message.api))
    }
  })
  return { offer: (api: unknown) => tell({ type: 'offer', api: pack(api) }) }
}
