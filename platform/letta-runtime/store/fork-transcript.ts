/*
 * Copies a transcript entry by entry into a new file, giving each entry and each message a fresh
 * id. Lines are gathered as text and appended in batches, and a last write and a sync come before
 * the file is closed. A session line goes ahead of the first entry, and each entry names the one
 * copied just before it as its parent.
 */
import { randomBytes } from 'node:crypto'
import { open } from 'node:fs/promises'
import type { Transcript } from './transcript.ts'

const GATHER = 1024 * 1024

/** Copies a transcript for another conversation with new ids throughout; gives the new id of each message. */
export async function forkTranscript(
  source: Transcript,
  path: string,
  conversationId: string,
  newMessageId: () => string,
): Promise<Map<string, string>> {
  const messageIds = new Map<string, string>()
  // An empty source gives an empty map and leaves no file at the path.
  if ((await source.size()) === 0) return messageIds
  const entryIds = new Map<string, string>()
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
    for await (const { entry } of source.forward()) {
      if (parentId === null) {
        const { timestamp } = entry
        await add({ type: 'session', version: 3, id: conversationId, timestamp, cwd: process.cwd() })
      }
      const id = randomBytes(8).toString('hex')
      entryIds.set(entry.id, id)
      // A message may have several entries: the second one with id m1 finds the new id that the
      // first was given.
      const messageId = messageIds.get(entry.message.id) ?? newMessageId()
      messageIds.set(entry.message.id, messageId)
      const message = { ...entry.message, id: messageId }
      if (message.metadata?.conversation_id !== undefined) {
        message.metadata = { ...message.metadata, conversation_id: conversationId }
      }
      const copy = { ...entry, id, parentId, message }
      // Only entries copied so far are known here; a reference to any other becomes null.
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
