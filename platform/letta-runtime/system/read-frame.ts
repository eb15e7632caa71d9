import { isRecord } from '../../../ground/is-record.ts'
import { parseJson } from '../../../ground/parse-json.ts'

/** What goes over a socket: a record with a `type`. Undefined for any other text. */
export function readFrame<Frame = Record<string, unknown>>(text: string): Frame | undefined {
  const frame = parseJson(text)
  return isRecord(frame) && typeof frame.type === 'string' ? (frame as Frame) : undefined
}
