// Tests and small operations on JSON values that came from a file or a backend.
import { isRecord } from '../../ground/is-record.ts'

export const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

export const isFilledText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** The named fields that the record has, in the order of the names. */
export const fieldsOf = (record: Record<string, unknown>, names: readonly string[]) =>
  Object.fromEntries(names.filter(name => record[name] !== undefined).map(name => [name, record[name]]))

export const withoutFields = (record: object, names: readonly string[]): Record<string, unknown> =>
  Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name)))

/** A copy without the members, at any depth, whose name in lower case is one of `secret`. */
export function withoutSecretKeys(
  value: unknown,
  secret: ReadonlySet<string>,
  clean = (text: string) => text,
): unknown {
  if (typeof value === 'string') return clean(value)
  if (Array.isArray(value)) return value.map(item => withoutSecretKeys(item, secret, clean))
  if (!isRecord(value)) return value
  const kept = Object.entries(value).filter(([key]) => !secret.has(key.toLowerCase()))
  return Object.fromEntries(kept.map(([key, member]) => [key, withoutSecretKeys(member, secret, clean)]))
}
