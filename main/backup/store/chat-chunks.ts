// A chat is stored as chunks of JSON lines, and a record that lists them.

import { isRecord } from '../../../ground/is-record.ts'
import { breathe } from '../../system/breathe.ts'
import { BackupError } from '../backup-error.ts'
import { isHash } from '../digests.ts'
import { linesOf } from '../lines.ts'

export type ChunkMessage = Record<string, unknown> & { id: string }

/** The parts of one stored message share its id and stand next to each other. */
export const COMPONENT_IDENTITY = 'source-id-components-v1'

/** A member whose name ends so holds the piece of an attachment. */
export const REFERENCE_ENDING = '_tallowmere_object'

export const chatRecordPath = (chatId: string) => `conversations/${chatId}/meta.json`

/** Chunks count from 1. */
export const chunkPath = (chatId: string, number: number) =>
  `conversations/${chatId}/${String(number).padStart(4, '0')}.jsonl`

export function asChunkMessage(value: unknown): ChunkMessage {
  if (isRecord(value) && typeof value.id === 'string' && value.id.trim() !== '') return value as ChunkMessage
  throw new BackupError('A conversation message has no valid id.')
}

/** Shows `take` one message after another, and holds none. White space around them all doesn't count. */
async function chunkMessages(bytes: Buffer, take: (message: ChunkMessage) => void): Promise<void> {
  let place: 'before' | 'inside' | 'behind' = 'before'
  for (const line of linesOf(bytes)) {
    const pause = breathe()
    if (pause) await pause
    if (line.trim() === '') {
      if (place === 'inside') place = 'behind'
      continue
    }
    if (place === 'behind') throw new SyntaxError('A chunk has an empty line between its messages.')
    place = 'inside'
    take(asChunkMessage(JSON.parse(line)))
  }
}

export async function chunkIds(bytes: Buffer): Promise<string[]> {
  const ids: string[] = []
  await chunkMessages(bytes, ({ id }) => ids.push(id))
  return ids
}

/** The pictures that a chunk names. Most name none, which shows without parsing them. */
export async function chunkReferences(bytes: Buffer): Promise<string[]> {
  const references: string[] = []
  // An escape could spell the ending in another way.
  const mayNameOne =
    bytes.includes(REFERENCE_ENDING) || ['\\u005', '\\u006', '\\u007'].some(escaped => bytes.includes(escaped))
  if (mayNameOne) await chunkMessages(bytes, message => pictureReferences(message, references))
  return references
}

/** Shows `visit` every picture reference of a message, with the record and the key that hold it. */
export function eachReference(
  value: unknown,
  visit: (id: string, holder: Record<string, unknown>, key: string) => void,
): void {
  if (Array.isArray(value)) {
    for (const item of value) eachReference(item, visit)
  } else if (isRecord(value)) {
    for (const key of Object.keys(value)) {
      const member = value[key]
      if (!key.endsWith(REFERENCE_ENDING)) eachReference(member, visit)
      else if (isHash(member)) visit(member, value, key)
      else throw new BackupError('A conversation has an invalid picture reference.')
    }
  }
}

/** Appends the pieces that a value names, in order and with repeats. */
function pictureReferences(value: unknown, references: string[]): void {
  eachReference(value, id => references.push(id))
}
