import { randomBytes } from 'node:crypto'
import { open } from 'node:fs/promises'
import { type Entry, parseEntry, type Transcript } from './transcript.ts'

const GATHER = 1024 * 1024
const LINE_END = Buffer.from('\n')
const BRACE = 0x7d
const ID_LENGTH = 16
/** Up to the quotation mark that ends the parent's id. */
const PLAIN_START = '{"type":"message","id":"'.length + ID_LENGTH + '","parentId":"'.length + ID_LENGTH + 1

interface CopyOptions {
  /** The conversation that the copy belongs to. */
  conversationId: string
  /** The id that a message has in the copy; the same unless given. */
  newMessageId?: () => string
  /** The places of the first line that is copied and of the first that isn't any more. */
  from?: number
  until?: number
}

/** Copies (a part of) a transcript to a new file; gives the new id of each message that got one. */
export async function copyTranscript(
  source: Transcript,
  path: string,
  { conversationId, newMessageId, from = 0, until = Number.POSITIVE_INFINITY }: CopyOptions,
): Promise<Map<string, string>> {
  const messageIds = new Map<string, string>()
  if ((await source.size()) === 0) return messageIds
  const entryIds = new Map<string, string>()
  const newId = entryIdMaker()
  let parentId: string | null = null

  function copyOf(entry: Entry): object {
    const id = newMessageId ? newId() : entry.id
    entryIds.set(entry.id, id)
    const messageId = messageIds.get(entry.message.id) ?? newMessageId?.() ?? entry.message.id
    if (newMessageId) messageIds.set(entry.message.id, messageId)
    const message = { ...entry.message, id: messageId }
    if (message.metadata?.conversation_id !== undefined) {
      message.metadata = { ...message.metadata, conversation_id: conversationId }
    }
    const copy = { ...entry, id, parentId, message }
    // A copy from the beginning that keeps the ids holds every earlier entry.
    const holdsAll = !newMessageId && from === 0
    if (copy.firstKeptEntryId && !holdsAll) copy.firstKeptEntryId = entryIds.get(copy.firstKeptEntryId) ?? null
    parentId = id
    return copy
  }

  const file = await open(path, 'wx', 0o600)
  try {
    let waiting: Buffer[] = []
    let length = 0
    const write = async () => {
      await file.appendFile(Buffer.concat(waiting))
      waiting = []
      length = 0
    }
    const add = (line: Buffer) => {
      waiting.push(line, LINE_END)
      length += line.length
    }
    const addJson = (line: object) => add(Buffer.from(JSON.stringify(line)))
    for await (const block of source.blocks(from)) {
      for (const { at, bytes } of block) {
        if (at >= until) break
        const id: string | undefined = newMessageId || parentId === null ? undefined : idOfPlainLine(bytes, parentId)
        if (id !== undefined) {
          if (from > 0) entryIds.set(id, id)
          parentId = id
          add(bytes)
          continue
        }
        const entry = parseEntry(bytes)
        if (!entry) continue
        if (parentId === null) {
          const { timestamp } = entry
          addJson({ type: 'session', version: 3, id: conversationId, timestamp, cwd: process.cwd() })
        }
        addJson(copyOf(entry))
      }
      if (length > GATHER) await write()
      if (block.at(-1)!.at >= until) break
    }
    await write()
    await file.sync()
  } finally {
    await file.close()
  }
  return messageIds
}

/**
 * The id of a line that can stand in the copy as it is, since it follows `parentId` and names no conversation. Parsing a
 * hundred megabytes and writing them anew would take seconds.
 */
function idOfPlainLine(line: Buffer, parentId: string): string | undefined {
  const start = line.toString('latin1', 0, PLAIN_START)
  const id = /^\{"type":"message","id":"([\da-f]{16})","parentId":"/.exec(start)?.[1]
  const isPlain = id && start.startsWith(`${parentId}"`, PLAIN_START - ID_LENGTH - 1) && line.at(-1) === BRACE
  return isPlain && !line.includes('"conversation_id"') ? id : undefined
}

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
