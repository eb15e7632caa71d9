// How a broken rule of native state is told, and the tests that many of its rules share.
import { isRecord } from '../../../ground/is-record.ts'
import { isFilledText } from '../values.ts'

export type Fields = Record<string, unknown>

export function refuse(reason: string): never {
  throw new Error(`Native recovery: ${reason}`)
}

/** Something wrote meanwhile: the same may succeed in a moment. */
export class ChangedMeanwhile extends Error {}

export function changedMeanwhile(what: string): never {
  throw new ChangedMeanwhile(`Native recovery: ${what}`)
}

export const filledText = (value: unknown, label: string): string =>
  isFilledText(value) ? value : refuse(`invalid ${label}`)

export const recordOf = (value: unknown, label: string): Fields =>
  isRecord(value) ? value : refuse(`invalid ${label}`)

export const textList = (value: unknown, label: string): string[] =>
  Array.isArray(value) && value.every(isFilledText) ? value : refuse(`invalid ${label}`)

/** The first key that isn't among the known ones. */
export const strangeKey = (record: Fields, known: readonly string[]) =>
  Object.keys(record).find(key => !known.includes(key))

export const strictUtf8 = new TextDecoder('utf-8', { fatal: true })

export function parseRecord(content: Uint8Array | string, label: string): Fields {
  try {
    const value = JSON.parse(typeof content === 'string' ? content : strictUtf8.decode(content))
    if (isRecord(value)) return value
  } catch {
    // The parser's words would quote the chat.
  }
  return refuse(`invalid JSON/UTF-8: ${label}`)
}
