import { randomBytes } from 'node:crypto'
import { open } from 'node:fs/promises'
import type { Transcript } from './transcript.ts'

const GATHER = 1024 * 1024

interface CopyOptions {
  /** The conversation that the copy belongs to. */
  conversationId: string
  /** The id that a message has in the copy; the same unless given. */
  newMessageId?: () => string
  /** The places of the first line that is copied and of the first that isn't any more. */
  from?: number
  until?: number
}

/** Copies (a part of) a transcript to a new file; gives the new id of each message. */
export async function copyTranscript(
  source: Transcript,
  path: string,
  { conversationId, newMessageId, from = 0, until = Number.POSITIVE_INFINITY }: CopyOptions,
): Promise<Map<string, string>> {
  const messageIds = new Map<string, string>()
  if ((await source.size()) === 0) return messageIds
  const entryIds = new Map<string, string>()
  const newId = entryIdMaker()
  const file = await open(path, 'wx', 0o600)
  try {
    let waiting: string[] = []
    let length = 0
    const write = async () => {
      await file.appendFile(waiting.join(''))
      waiting = []
      length = 0
    }
    const add = async (line: object) => {
      const text = `${JSON.stringify(line)}\n`
      waiting.push(text)
      length += text.length
      if (length > GATHER) await write()
    }
    let parentId: string | null = null
    for await (const { at, entry } of source.forward(from)) {
      if (at >= until) break
      if (parentId === null) {
        const { timestamp } = entry
        await add({ type: 'session', version: 3, id: conversationId, timestamp, cwd: process.cwd() })
      }
      const id = newId()
      entryIds.set(entry.id, id)
      const messageId = messageIds.get(entry.message.id) ?? newMessageId?.() ?? entry.message.id
      messageIds.set(entry.message.id, messageId)
      const message = { ...entry.message, id: messageId }
      if (message.metadata?.conversation_id !== undefined) {
        message.metadata = { ...message.metadata, conversation_id: conversationId }
      }
      const copy = { ...entry, id, parentId, message }
      if (copy.firstKeptEntryId) copy.firstKeptEntryId = entryIds.get(copy.firstKeptEntryId) ?? null
      await add(copy)
      parentId = id
    }
    await write()
    await file.sync()
  } finally {
    await file.close()
  }
  return messageIds
}

const ID_LENGTH = 16

/** Draws many at once: for one after another, a long transcript would take seconds. */
function entryIdMaker(): () => string {
  let drawn = ''
  let at = 0
  return () => {
    if (at === drawn.length) {
      drawn = randomBytes((ID_LENGTH / 2) * 1000).toString('hex')
      at = 0
    }
    return drawn.slice(at, (at += ID_LENGTH))
  }
}
