// One piece of work of a model, a chat's turn or a subagent's task: what it needs, and how what comes of it is stored and told.
import type { Model, TooLong, ToolDescription } from '../models/model.ts'
import type { Delta, LoopState } from '../protocol/pushed-frames.ts'
import type { AssistantMessage, Chat, Store, StoredMessage, ToolCallPart } from '../store/store.ts'
import type { SeenFiles } from '../tools/seen-files.ts'
import type { ToolResult } from '../tools/tool.ts'
import type { Caller } from './calls/ready-call.ts'

export interface Exchange extends Caller {
  chat: Chat
  store: Store
  /** As it was found for the running question: what it has answered is kept even when it is gone by then. */
  readonly model: Model
  /** Before each question, since its provider may have been disconnected or changed. */
  findModel(): void
  effort: string | null
  system(): Promise<string>
  /** Anew, in place of those that it has. */
  gatherTools(): Promise<void>
  /** The active messages; grows with the exchange. */
  messages: StoredMessage[]
  /** Where this exchange begins in `messages`. */
  start: number
  /** All that it has added to the chat, in order; a summary may hold some of it by now. */
  added: StoredMessage[]
  /** What of them the model may read. */
  read(): { messages: StoredMessage[]; start: number }
  /** Whether strangers' words are among what this work has read. */
  heardStrangers(): boolean
  seen: SeenFiles
  /** Whether its model knows of all that has changed in the memory since it was told of it. */
  knowsMemory(): Promise<boolean>
  say(delta: Delta): void
  phase(state: LoopState): void
  executing(callId: string, name: string, running: boolean): void
  /** Before each question to the model: the place to compact, and to slip in what came meanwhile. */
  beforeStep(): Promise<void>
  /** The tools as the model has room for them. */
  offered(): ToolDescription[]
  /** What goes along with the messages, in tokens. */
  readonly overhead: number
  /** How much the model reads at most, in tokens. */
  readonly window: number
  /** Where people elsewhere wait for the answer, as the first arguments of the call that sends it. */
  addressee(): object | undefined
  /** Who waits there: whoever has asked, or the person for what a schedule is to send them. */
  awaitedBy(): 'sender' | 'person' | undefined
  /** A schedule began it: after a failure nobody is there to write again. */
  isScheduled: boolean
  /** Nobody has asked, and the companion was told that it needn't speak. */
  maySayNothing: boolean
  /** Kept from the turn that answers them to those that its helpers' reports begin. */
  told: Told
  /** From now on, if the turn fails before it says anything more, whoever has asked is told so. */
  owesMore(): void
  /** Where the answer belongs, when the model can't make that call itself. */
  sendsTo(): object | undefined
  /** The messages as the model has room for them. */
  fitting(): StoredMessage[]
  /** After a refusal for length; fails when no more room can be made. */
  makeRoom(refusal: TooLong): Promise<void>
  /** What is being streamed now, so that a crash doesn't lose it; null when it is stored. */
  draft(message: AssistantMessage | null): void
  /** What the person has read of an answer that broke off, while another is asked for. */
  brokenOff?: AssistantMessage | undefined
  /** The person finds it in their chat, where nobody else reads it. */
  isTheirs: boolean
  /** What the person should know beside the answer; said once. */
  remark(): string | undefined
  /** Has the runtime write a message of its own into the chat. */
  notify(text: string): void
  /** The person refused a call and wants the turn to end with it. */
  interrupt(): void
}

/** What people elsewhere know of the turn. "less": they have no answer yet, or it has looked further since. */
export type Told = 'nothing' | 'all' | 'less'

export const toolResult = (
  store: Store,
  call: ToolCallPart,
  { content, isError = false }: ToolResult,
): StoredMessage => ({
  id: store.newMessageId(),
  role: 'toolResult',
  toolCallId: call.id,
  toolName: call.name,
  content,
  isError,
  timestamp: Date.now(),
})

/** Stores messages and tells them. */
export async function append(exchange: Exchange, messages: StoredMessage[], alreadyTold = false): Promise<void> {
  if (messages.length === 0) return
  await exchange.store.appendMessages(exchange.chat, messages)
  exchange.messages.push(...messages)
  exchange.added.push(...messages)
  if (!alreadyTold) for (const message of messages) tell(exchange, message)
}

/** For the person, beside what the model said. */
export async function remark(exchange: Exchange, text: string, alreadyTold = false): Promise<void> {
  const { model, store } = exchange
  const by = { api: model.api, provider: model.provider, model: model.name, usage: {}, stopReason: 'stop' }
  const message = { id: store.newMessageId(), ...by, timestamp: Date.now(), metadata: { provider: { remark: text } } }
  await append(exchange, [{ role: 'assistant', content: [], ...message }], alreadyTold)
}

export const tell = (exchange: Exchange, message: StoredMessage) => {
  for (const record of exchange.store.messageRecords(message)) exchange.say(record)
}
