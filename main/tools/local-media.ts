// What a companion's tools have made on this computer, as the window can play or show it.

import { constants } from 'node:fs'
import { lstat, open } from 'node:fs/promises'
import { extname } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { pictureType } from '../../ground/files/picture-type.ts'
import { checkLocalPath, MediaPathRefused, resolveWithoutNetwork } from '../system/local-path.ts'

const MIB = 1024 * 1024

const AUDIO_TYPES: Record<string, string> = {
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.oga': 'audio/ogg',
  '.opus': 'audio/ogg',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.flac': 'audio/flac',
  '.webm': 'audio/webm',
}

const IMAGE_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
}

interface MediaWords {
  kind: string
  gone: string
  tooBig: string
}

export const readAudioFile = (path: string) =>
  readLocalMedia(path, AUDIO_TYPES, 40 * MIB, {
    kind: 'an audio file',
    gone: 'That audio file is gone.',
    tooBig: 'That audio file is too big to play here.',
  })

export const readImageFile = (path: string) =>
  readLocalMedia(
    path,
    IMAGE_TYPES,
    25 * MIB,
    { kind: 'an image', gone: 'That image is gone.', tooBig: 'That image is too big to show here.' },
    bytes => pictureType(bytes) !== undefined,
  )

/** A file as a data URL. `types` has the media type of each extension that is read. */
async function readLocalMedia(
  path: string,
  types: Record<string, string>,
  maxBytes: number,
  { kind, gone, tooBig }: MediaWords,
  isOfKind: (bytes: Buffer) => boolean = () => true,
): Promise<string> {
  const type = types[extname(path.trim()).toLowerCase()]
  if (!type) throw new Error(`That isn't ${kind}.`)
  const full = await resolveWithoutNetwork(await checkLocalPath(path))
  const bytes = await readFileUpTo(full, maxBytes).catch(error => {
    throw error.code === 'ENOENT' || error.code === 'ENOTDIR' ? new Error(gone) : error
  })
  if (!bytes) throw new Error(tooBig)
  if (!isOfKind(bytes)) throw new Error(`That isn't ${kind}.`)
  return `data:${type};base64,${bytes.toString('base64')}`
}

/** The bytes at a path without links; null when there are more than `maxBytes`. */
export async function readFileUpTo(full: string, maxBytes: number): Promise<Buffer | null> {
  const found = await lstat(full)
  if (!found.isFile()) throw new MediaPathRefused('Only files are opened here.')
  if (found.size > maxBytes) return null
  // A link or a pipe may have taken the file's place since: the one isn't followed, the other not waited for.
  const file = await open(full, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)
  try {
    await checkOpened(full, await file.stat())
    const bytes = await buffer(file.createReadStream({ end: maxBytes, autoClose: false }))
    return bytes.length > maxBytes ? null : bytes
  } finally {
    await file.close()
  }
}

/** What was opened must be the file at this path, with none of its folders replaced by a link that leads elsewhere. */
async function checkOpened(full: string, opened: { ino: number; isFile(): boolean }): Promise<void> {
  const isSame = (await resolveWithoutNetwork(full)) === full && (await lstat(full)).ino === opened.ino
  if (!opened.isFile() || !isSame) throw new MediaPathRefused('Only files are opened here.')
}
