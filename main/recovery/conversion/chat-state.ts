// What every step of the conversion knows of the chat in hand, and the ways in which something can go wrong with it.
import { type CapturedChat, type CapturedMessage, callOf, filledOrNull, type Origin } from './captured-chat.ts'
import type { ResultEntry } from './entries.ts'
import type { ReportDraft } from './report-draft.ts'

const DIAGNOSTIC_DETAIL = 400
/** Beyond so many, the common and harmless reasons leave room for the others. */
const LESSER_DETAIL = 200
const LESSER_REASON = /^(?:user content|tool return has no matching)/
const RECENT = 8

type ClaimSuffix = 'user' | 'assistant' | 'toolresult' | 'summary' | 'closure' | 'annotation'

/** Stands for a message that is no longer at hand. */
export const messageAt = ({ sourceId, sourceType }: Origin): CapturedMessage => ({
  id: sourceId,
  message_type: sourceType,
})

export class ChatState {
  readonly id: string
  readonly title: string
  readonly report: ReportDraft
  /** All of it goes to history. */
  isExcluded = false
  windowSet = new Set<string>()
  /** The archive ids that were made from each message of the window. */
  readonly windowDerived = new Map<string, string[]>()
  /** By the id of a call's message, the results that were moved next to it inside the window. */
  readonly reorderedInWindow = new Map<string, string[]>()
  /** Of every call converted so far. */
  readonly toolNames = new Map<string, string>()
  /** Calls with a readable result somewhere in the chat, and those with one that can't be read. */
  readonly resolvedCalls = new Set<string>()
  readonly ambiguousCalls = new Set<string>()
  readonly systemPromptIds = new Set<string>()
  /** By an approval answer's id, the results that it was folded into. */
  readonly aliases = new Map<string, Set<string>>()
  readonly #droppedIds = new Set<string>()
  /** How many entries were made from each message. */
  readonly #claims = new Map<string, number>()
  readonly #recent: CapturedMessage[] = []

  constructor(chat: CapturedChat, report: ReportDraft) {
    this.id = chat.id
    this.title = chat.main ? 'Main chat' : chat.title || 'Untitled chat'
    this.report = report
  }

  /** The conversion has come to this message. */
  meet(message: CapturedMessage): void {
    if (this.#recent.push(message) > RECENT) this.#recent.shift()
  }

  /** The id of the next entry that is made from a message; the first has the message's own. */
  claim({ sourceId }: Origin, suffix: ClaimSuffix): string {
    const earlier = this.#claims.get(sourceId) ?? 0
    this.#claims.set(sourceId, earlier + 1)
    const archiveId = earlier === 0 ? sourceId : `${sourceId}--${suffix}${earlier}`
    if (this.windowSet.has(sourceId)) addTo(this.windowDerived, sourceId, archiveId)
    return archiveId
  }

  resultEntry(origin: Origin, suffix: ClaimSuffix, toolCallId: string, content: string, isError: boolean): ResultEntry {
    const toolName = this.toolNames.get(toolCallId) ?? 'tool'
    return { role: 'toolResult', origin, archiveId: this.claim(origin, suffix), content, toolCallId, toolName, isError }
  }

  /** Nothing was made of this id, and nothing explains why. */
  isMissing = (id: string): boolean =>
    !this.#claims.has(id) && !this.systemPromptIds.has(id) && !this.aliases.has(id) && !this.#droppedIds.has(id)

  /** Something would make a live conversation wrong. The conversion goes on, so that the report covers everything. */
  block(reason: string, message?: CapturedMessage, callId?: string): void {
    this.report.blockingReasons.add(`${this.title}: ${reason}`)
    this.#diagnose(reason, message, callId)
  }

  blockCall(reason: string, callId: string, origin?: Origin): void {
    this.block(`${reason} (${callId})`, origin && messageAt(origin), callId)
  }

  /** Leaves a message, or one part of it, out of the transcript. */
  drop(message: CapturedMessage, reason: string): void {
    const { report } = this
    const id = filledOrNull(message.id)
    this.#diagnose(reason, message)
    if (id !== null && this.windowSet.has(id)) {
      this.block(`part of message ${id} in the active context couldn't be converted`, message)
    }
    const messageType = filledOrNull(message.message_type) ?? '(absent)'
    report.tally('unconverted', { conversationId: this.id, sourceMessageId: id, messageType, reason })
    report.dropsByReason.set(reason, (report.dropsByReason.get(reason) ?? 0) + 1)
    report.dropsByChat.set(this.id, (report.dropsByChat.get(this.id) ?? 0) + 1)
    if (id !== null) this.#droppedIds.add(id)
  }

  tallyAdjacent({ origin, toolCallId: callId }: ResultEntry, inWindow: boolean): void {
    this.report.tally('adjacentResults', { conversationId: this.id, resultId: origin.sourceId, callId, inWindow })
  }

  #diagnose(reason: string, message?: CapturedMessage, callId?: string): void {
    const { diagnostics } = this.report
    const sourceId = filledOrNull(message?.id)
    const inWindow = sourceId !== null && this.windowSet.has(sourceId)
    if (diagnostics.length >= (!inWindow && LESSER_REASON.test(reason) ? LESSER_DETAIL : DIAGNOSTIC_DETAIL)) return
    const before = this.#recent.slice(0, -1).map(earlier => ({
      type: filledOrNull(earlier.message_type),
      id: filledOrNull(earlier.id),
      call: callOf(earlier),
    }))
    const messageType = filledOrNull(message?.message_type)
    diagnostics.push({
      chatId: this.id,
      reason,
      messageType,
      sourceId,
      callId: callId ?? callOf(message),
      inWindow,
      before,
    })
  }
}

export function addTo(lists: Map<string, string[]>, key: string, item: string): void {
  const list = lists.get(key)
  if (list) list.push(item)
  else lists.set(key, [item])
}
