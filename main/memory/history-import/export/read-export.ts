/*
 * Makes parsed data and a digest of the file that was chosen. A zip and a plain file both become a
 * list of buffers, one for each conversations file, and from there on take the same path. Sizes
 * are checked before a file is read or an entry inflated, since either takes up the memory at
 * once.
 */
import { createHash } from 'node:crypto'
import { readFileSync, statSync } from 'node:fs'
import { crc32 } from 'node:zlib'
import yauzl from 'yauzl'
import { errorCode } from '../../../../ground/error-code.ts'
import { TOO_LARGE_TO_READ } from './too-large.ts'

const MAX_JSON_BYTES = 1024 * 1024 * 1024

/**
 * The whole last part of the path has to match: In/Conversations.JSON does,
 * shared_conversations.json doesn't.
 */
const CONVERSATIONS = /(?:^|[\\/])conversations\.json$/i
/** A long history comes in several files. */
const NUMBERED = /(?:^|[\\/])conversations-(\d+)\.json$/i

/** The digest is that of the conversations files, also when they came in an archive. */
export async function readExport(file: string): Promise<{ data: unknown; sha256: string }> {
  const parts = /\.zip$/i.test(file) ? await readArchive(file) : [readPlainFile(file)]
  const data = parseAll(parts)
  const digest = createHash('sha256')
  for (const part of parts) digest.update(part)
  // A single file is passed on as it is, whatever its shape. Several are joined by taking away one
  // level: [1,2] and [3] give [1,2,3].
  return { data: data.length === 1 ? data[0] : data.flat(), sha256: digest.digest('hex') }
}

function parseAll(parts: Buffer[]): unknown[] {
  try {
    // Turning the bytes into a string can fail too, when there are more than a string can hold, so
    // it belongs inside the try: exportReadFailure tells that case from broken JSON.
    return parts.map(part => JSON.parse(part.toString()))
  } catch (error) {
    throw new Error(exportReadFailure(error))
  }
}

const exportReadFailure = (error: unknown) =>
  errorCode(error) === 'ERR_STRING_TOO_LONG' ? TOO_LARGE_TO_READ : "That file isn't valid JSON."

function readPlainFile(file: string): Buffer {
  if (statSync(file).size > MAX_JSON_BYTES) throw new Error('That file is too large (over 1 GB).')
  return readFileSync(file)
}

async function readArchive(file: string): Promise<Buffer[]> {
  // Nothing is unpacked by its name, so an attachment with an odd one is no reason to refuse the archive.
  const archive = await yauzl.openPromise(file, { autoClose: false, decodeStrings: false }).catch(() => {
    throw new Error("Couldn't open that zip file.")
  })
  // With autoClose off, the archive stays open after its entries have been listed, as inflating
  // them needs. So it has to be closed here, also after a failure.
  try {
    const entries = await findConversations(archive).catch(() => {
      throw new Error("That zip file is damaged and can't be read. Download the export again and choose the new file.")
    })
    if (entries.length === 0) {
      throw new Error('That zip has no conversations.json. Choose the export you downloaded from ChatGPT or Claude.')
    }
    // The sum of all parts counts, and it is checked first because inflate sets aside the declared
    // size before it reads a byte.
    if (entries.reduce((sum, entry) => sum + entry.uncompressedSize, 0) > MAX_JSON_BYTES) {
      throw new Error('The conversations file in that export is too large (over 1 GB).')
    }
    const parts: Buffer[] = []
    for (const entry of entries) {
      const bytes = await inflate(archive, entry).catch(() => null)
      // The checksum finds bytes that were changed without changing the length.
      if (!bytes || crc32(bytes) !== entry.crc32) throw new Error("Couldn't read the conversations file in that zip.")
      parts.push(bytes)
    }
    return parts
  } finally {
    archive.close()
  }
}

async function findConversations(archive: yauzl.ZipFile): Promise<yauzl.Entry[]> {
  const numbered: { entry: yauzl.Entry; number: number }[] = []
  for await (const entry of archive.eachEntry()) {
    // The name comes as raw bytes, since decodeStrings is off. Latin1 can read any bytes, and the
    // names looked for are plain ASCII.
    const name = entry.fileNameRaw.toString('latin1')
    // A file of this name ends the search and wins over any numbered ones found before it.
    if (CONVERSATIONS.test(name)) return [entry]
    const number = NUMBERED.exec(name)?.[1]
    if (number) numbered.push({ entry, number: Number(number) })
  }
  // Sorted by value, because the archive may list 010 before 002, and the order decides both the
  // data and the digest. Without a match the list is empty, which readArchive reports.
  return numbered.sort((a, b) => a.number - b.number).map(({ entry }) => entry)
}

/** The stream fails as soon as it proves longer or shorter than the entry says. */
async function inflate(archive: yauzl.ZipFile, entry: yauzl.Entry): Promise<Buffer> {
  const bytes = Buffer.alloc(entry.uncompressedSize)
  let filled = 0
  // copy returns the number of bytes it wrote, so filled is where the next part begins.
  for await (const part of await archive.openReadStreamPromise(entry)) filled += (part as Buffer).copy(bytes, filled)
  return bytes
}
