// Lifts pictures, sounds and files out of messages into pieces of their own, and lists every one that it met. An
// attachment that can't be had stays in its message as it was; it never fails a backup.

import { isRecord } from '../../../ground/is-record.ts'
import { breathe, SLICE_BYTES } from '../../system/breathe.ts'
import { safeUrl } from '../backup-error.ts'
import { eachReference, REFERENCE_ENDING } from '../store/chat-chunks.ts'
import {
  type Attachment,
  type AttachmentTransport,
  bounded,
  fetchAttachment,
  isMediaType,
  MAX_BYTES,
} from './attachment-fetch.ts'

const MAX_TOTAL_BYTES = 100 * 1024 * 1024
const MAX_ATTACHMENTS = 100
const CAPTURE_BUDGET_MS = 60_000
const ONE_ATTACHMENT_MS = 10_000
const MAX_BASE64 = Math.ceil(MAX_BYTES / 3) * 4

/** Any other failure's words may hold an address. */
const REASON = /^(?:[a-z-]+|invalid-or-oversized-base64)$/

const TYPES = [
  'image',
  'image_url',
  'input_image',
  'audio',
  'input_audio',
  'file',
  'input_file',
  'document',
  'attachment',
]
const FORMS = new Map<string, Form>([
  ...['data', 'base64'].map(key => [key, 'inline'] as const),
  ...['url', 'image_url', 'file_data', 'file_path'].map(key => [key, 'external'] as const),
  ...['file_id', 'attachment_id'].map(key => [key, 'file'] as const),
])

type Form = 'inline' | 'external' | 'file'

export interface InventoryItem {
  location: string
  status: 'captured' | 'omitted' | 'unresolved-external'
  mediaType?: string
  reference?: string
  reason?: string
  hash?: string
  size?: number
}

/** For a source that can give its provider's files by their ids. */
export interface FileResolver {
  origin: string
  resolve(file: { fileId: string; origin: string }, signal: AbortSignal): Promise<Attachment>
}

interface CollectorOptions {
  includePictures: boolean
  /** Stores a piece and gives its name. */
  put(bytes: Uint8Array): Promise<string>
  /** Whether a piece that an earlier backup has stored can still be read. */
  isSound?(hash: string): Promise<boolean>
  resolver?: FileResolver | undefined
  transport?: AttachmentTransport | undefined
  signal?: AbortSignal | undefined
  /** Monotonic, in milliseconds. */
  now?(): number
}

/** An attachment, with what the record around it says of it. */
interface Found {
  key: string
  value: string
  form: Form
  type: string
  declared: string | undefined
  origin: unknown
}

export class AttachmentCollector {
  readonly inventory: InventoryItem[] = []
  readonly #options: CollectorOptions
  #attempts = 0
  #totalBytes = 0
  #spentMs = 0

  constructor(options: CollectorOptions) {
    this.#options = options
  }

  remainingMs(): number {
    return CAPTURE_BUDGET_MS - this.#spentMs
  }

