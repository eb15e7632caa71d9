// Writes one chat again for another companion: the same words, under new identities.
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { quoted } from '../../../bridge/chat/message-markup.ts'
import { type ArchiveIndex, readConversation } from '../../backup/native/archive-rules.ts'
import { conversationPrefix, fileBytes } from '../../backup/native/native-archive.ts'
import { type Fields, parseRecord } from '../../backup/native/native-rules.ts'
import type { TranscriptEntry } from '../../backup/native/transcript-rules.ts'
import { LineBuffer } from '../line-buffer.ts'

export const recordBytes = (record: Fields) => Buffer.from(`${JSON.stringify(record, null, 2)}\n`)

/** Gives the same new id whenever it is asked for the same old one. */
function renamer(newId: () => string): (old: string) => string {
  const given = new Map<string, string>()
  return old => {
    let id = given.get(old)
    if (id === undefined) {
      id = newId()
      given.set(old, id)
    }
    return id
  }
}

/** A message's id in the source, and in the copy. */
export type IdPair = readonly [original: string, rebuilt: string]

/** A file that came through a bot, as the runtime tells of it. */
const RECEIVED_FILE = /(<attachment\b[^<>]* local_path=)"([^"]*)"/g

/** With the copy's own files in place of the source's, which may go, or lie on another computer. */
function withFilesIn(folder: string, text: string): string {
  return text.replace(RECEIVED_FILE, (whole, before: string, path: string) => {
    const own = join(folder, ...path.split(/[\\/]/).slice(-2))
    return existsSync(own) ? before + quoted(own) : whole
  })
}

/** `pairs` gains one for each entry of the transcript. `receivedFiles` is the copy's folder of what people sent it. */
export async function rebuildConversation(
  source: ArchiveIndex,
  prefix: string,
  agentId: string,
  pairs: IdPair[],
  receivedFiles?: string | null,
) {
  const sourceFile = (name: string) => source.files.get(`${prefix}/${name}`)
  // The lines need the new id before the chat has passed its rules, which name whatever is wrong with its record.
  const recordFile = sourceFile('conversation.json')
  const isMain = recordFile && parseRecord(await fileBytes(recordFile), 'conversation').id === 'default'
  const id = isMain ? 'default' : `local-conv-${randomUUID()}`
  const messageId = renamer(() => `ui-msg-${randomUUID()}`)
  const entryId = renamer(() => randomUUID().replaceAll('-', '').slice(0, 16))

  /** Every key stays in its place: the runtime tells a line's kind by the first. */
  function renamed(entry: TranscriptEntry): TranscriptEntry {
    const { message } = entry
    const copy: TranscriptEntry = {
      ...entry,
      id: entryId(entry.id),
      parentId: entry.parentId === null ? null : entryId(entry.parentId),
      message: { ...message, id: messageId(message.id) },
    }
    pairs.push([message.id, copy.message.id])
    if (receivedFiles && message.role === 'user') {
      const moved = (text: string) => withFilesIn(receivedFiles, text)
      copy.message.content =
        typeof message.content === 'string'
          ? moved(message.content)
          : message.content.map(part => (typeof part.text === 'string' ? { ...part, text: moved(part.text) } : part))
    }
    if (typeof entry.firstKeptEntryId === 'string') copy.firstKeptEntryId = entryId(entry.firstKeptEntryId)
    if (message.metadata) {
      copy.message.metadata = { ...message.metadata }
      if ('agent_id' in message.metadata) copy.message.metadata.agent_id = agentId
      if ('conversation_id' in message.metadata) copy.message.metadata.conversation_id = id
    }
    return copy
  }

  const transcript = new LineBuffer()
  const record = await readConversation(source, prefix, (line, index) =>
    transcript.add(JSON.stringify(index === 0 ? { ...line, id } : renamed(line as TranscriptEntry))),
  )
  const in_context_message_ids = record.in_context_message_ids.map(messageId)
  const rebuilt = { ...record, id, agent_id: agentId, in_context_message_ids, hidden: record.hidden === true }
  const folder = conversationPrefix(agentId, id)
  const files: { path: string; bytes: Buffer }[] = [
    { path: `${folder}/conversation.json`, bytes: recordBytes(rebuilt) },
  ]
  for (const name of ['manifest.json', 'system-prompt.json']) {
    const file = sourceFile(name)
    if (file) files.push({ path: `${folder}/${name}`, bytes: await fileBytes(file) })
  }
  if (sourceFile('messages.jsonl')) files.push({ path: `${folder}/messages.jsonl`, bytes: await transcript.bytes() })
  return { originalId: record.id, id, files }
}
