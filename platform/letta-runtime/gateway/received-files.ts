// Files that people send, saved where the companion may read them. Folder, name and ending are never the sender's.
import { hash } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { renamePatiently } from '../../../ground/files/files-in-use.ts'
import { failureText } from '../system/failure-text.ts'
import type { IncomingFile, Platform } from './platforms/platform.ts'

const LARGEST = 50 * 1024 * 1024
const DOWNLOAD_MS = 120_000
/**
 * Two pauses make three tries at most: after the first failure it waits half a second, after the
 * second three seconds, and the third failure is returned.
 */
const RETRY_MS = [500, 3_000]
/**
 * saveFile looks for "too big" in the text of a failure to know that another try is pointless, so
 * these words and that pattern must change together.
 */
const TOO_LARGE = 'The file is too big.'

const OFFICE = 'application/vnd.openxmlformats-officedocument'

/** Many programs go by them. */
const ENDINGS: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'audio/ogg': 'ogg',
  'audio/mpeg': 'mp3',
  'audio/mp4': 'm4a',
  'audio/wav': 'wav',
  'audio/x-wav': 'wav',
  'video/mp4': 'mp4',
  'video/webm': 'webm',
  'video/quicktime': 'mov',
  'application/pdf': 'pdf',
  'application/json': 'json',
  'application/zip': 'zip',
  'text/plain': 'txt',
  'text/markdown': 'md',
  'text/csv': 'csv',
  'text/html': 'html',
  'text/calendar': 'ics',
  'image/heic': 'heic',
  'application/rtf': 'rtf',
  'application/epub+zip': 'epub',
  'application/msword': 'doc',
  'application/vnd.ms-excel': 'xls',
  'application/vnd.oasis.opendocument.text': 'odt',
  'application/vnd.oasis.opendocument.spreadsheet': 'ods',
  [`${OFFICE}.wordprocessingml.document`]: 'docx',
  [`${OFFICE}.spreadsheetml.sheet`]: 'xlsx',
  [`${OFFICE}.presentationml.presentation`]: 'pptx',
}

/** Either where it lies, or why it doesn't. */
export type ReceivedFile = IncomingFile & { path?: string; failure?: string }

interface Saving {
  platform: Platform
  folder: string
  /** The same for a message that is passed on again, whose file then replaces itself. */
  key: string
  signal: AbortSignal
}

/** A file that can't be had doesn't hold back the words that came with it. */
export async function saveFile(file: IncomingFile, saving: Saving): Promise<ReceivedFile> {
  const { folder, key, signal } = saving
  // Parameters are cut off, so "audio/ogg; codecs=opus" is looked up as "audio/ogg". A missing
  // type becomes an empty text and ends as "bin".
  const type = file.mimeType?.split(';')[0]?.trim().toLowerCase() ?? ''
  // A type is the sender's word, so one like "constructor" must not find what every object
  // inherits.
  const ending = Object.hasOwn(ENDINGS, type) ? ENDINGS[type] : 'bin'
  const path = join(folder, `${hash('sha256', key).slice(0, 24)}.${ending}`)
  const name = file.name ?? `${file.kind}.${ending}`
  for (let tries = 0; ; tries++) {
    try {
      const data = await download(file, saving)
      await mkdir(folder, { recursive: true, mode: 0o700 })
      // The bytes go to a neighbouring ".part" first and are flushed, so that a kill in the middle
      // leaves no half file under the final path.
      await writeFile(`${path}.part`, data, { mode: 0o600, flush: true })
      await renamePatiently(`${path}.part`, path)
      return { ...file, name, path, size: data.length }
    } catch (error) {
      // A stop is thrown on, not returned as a failure of the file.
      signal.throwIfAborted()
      const failure = failureText(error)
      if (tries >= RETRY_MS.length || /too big/i.test(failure)) return { ...file, name, failure }
      await wait(RETRY_MS[tries], undefined, { signal })
    }
  }
}

async function download(file: IncomingFile, { platform, signal }: Saving): Promise<Buffer> {
  // A size that wasn't told counts as 0 and passes here. The count below then catches what is too
  // large.
  if ((file.size ?? 0) > LARGEST) throw new Error(TOO_LARGE)
  // Each try gets its own two minutes. Telegram's download hands the signal to fetch, so they
  // cover reading the body too.
  const response = await platform.download(file, AbortSignal.any([signal, AbortSignal.timeout(DOWNLOAD_MS)]))
  if (!response.ok || !response.body) throw new Error(`The file was refused with status ${response.status}.`)
  const pieces: Uint8Array[] = []
  let size = 0
  for await (const piece of response.body as unknown as AsyncIterable<Uint8Array>) {
    size += piece.length
    // Checked before the piece is kept, so that no more than LARGEST is ever gathered in memory.
    if (size > LARGEST) throw new Error(TOO_LARGE)
    pieces.push(piece)
  }
  return Buffer.concat(pieces)
}
