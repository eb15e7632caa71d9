// What the runtime asks of a model, whoever serves it.
import { textOf } from '../store/message-records.ts'
import type { AssistantMessage, StoredMessage } from '../store/store.ts'

export interface ToolDescription {
  name: string
  description: string
  /** JSON Schema of the arguments. */
  parameters: Record<string, unknown>
}

export interface ModelRequest {
  system: string
  messages: StoredMessage[]
  /** The whole chat, where `messages` may be only a part of it. */
  chat?: StoredMessage[]
  tools: ToolDescription[]
  /** The messages for a model that takes no tools, which may turn out only when it is asked. */
  withoutTools?(messages: StoredMessage[]): StoredMessage[]
  effort: string | null
  /** 0 for the first try of this answer, then 1, 2 … */
  attempt: number
  signal: AbortSignal
}

export type ModelEvent =
  /** `at`: the part of the answer that it belongs to; else the last one of its kind goes on. */
  | { type: 'text' | 'thinking'; text: string; at?: number }
  /**
   * The answer as it is stored, with its calls and signatures; `note` is what the provider needs to know of it later.
   * `cutOff`: why its calls aren't whole, as a sentence. None of them may run. `isOther`: it reads otherwise than its
   * pieces did.
   */
  | {
      type: 'whole'
      content: AssistantMessage['content']
      api: string
      note?: object
      cutOff?: string
      isOther?: boolean
    }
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
  /** The name as people read it. */
  title: string
  readonly contextWindow: number
  /** Absent for the built-in model, which takes anything. */
  limits?: Limits
  /** The same, for work that nobody waits for, where that would hold up others. */
  readonly unhurried?: Model | undefined
  answer(request: ModelRequest): AsyncIterable<ModelEvent>
}

export interface Limits {
  /** Before `contextWindow` is relied on: a server may have been set to another size. `loads`: told when that takes long. */
  prepare(signal: AbortSignal, loads?: () => void): Promise<void>
  /** The server loads the model with the next question, and says nothing meanwhile. */
  readonly loadsFirst: boolean
  /** Somebody waits for the answer of another model there. */
  readonly isTaken: boolean
  readonly takesTools: boolean
  /** It drops what is too much, where others refuse it. */
  readonly cutsInSilence: boolean
  /** What it thought before an earlier answer takes no room: its template leaves that out. */
  readonly dropsThoughts: boolean
  /** As most of those do that run at home. */
  readonly takesDigitsSingly: boolean
  /** What the person can do when it is too small, as the end of a sentence. */
  readonly remedy: string
}

/** The model could not answer. The message is a sentence for the person. */
export class ModelFailure extends Error {
  readonly retryable: boolean
  readonly detail: string
  /** How long the provider asks to wait, in ms. */
  readonly retryAfter: number | undefined
  /** The server is still loading the model, which may take minutes. */
  readonly isLoading: boolean
  /** Its address isn't even found: this computer has no network, mostly since it has just woken. */
  readonly isOffline: boolean
  /** It lies in what was asked: the same would fail again, while other questions are answered. */
  readonly isOfQuestion: boolean

  constructor(
    message: string,
    options: {
      retryable?: boolean
      detail?: string
      retryAfter?: number | undefined
      isLoading?: boolean
      isOffline?: boolean
      isOfQuestion?: boolean
    } = {},
  ) {
    super(message)
    this.retryable = options.retryable ?? false
    this.detail = options.detail ?? message
    this.retryAfter = options.retryAfter
    this.isLoading = options.isLoading ?? false
    this.isOffline = options.isOffline ?? false
    this.isOfQuestion = options.isOfQuestion ?? false
  }
}

/** The request was more than the model takes; with both in tokens, where the provider names them. */
export class TooLong extends ModelFailure {
  /** In the provider's own words. */
  readonly why: string
  readonly size: number | undefined
  readonly needed: number | undefined

  constructor(message: string, told: { why: string; size: number | undefined; needed: number | undefined }) {
    super(message)
    this.why = told.why
    this.size = told.size
    this.needed = told.needed
  }
}

/** Said to a model that takes no tools, and in a chat that has none. */
export const NO_TOOLS = 'You can’t use tools in this chat, whatever is said above. Never claim to have used one.'

/** In place of the arguments of a call that can't be read, or wasn't written to its end. */
export const UNREADABLE = 'unreadable_arguments'

/** The answer is good as far as it came. */
export class CutOff extends ModelFailure {}

/** llama.cpp names a model by the path of its file. */
export const titleOf = (name: string) =>
  /\.gguf$/i.test(name) ? name.replace(/^.*[\\/]/, '').replace(/\.gguf$/i, '') : name

/** The text of a stored message, its images and calls left out. */
export const plainText = (message: StoredMessage) => textOf(message.content)
