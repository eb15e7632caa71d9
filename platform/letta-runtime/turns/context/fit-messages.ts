// What goes to a model when the chat is larger than its room, though it was summarised or because it couldn't be. The
// transcript keeps everything; the model is told what it doesn't get.
import { estimateMessages, estimateTokens } from '../../store/message-size.ts'
import type { ImagePart, StoredMessage, TextPart } from '../../store/store.ts'

/** In tokens: less of a message says nothing. */
const SHORTEST = 60
const PICTURE = 1_000
export const LEFT_OUT_ID = 'left-out'
const LEFT_OUT = '[Earlier messages are left out here: there is no room for them.]'

/** `running`: where the running turn begins. */
export function fitMessages(messages: StoredMessage[], room: number, running: number): StoredMessage[] {
  const sizes = messages.map(message => estimateMessages([message]))
  const sum = (numbers: number[]) => numbers.reduce((total, size) => total + size, 0)
  if (sum(sizes) <= room) return messages

  // One huge message must not push out all the others, so none counts for more than half of the room.
  const first = messages.findIndex(message => !message.metadata?.compaction)
  let needed = sum(sizes.map(size => Math.min(size, room / 2)))
  let from = Math.max(first, 0)
  while (from < running && (needed > room || (from > first && messages[from]!.role !== 'user'))) {
    needed -= Math.min(sizes[from++]!, room / 2)
  }
  const kept = messages.filter((_, index) => index < first || index >= from)
  if (from > first && first >= 0) {
    kept.splice(first, 0, {
      id: LEFT_OUT_ID,
      role: 'user',
      content: LEFT_OUT,
      timestamp: messages[from - 1]!.timestamp,
    })
  }
  const keptSizes = kept.map(message => estimateMessages([message]))
  const most = fairShare(keptSizes, room)
  return kept.map((message, index) => (keptSizes[index]! > most ? shortened(message, most) : message))
}

/** The most that one may have, when the small ones stay whole and the large ones share the rest. */
export function fairShare(sizes: number[], room: number): number {
  const rising = sizes.toSorted((a, b) => a - b)
  let left = room
  for (const [index, size] of rising.entries()) {
    const share = Math.floor(left / (rising.length - index))
    if (size > share) return Math.max(share, SHORTEST)
    left -= size
  }
  return Infinity
}

function shortened(message: StoredMessage, tokens: number): StoredMessage {
  if (message.role !== 'assistant') {
    const { content } = message
    const parts = typeof content === 'string' ? [{ type: 'text', text: content } as const] : content
    return { ...message, content: shortenedParts(parts, tokens) }
  }
  const parts = message.content.filter(part => part.type !== 'thinking')
  const texts = parts.map(part => (part.type === 'text' ? part.text : JSON.stringify(part.arguments)))
  // Of many files that were read at once, it must know which is which.
  const most = fairShare(texts.map(estimateTokens), tokens)
  const content = parts.map((part, index) => {
    const text = shortenedText(texts[index]!, most)
    if (text === texts[index]) return part
    return part.type === 'text' ? { ...part, text } : { ...part, arguments: { shortened: text } }
  })
  // A provider checks its signature over the whole message. Under another interface's name it is sent without one.
  return { ...message, content, api: 'shortened' }
}

function shortenedParts(parts: (TextPart | ImagePart)[], tokens: number): (TextPart | ImagePart)[] {
  const most = fairShare(
    parts.map(part => (part.type === 'text' ? estimateTokens(part.text) : PICTURE)),
    tokens,
  )
  return parts.map(part => {
    if (part.type === 'text') return { ...part, text: shortenedText(part.text, most) }
    return most >= PICTURE ? part : { type: 'text', text: '[Here was a picture, for which there is no room.]' }
  })
}

/** Its beginning and its end: the question often stands behind what it is about. */
export function shortenedText(text: string, tokens: number): string {
  const size = estimateTokens(text)
  if (size <= tokens) return text
  const note = (count: number) => `\n[Shortened to fit: ${count} of ${text.length} characters are left out here.]\n`
  const length = Math.max(0, Math.floor((text.length * (tokens - estimateTokens(note(text.length)))) / size))
  const end = Math.floor(length / 3)
  return (text.slice(0, length - end) + note(text.length - length) + text.slice(text.length - end)).toWellFormed()
}
