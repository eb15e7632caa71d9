// For what comes from outside, where no field can be counted on.

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Undefined for what isn't JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** What goes over a socket: a record with a `type`. Undefined for any other text. */
export function readFrame<Frame = Record<string, unknown>>(text: string): Frame | undefined {
  const frame = parseJson(text)
  return isRecord(frame) && typeof frame.type === 'string' ? (frame as Frame) : undefined
}
