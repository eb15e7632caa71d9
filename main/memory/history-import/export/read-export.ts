import { readFileSync, statSync } from 'node:fs'
import { crc32 } from 'node:zlib'
import yauzl from 'yauzl'
import { errorCode } from '../../../../ground/error-code.ts'
import { sha256 } from '../../../system/sha256.ts'
import { TOO_LARGE_TO_READ } from './too-large.ts'

const MAX_JSON_BYTES = 1024 * 1024 * 1024

const isConversationsFile = (name: string) => /(?:^|[\\/])conversations\.json$/i.test(name)

/** The digest is that of the conversations file, also when it came in an archive. */
export async function readExport(file: string): Promise<{ data: unknown; sha256: string }> {
  const bytes = /\.zip$/i.test(file) ? await readZipEntry(file, isConversationsFile) : readPlainFile(file)
  const digest = sha256(bytes)
  try {
    return { data: JSON.parse(bytes.toString()), sha256: digest }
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

async function readZipEntry(file: string, wanted: (name: string) => boolean): Promise<Buffer> {
  // Nothing is unpacked by its name, so an attachment with an odd one is no reason to refuse the archive.
  const archive = await yauzl.openPromise(file, { autoClose: false, decodeStrings: false }).catch(() => {
    throw new Error("Couldn't open that zip file.")
  })
  try {
    const entry = await findEntry(archive, wanted).catch(() => {
      throw new Error("That zip file is damaged and can't be read. Download the export again and choose the new file.")
    })
    if (!entry) {
      throw new Error('That zip has no conversations.json. Choose the export you downloaded from ChatGPT or Claude.')
    }
    if (entry.uncompressedSize > MAX_JSON_BYTES) {
      throw new Error('The conversations file in that export is too large (over 1 GB).')
    }
    const bytes = await inflate(archive, entry).catch(() => null)
    if (!bytes || crc32(bytes) !== entry.crc32) throw new Error("Couldn't read the conversations file in that zip.")
    return bytes
  } finally {
    archive.close()
  }
}

async function findEntry(archive: yauzl.ZipFile, wanted: (name: string) => boolean): Promise<yauzl.Entry | null> {
  for await (const entry of archive.eachEntry()) if (wanted(entry.fileNameRaw.toString('latin1'))) return entry
  return null
}

/** The stream fails as soon as it proves longer or shorter than the entry says. */
async function inflate(archive: yauzl.ZipFile, entry: yauzl.Entry): Promise<Buffer> {
  const bytes = Buffer.alloc(entry.uncompressedSize)
  let filled = 0
  for await (const part of await archive.openReadStreamPromise(entry)) filled += (part as Buffer).copy(bytes, filled)
  return bytes
}
