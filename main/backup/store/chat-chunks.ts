// A chat is stored as chunks of JSON lines, and a record that lists them.
import { breathe } from '../../system/breathe.ts'
import { isRecord } from '../../system/is-record.ts'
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

export async function chunkMessages(bytes: Buffer): Promise<ChunkMessage[]> {
  const lines = [...linesOf(bytes)]
  const isFilled = (line: Buffer) => line.toString().trim() !== ''
  const messages: ChunkMessage[] = []
  for (const line of lines.slice(Math.max(0, lines.findIndex(isFilled)), lines.findLastIndex(isFilled) + 1)) {
    await breathe()
    messages.push(asChunkMessage(JSON.parse(line.toString())))
  }
  return messages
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
export function pictureReferences(value: unknown, references: string[] = []): string[] {
  eachReference(value, id => references.push(id))
  return references
}
