// A chat of Ruror Oviva as a backup holds it. Nothing in its messages is taken on trust.

import { isRecord } from '../../../ground/is-record.ts'
import { isHash } from '../../backup/digests.ts'
import { isFilledText } from '../../backup/values.ts'

export interface CapturedChat {
  id: string
  main: boolean
  title?: string | undefined
  archived?: boolean | undefined
  createdAt?: string | undefined
  updatedAt?: string | undefined
  /** Its `in_context_message_ids` is the window: what the companion had in mind. */
  context?: Record<string, unknown> | null | undefined
  /** Oldest first. Walked twice, and read afresh each time. */
  messages: AsyncIterable<unknown> | Iterable<unknown>
}

export type CapturedMessage = Record<string, unknown>

/** Which captured message something comes from. */
export interface Origin {
  sourceId: string
  sourceType: string
  at: number
  /** As it was captured. */
  iso: string
}

const ISO_TIME = /^\d{4}-\d\d-\d\d[T ]\d\d:\d\d/

export const filledOrNull = (value: unknown) => (isFilledText(value) ? value : null)

/** Gives the reason instead when the message can't be placed in a chat. */
export function originOf({ id, message_type, date, created_at }: CapturedMessage): Origin | string {
  if (!isFilledText(id) || !isFilledText(message_type)) return 'projected message has no ID or type'
  const iso = filledOrNull(date) ?? filledOrNull(created_at) ?? ''
  const at = ISO_TIME.test(iso) ? Date.parse(iso) : Number.NaN
  if (Number.isNaN(at)) return 'projected message carries no parseable timestamp'
  return { sourceId: id, sourceType: message_type, at, iso }
}

/** An id that is named twice counts once. */
export function capturedWindow({ context }: CapturedChat): string[] | null {
  const ids = context?.in_context_message_ids
  return Array.isArray(ids) && ids.every(id => typeof id === 'string') ? [...new Set(ids)] : null
}

export function callOf(message: CapturedMessage | undefined): string | null {
  const idIn = (holder: unknown) => (isRecord(holder) ? filledOrNull(holder.tool_call_id) : null)
  const idInFirst = (list: unknown) => (Array.isArray(list) ? idIn(list[0]) : null)
  return idIn(message) ?? idIn(message?.tool_call) ?? idInFirst(message?.tool_calls) ?? idInFirst(message?.approvals)
}

export type PictureStatus = 'captured' | 'omitted' | 'unknown'

/** What the backup did with a picture. */
export function pictureStatus(item: Record<string, unknown>): PictureStatus {
  const marks = Object.entries(isRecord(item.source) ? item.source : item)
  if (marks.some(([key, value]) => key.endsWith('_tallowmere_object') && isHash(value))) return 'captured'
  return marks.some(([key, value]) => key.endsWith('_tallowmere_omitted') && value === true) ? 'omitted' : 'unknown'
}
