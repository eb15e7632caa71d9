// What a maker publishes: a folder with `latest.json` and beside it the installers that it names. The record is signed as
// a whole, so that nobody who only got hold of the folder can offer a program of their own.
import { createPublicKey, verify } from 'node:crypto'
import { z } from 'zod'

export const RECORD_NAME = 'latest.json'

/** `release` is a JSON text, `signature` its Ed25519 signature in base64. */
const signedRecord = z.object({ release: z.string(), signature: z.string() })

const installer = z.object({
  /** A name in the same folder. */
  file: z.string().regex(/^\w[\w.+-]*$/),
  size: z.int().positive(),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
})

const releaseRecord = z.object({
  version: z.string().regex(/^\d+\.\d+\.\d+$/),
  notes: z
    .union([z.string(), z.array(z.object({ version: z.string(), notes: z.string().nullable() }))])
    .nullable()
    .default(null),
  /** For each system: "linux-x64", "win32-arm64". */
  installers: z.record(z.string(), installer),
})

export type Release = z.output<typeof releaseRecord>
export type Installer = z.output<typeof installer>

/** `publicKey` is the maker's, in DER form as base64. */
export function readReleaseRecord(text: string, publicKey: string): Release {
  const { release, signature } = parsed(signedRecord, text)
  const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' })
  if (!verify(null, Buffer.from(release), key, Buffer.from(signature, 'base64'))) {
    throw new Error("The newest release isn't signed by the maker of Tallowmere. Nothing was downloaded.")
  }
  return parsed(releaseRecord, release)
}

function parsed<Rule extends z.ZodType>(rule: Rule, text: string): z.output<Rule> {
  try {
    return rule.parse(JSON.parse(text))
  } catch (cause) {
    throw new Error("The newest release isn't described in a way that Tallowmere understands.", { cause })
  }
}

export function isNewer(version: string, than: string): boolean {
  const [ours, theirs] = [than, version].map(text => text.split('.').map(part => Number.parseInt(part, 10)))
  const place = theirs!.findIndex((part, index) => part !== ours![index])
  return place !== -1 && theirs![place]! > ours![place]!
}

/** The notes as one text, the newest version first when there are several. */
export function notesText(notes: Release['notes']): string | null {
  if (!Array.isArray(notes)) return notes?.trim() || null
  const entries = notes.flatMap(({ version, notes }) => (notes?.trim() ? [`${version}\n${notes.trim()}`] : []))
  return entries.join('\n\n') || null
}
