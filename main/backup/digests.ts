import { createHash, type Hash, type Hmac } from 'node:crypto'
import { slicesOf } from '../system/breathe.ts'

/** 64 lower-case hex digits: a SHA-256 or a piece's name. */
export const isHash = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)

/** The digest of bytes that may be too many for one go. */
export async function digestOf(hash: Hash | Hmac, bytes: Uint8Array): Promise<string> {
  for await (const slice of slicesOf(bytes)) hash.update(slice)
  return hash.digest('hex')
}

/** A piece's portable name: the same in every backup folder, whatever its key. */
export const objectHash = (bytes: Uint8Array) => digestOf(createHash('sha256'), bytes)

/** The same on every computer, unlike the order of its language. */
export const byCodeUnits = (a: string, b: string) => (a < b ? -1 : Number(a > b))

/** JSON text in which the order of keys makes no difference. */
export function canonical(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonical).join(',')}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null'
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .sort(([a], [b]) => byCodeUnits(a, b))
  return `{${members.map(([key, member]) => `${JSON.stringify(key)}:${canonical(member)}`).join(',')}}`
}
