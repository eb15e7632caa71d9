import type { AgentSummary } from '../../../bridge/records/agents.ts'
import { isInDoubt } from '../rows/rows.ts'
import { type AppState, type ChatState, EMPTY_CHAT, type QueuedMessage, type QueuePauseReason } from '../state.ts'

/** The folder and model that were picked for a message go with its words. Earlier versions didn't keep them. */
type KeptChoices = Partial<Pick<AppState, 'cwdOverrides' | 'modelOverrides'>>

export type KeptWords = Pick<AppState, 'drafts' | 'draftIds' | 'attachments'> &
  KeptChoices & {
    /** Companions that were listed: seeing one again tells that the account is back. */
    agentIds: string[]
    queues: Record<string, QueuedMessage[]>
    /** Why they waited, where it was for more than a reply's end. Earlier versions didn't keep it. */
    pauses?: Record<string, QueuePauseReason>
  }

/**
 * What the person wrote and nobody has got yet, kept while the window shows another place or the Letta sign-in is
 * gone. A message whose attempt was under way, or that was in doubt, comes back as one that may have arrived.
 */
export class UnsentWords {
  #underway = new Map<string, { key: string; message: QueuedMessage }>()
  #kept: KeptWords[] = []
  /** Settled once what an earlier window left has been read. */
  restored: Promise<void> = Promise.resolve()
  #dismiss: (key: string, messageId: string) => void

  /** `dismiss` takes a message out of its chat's queue. */
  constructor(dismiss: (key: string, messageId: string) => void) {
    this.#dismiss = dismiss
  }

  /** To be called when an attempt begins; `key` is the chat's id or the new chat's composer key. */
  began(key: string, message: QueuedMessage): void {
    this.#underway.set(message.id, { key, message })
  }

  /** To be called when an attempt has ended, however it did. */
  ended(messageId: string, delivered: boolean): void {
    const attempt = this.#underway.get(messageId)
    this.#underway.delete(messageId)
    if (!delivered || !attempt) return
    this.#dismiss(attempt.key, messageId)
    for (const { queues } of this.#kept) {
      for (const [key, queue] of Object.entries(queues)) {
        queues[key] = queue.filter(message => message.id !== messageId)
      }
    }
  }

  isUnderway = (messageId: string) => this.#underway.has(messageId)

  putAside(state: AppState): void {
    this.#kept = this.all(state)
  }

  /** What was kept by an earlier window. */
  restore(kept: KeptWords[]): void {
    this.#kept = [...kept, ...this.#kept]
  }

  /** What is put aside, with what the window shows now. */
  all(state: AppState): KeptWords[] {
    // One change of place is told twice, by the settings and by the connection.
    if (state.agents.length === 0) return this.#kept
    const queues: Record<string, QueuedMessage[]> = {}
    const pauses: Record<string, QueuePauseReason> = {}
    for (const [key, { rows, queue, queuePauseReason }] of Object.entries(state.chats)) {
      const doubted = rows
        .filter(isInDoubt)
        .map(({ otid, message }) => ({ ...message, id: otid, deliveryUnconfirmed: true }))
      if (doubted.length + queue.length > 0) queues[key] = [...doubted, ...queue]
      if (queue.length > 0 && queuePauseReason) pauses[key] = queuePauseReason
    }
    for (const { key, message } of this.#underway.values()) {
      const queue = queues[key] ?? []
      // After an earlier loss of the sign-in it may stand there already.
      const isQueued = queue.some(({ id }) => id === message.id)
      if (!isQueued) queues[key] = [{ ...message, deliveryUnconfirmed: true }, ...queue]
    }
    const { drafts, draftIds, attachments, cwdOverrides, modelOverrides } = state
    const isEmpty = ![drafts, attachments, queues].some(words => Object.values(words).some(one => one.length > 0))
    if (isEmpty) return this.#kept
    const agentIds = state.agents.map(({ id }) => id)
    return [...this.#kept, { agentIds, drafts, draftIds, attachments, cwdOverrides, modelOverrides, queues, pauses }]
  }

  /** What comes back now that these companions are listed; the queues wait for the person. */
  bringBack(state: AppState, agents: AgentSummary[]): Partial<AppState> {
    const listed = new Set(agents.map(({ id }) => id))
    const back = this.#kept.filter(({ agentIds }) => agentIds.some(id => listed.has(id)))
    if (back.length === 0) return {}
    this.#kept = this.#kept.filter(kept => !back.includes(kept))

    let { chats, drafts, draftIds, attachments, cwdOverrides, modelOverrides } = state
    for (const kept of back) {
      drafts = { ...kept.drafts, ...drafts }
      draftIds = { ...kept.draftIds, ...draftIds }
      attachments = { ...kept.attachments, ...attachments }
      cwdOverrides = { ...kept.cwdOverrides, ...cwdOverrides }
      modelOverrides = { ...kept.modelOverrides, ...modelOverrides }
      for (const [key, queue] of Object.entries(kept.queues)) {
        if (queue.length > 0)
          chats = { ...chats, [key]: withQueue(chats[key] ?? EMPTY_CHAT, queue, kept.pauses?.[key]) }
      }
    }
    return { chats, drafts, draftIds, attachments, cwdOverrides, modelOverrides }
  }
}

const withQueue = (chat: ChatState, earlier: QueuedMessage[], pause: QueuePauseReason = 'offline'): ChatState => ({
  ...chat,
  // An attempt that has failed meanwhile put its message back already.
  queue: [...earlier, ...chat.queue.filter(({ id }) => !earlier.some(message => message.id === id))],
  queuePauseReason: pause,
})
