import { hash } from 'node:crypto'

/** As 64 lower-case hex digits. */
export const sha256 = (content: string | Uint8Array) => hash('sha256', content)

/** Names a value by its compact JSON text. Such names are stored, so their form may never change. */
export const jsonDigest = (value: unknown) => sha256(JSON.stringify(value))
