/** For what comes from outside, where no field can be counted on. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** The fields of such a value; none of what isn't a record. */
export const fieldsOf = (value: unknown) => (isRecord(value) ? value : {})

/** The entries of a list; none of what isn't one. */
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

export const recordOrNull = (value: unknown) => (isRecord(value) ? value : null)

/** Nothing for what isn't a text. */
export const textOf = (value: unknown) => (typeof value === 'string' ? value : '')
