// What the runtime asks of a model, whoever serves it.
import { textOf } from '../store/message-records.ts'
import type { StoredMessage } from '../store/store.ts'

export interface ToolDescription {
  name: string
  description: string
  /** JSON Schema of the arguments. */
  parameters: Record<string, unknown>
}

export interface ModelRequest {
  system: string
  messages: StoredMessage[]
  tools: ToolDescription[]
  effort: string | null
  /** 0 for the first try of this answer, then 1, 2 … */
  attempt: number
  signal: AbortSignal
}

export type ModelEvent =
  | { type: 'text'; text: string }
  | { type: 'thinking'; text: string }
  /** With `result` the model's own side has already run the tool. */
  | {
      type: 'toolCall'
      id: string
      name: string
      arguments: Record<string, unknown>
      result?: { text: string; isError: boolean }
      /** Needs a permission all the same. */
      asks?: boolean
    }
  | { type: 'usage'; input: number; output: number }
  /** A message that the runtime itself is to write behind the answer; only scripts ask for one. */
  | { type: 'notice'; text: string }

export interface Model {
  /** "<provider name>/<model>" */
  handle: string
  /** The kind of interface, the provider and the model as they are noted on each answer. */
  api: string
  provider: string
  name: string
  contextWindow: number
  answer(request: ModelRequest): AsyncIterable<ModelEvent>
}

/** The model could not answer. The message is a sentence for the person. */
export class ModelFailure extends Error {
  readonly retryable: boolean
  readonly detail: string
  /** How long the provider asks to wait, in ms. */
  readonly retryAfter: number | undefined

  constructor(
    message: string,
    options: { retryable?: boolean; detail?: string; retryAfter?: number | undefined } = {},
  ) {
    super(message)
    this.retryable = options.retryable ?? false
    this.detail = options.detail ?? message
    this.retryAfter = options.retryAfter
  }
}

/** The text of a stored message, its images and calls left out. */
export const plainText = (message: StoredMessage) => textOf(message.content)
