// How much of a model's context messages take, and how much of a long chat is worth reading for it.
import type { AssistantMessage, StoredMessage } from './store.ts'

/** What a digit counts, in bytes: many models take each by itself, so a table or a log is far more than it looks. */
const DIGIT = 4
/** The same where up to three are one token. */
export const DIGIT_OF_LARGE_MODELS = 2

/** A rough count: four bytes are about one token, in scripts other than the Latin one too, and each digit is one. */
export const estimateTokens = (text: string) => Math.ceil(bytesOf(text) / 4)

function bytesOf(text: string, digit = DIGIT): number {
  let bytes = Buffer.byteLength(text)
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if (code >= 0x30 && code <= 0x39) bytes += digit - 1
  }
  return bytes
}

/** In bytes, what goes along with each message: the marks around it, and of a person's the line that says when it came. */
const MARKS = { assistant: 20, toolResult: 40, user: 160 }

/** As the sum of its messages: a chat that was read up to a size is known by having that size. */
export function estimateMessages(messages: StoredMessage[], digit = DIGIT): number {
  let tokens = 0
  for (const message of messages) {
    let bytes = MARKS[message.role]
    if (typeof message.content === 'string') bytes += bytesOf(message.content, digit)
    else {
      for (const part of message.content) {
        if (part.type === 'text') bytes += bytesOf(part.text, digit)
        else if (part.type === 'thinking') bytes += bytesOf(part.thinking, digit)
        else if (part.type === 'toolCall') bytes += bytesOf(part.name + JSON.stringify(part.arguments), digit)
        else bytes += 4_000 // An image costs about a thousand tokens, whatever its size in bytes.
      }
    }
    tokens += Math.ceil(bytes / 4)
  }
  return tokens
}

export function withoutThoughts(message: AssistantMessage): AssistantMessage {
  const content = message.content.filter(({ type }) => type !== 'thinking')
  return content.length < message.content.length ? { ...message, content } : message
}

/** Without what led to an answer and to no call: only with a call a model may need its thoughts again. */
export const withoutSpentThoughts = (message: StoredMessage): StoredMessage =>
  message.role !== 'assistant' || message.content.some(({ type }) => type === 'toolCall')
    ? message
    : withoutThoughts(message)

const LONG_MESSAGE = 1_000

/** Takes the active messages of a chat from its end on: the summaries, and the newest others as long as there is room. */
export class ContextReader {
  readonly #room: number
  readonly #summaries = new Map<string, StoredMessage>()
  readonly #messages: StoredMessage[] = []
  #tokens = 0

  constructor(room = Number.POSITIVE_INFINITY) {
    this.#room = room
  }

  /** From here on only summaries count. */
  get isFull(): boolean {
    // Without the call before it no model takes a result.
    return this.#tokens >= this.#room && this.#messages.at(-1)?.role !== 'toolResult'
  }

  take(message: StoredMessage): void {
    if (message.metadata?.compaction) this.#summaries.set(message.id, message)
    else if (!this.isFull) {
      this.#messages.push(message)
      // Many a model doesn't get its earlier thoughts, and they are several times as long as its answers.
      const size = estimateMessages([withoutSpentThoughts(message)])
      // A huge message goes to the model shortened, and must not hide those before it.
      this.#tokens += Math.min(size, Math.max(this.#room / 4, LONG_MESSAGE))
    }
  }

  /** In the order for a model. */
  context(): StoredMessage[] {
    return [...[...this.#summaries.values()].reverse(), ...this.#messages.reverse()]
  }
}
