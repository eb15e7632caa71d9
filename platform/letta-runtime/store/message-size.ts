// How much of a model's context messages take, and how much of a long chat is worth reading for it.
import type { StoredMessage } from './store.ts'

/** A rough count for models that don't report their usage: four characters are about one token. */
export const estimateTokens = (text: string) => Math.ceil(text.length / 4)

export function estimateMessages(messages: StoredMessage[]): number {
  let characters = 0
  for (const message of messages) {
    if (typeof message.content === 'string') characters += message.content.length
    else {
      for (const part of message.content) {
        if (part.type === 'text') characters += part.text.length
        else if (part.type === 'thinking') characters += part.thinking.length
        else if (part.type === 'toolCall') characters += part.name.length + JSON.stringify(part.arguments).length
        else characters += 4_000 // An image costs about a thousand tokens, whatever its size in bytes.
      }
    }
  }
  return Math.ceil(characters / 4)
}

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
      this.#tokens += estimateMessages([message])
    }
  }

  /** In the order for a model. */
  context(): StoredMessage[] {
    return [...[...this.#summaries.values()].reverse(), ...this.#messages.reverse()]
  }
}