  /** The value with its attachments replaced. The given one is never changed. */
  async lift(value: unknown, location = 'message', inheritedType = ''): Promise<unknown> {
    if (!mayHoldAttachment(value)) return value
    if (Array.isArray(value)) {
      const items: unknown[] = []
      for (const item of value) items.push(await this.lift(item, `${location}/${items.length}`, inheritedType))
      return items
    }
    const record = value as Record<string, unknown>
    const type = typeof record.type === 'string' ? record.type : inheritedType
    const declared = declaredMediaType(record, type)
    const isTyped = declared !== undefined || TYPES.includes(type)
    const members: [string, unknown][] = []
    for (const [key, member] of Object.entries(record)) {
      const form = FORMS.get(key)
      const at = `${location}/${key}`
      if (form && typeof member === 'string' && (form === 'inline' ? declared !== undefined : isTyped)) {
        members.push(...(await this.#collect({ key, value: member, form, type, declared, origin: record.origin }, at)))
      } else {
        // What the message itself calls so would be taken for the piece of a picture.
        const name = key.endsWith(REFERENCE_ENDING) ? `${key}_` : key
        members.push([name, await this.lift(member, at, isTyped ? type : '')])
      }
    }
    return Object.fromEntries(members)
  }

  /** A stored message as a new backup can hold it: one that named a lost piece would never pass its check again. */
  async withoutLost(line: Buffer, location: string): Promise<Buffer> {
    if (!line.includes(REFERENCE_ENDING)) return line
    const message: unknown = JSON.parse(line.toString())
    const references: [hash: string, holder: Record<string, unknown>, key: string][] = []
    eachReference(message, (...reference) => references.push(reference))
    let hasLost = false
    for (const [hash, holder, key] of references) {
      if (await this.#options.isSound?.(hash)) continue
      hasLost = true
      const name = key.slice(0, -REFERENCE_ENDING.length)
      delete holder[key]
      holder[`${name}_tallowmere_omitted`] = true
      this.inventory.push({ location: `${location}/${name}`, status: 'unresolved-external', reason: 'piece-lost' })
    }
    return hasLost ? Buffer.from(`${JSON.stringify(message)}\n`) : line
  }

  /** Gives the members that take the attachment's place. */
  async #collect(found: Found, location: string): Promise<[string, unknown][]> {
    const { key, value, form, declared } = found
    const item: InventoryItem = { location, status: 'unresolved-external' }
    if (declared !== undefined) item.mediaType = declared
    if (form !== 'inline')
      item.reference = form === 'file' && /^[\w-]{1,200}$/.test(value) ? value : safeReference(value)
    this.inventory.push(item)
    try {
      const attachment = await this.#obtain(found)
      if (!attachment) {
        Object.assign(item, { status: 'omitted', reason: 'pictures-disabled' })
        return [[`${key}_tallowmere_omitted`, true]]
      }
      const { bytes, mediaType } = attachment
      const hash = await this.#options.put(bytes)
      Object.assign(item, { hash, size: bytes.length, mediaType, status: 'captured' })
      return [
        [`${key}${REFERENCE_ENDING}`, hash],
        [`${key}_bytes`, bytes.length],
      ]
    } catch (error) {
      item.reason = error instanceof Error && REASON.test(error.message) ? error.message : 'capture-failed'
      return [[key, value]]
    }
  }

  /** Null for a picture while pictures are left out. */
  async #obtain(found: Found): Promise<Attachment | null> {
    const { includePictures, resolver } = this.#options
    const { key, form, type, declared, origin } = found
    if (key === 'file_path') throw new Error('unsupported-local-path')
    if (!includePictures && (isOfKind(declared, 'image') || type.includes('image'))) return null
    if (form === 'file') {
      if (!resolver) throw new Error('file-id-capture-unsupported')
      if (origin !== resolver.origin || URL.parse(resolver.origin)?.origin !== resolver.origin) {
        throw new Error('foreign-provider-origin')
      }
    }
    const attachment = await this.#read(found)
    const { mediaType } = attachment
    const fits =
      isMediaType(mediaType) &&
      (declared === undefined || declared.toLowerCase() === mediaType.toLowerCase()) &&
      ['image', 'audio'].every(kind => !type.includes(kind) || isOfKind(mediaType, kind))
    if (!fits) throw new Error('media-type-mismatch')
    return !includePictures && isOfKind(mediaType, 'image') ? null : attachment
  }

  /** Only what has to be fetched counts: what stands in the message itself is stored one way or the other. */
  async #read({ form, value, declared }: Found): Promise<Attachment> {
    if (form === 'inline') {
      if (!isMediaType(declared)) throw new Error('invalid-media-type')
      return { bytes: await decode(value), mediaType: declared }
    }
    if (form === 'external' && value.startsWith('data:')) {
      const [start = '', mediaType] = /^data:([^;,]*);base64,/.exec(value.slice(0, 1000)) ?? []
      if (!isMediaType(mediaType)) throw new Error('unsupported-data-url')
      return { bytes: await decode(value.slice(start.length)), mediaType }
    }
    if (++this.#attempts > MAX_ATTACHMENTS || this.#totalBytes >= MAX_TOTAL_BYTES) throw new Error('capture-limit')
    if (this.remainingMs() <= 0) throw new Error('time-limit')
    const attachment = await this.#fetch(form, value)
    const { length } = attachment.bytes
    if (length > MAX_BYTES || this.#totalBytes + length > MAX_TOTAL_BYTES) throw new Error('byte-limit')
    this.#totalBytes += length
    return attachment
  }

  async #fetch(form: Form, value: string): Promise<Attachment> {
    const { resolver, transport, signal: stop, now = () => performance.now() } = this.#options
    const limit = AbortSignal.timeout(Math.ceil(Math.min(ONE_ATTACHMENT_MS, this.remainingMs())))
    const signal = stop ? AbortSignal.any([limit, stop]) : limit
    const began = now()
    try {
      if (form === 'external') return await fetchAttachment(value, signal, transport)
      return await bounded(resolver!.resolve({ fileId: value, origin: resolver!.origin }, signal), signal)
    } finally {
      this.#spentMs += now() - began
    }
  }
}

/** Nearly every message has none, nor a key that reads like one, and is passed on after this one quick look. */
function mayHoldAttachment(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(mayHoldAttachment)
  return (
    isRecord(value) &&
    Object.keys(value).some(key => FORMS.has(key) || key.endsWith(REFERENCE_ENDING) || mayHoldAttachment(value[key]))
  )
}

const isOfKind = (mediaType: string | undefined, kind: string) =>
  mediaType?.toLowerCase().startsWith(`${kind}/`) === true

function declaredMediaType(record: Record<string, unknown>, type: string): string | undefined {
  const declared = record.media_type ?? record.mediaType ?? record.mime_type ?? record.mimeType
  if (declared != null) return typeof declared === 'string' ? declared : undefined
  if (!type.includes('audio')) return undefined
  if (record.format === 'wav') return 'audio/wav'
  return record.format === 'mp3' ? 'audio/mpeg' : undefined
}

/** The "path" of a data address is the whole picture, which has no place in a list of what was met or left out. */
const safeReference = (text: string) =>
  (/^data:/i.test(text) ? `data://${/^data:([^;,]{0,200})/i.exec(text)![1]}` : safeUrl(text)) || 'provider-file'

/** Strict base64, white space aside. Looked at a slice at a time: the text may have 27 million characters. */
export async function decode(text: string): Promise<Buffer> {
  const invalid = () => new Error('invalid-or-oversized-base64')
  const parts: Buffer[] = []
  let length = 0
  let rest = ''
  for (let at = 0; at < text.length; at += SLICE_BYTES) {
    await breathe()
    const letters = text.slice(at, at + SLICE_BYTES).replace(/\s+/g, '')
    length += letters.length
    if (length > MAX_BASE64) throw invalid()
    rest += letters
    // The last group waits, since only the very last may be filled up with "=".
    const whole = rest.slice(0, Math.max(0, Math.floor((rest.length - 1) / 4) * 4))
    if (/[^A-Za-z0-9+/]/.test(whole)) throw invalid()
    parts.push(Buffer.from(whole, 'base64'))
    rest = rest.slice(whole.length)
  }
  if (rest !== '' && !/^[A-Za-z0-9+/]{2}(?:[A-Za-z0-9+/][A-Za-z0-9+/=]|==)$/.test(rest)) throw invalid()
  return Buffer.concat([...parts, Buffer.from(rest, 'base64')])
}
