// Turns one chat's captured messages into entries, and hands each to the window or to the history.
import { isFilledText } from '../../backup/values.ts'
import { type CapturedMessage, type Origin, originOf } from './captured-chat.ts'
import type { ChatState } from './chat-state.ts'
import { type AssistantEntry, type AssistantPart, type ConvertedEntry, callsOf, type ResultEntry } from './entries.ts'
import type { HistoryVolumes } from './history-volumes.ts'
import { LiveWindow } from './live-window.ts'
import { callParts, reasoningParts, summaryOf, textParts, userText } from './message-content.ts'
import { ToolResults } from './tool-results.ts'
import { normalizedOrder } from './window-order.ts'

/**
 * Takes a chat's messages one at a time, joins the fragments of a reply into one assistant entry,
 * and sends each finished entry to the live window if its source id is in the chat's windowSet,
 * otherwise to the history. Tool results go through ToolResults, which gives them back to
 * #placeResult by a callback; #liveCalls tells it on which side the call was placed last. After
 * the last message, end settles whatever is still open and gives the window's archive ids, or an
 * empty list when the window had to be given up.
 */
export class ChatConverter {
  readonly live: LiveWindow
  readonly #chat: ChatState
  readonly #history: HistoryVolumes
  readonly #results: ToolResults
  /** The calls whose latest place is the window. */
  readonly #liveCalls = new Set<string>()
  /** One reply is captured as several messages with one id: its reasoning, its text, its calls. */
  #pending: AssistantEntry | null = null

  constructor(chat: ChatState, history: HistoryVolumes) {
    this.#chat = chat
    this.#history = history
    this.live = new LiveWindow(chat)
    this.#results = new ToolResults(chat, entry => this.#placeResult(entry))
  }

  take(message: CapturedMessage): void {
    const chat = this.#chat
    // Runs for each message, also for one that is dropped below.
    this.#results.ageEarlyReturns()
    chat.meet(message)
    const origin = originOf(message)
    // Neither a dropped message nor a system prompt closes the pending reply, so fragments before
    // and after it still join.
    if (typeof origin === 'string') chat.drop(message, origin)
    else if (origin.sourceType === 'system_message') this.#passSystemPrompt(message, origin)
    else if (origin.sourceType === 'approval_response_message') {
      // The reply that made the call has to be placed first, or its answer would find no call.
      this.#finishPending()
      this.#results.takeAnswers(message, origin)
    } else if (origin.sourceType === 'tool_return_message') {
      this.#finishPending()
      this.#results.takeReturn(message, origin)
    } else {
      // Answers are held while approval responses and tool returns follow one another; any other
      // kind of message that gets this far releases them.
      this.#results.flushAnswers()
      this.#takeSaid(message, origin)
    }
  }

  /** After the last message. Gives the archive ids of the window, in its order. */
  end(window: string[], mayFallBack: boolean): string[] {
    const chat = this.#chat
    // The order matters: placing the last reply can still claim early returns, so only afterwards
    // are the unclaimed ones dropped. The history is closed last, when no more results can come
    // from here.
    this.#finishPending()
    this.#results.dropEarlyReturns()
    this.#results.flushAnswers()
    this.#history.closeGroup()
    this.#history.blockLateCalls()
    this.#history.flushVolume()
    const normalized = normalizedOrder(window, chat.reorderedInWindow)
    if (normalized) chat.report.loss.reorderedWindows++
    const order = normalized ?? window
    const closable = this.live.judgePendingCalls()
    // When falling back isn't allowed, gaps aren't looked for and the window is used as it stands.
    const missing = mayFallBack ? order.filter(chat.isMissing) : []
    if (missing.length > 0) {
      this.#fallBackToHistory(missing)
      return []
    }
    this.live.closeCalls(closable)
    return this.live.activeList(order)
  }

  /** A window with a gap can't be continued, but what is there can still be read. */
  #fallBackToHistory(missing: string[]): void {
    const chat = this.#chat
    chat.isExcluded = true
    // Emptied before the loop, because #place and #placeResult consult this set: now they send
    // every entry to the history instead of back into the window.
    chat.windowSet.clear()
    for (const entry of this.live.entries.splice(0)) {
      if (entry.role === 'toolResult') this.#placeResult(entry)
      else this.#place(entry)
    }
    // The history was already closed once in end, but the entries moved here have opened it again.
    this.#history.closeGroup()
    this.#history.flushVolume()
    chat.report.loss.incompleteWindows.push({ conversationId: chat.id, title: chat.title, missing })
    chat.report.loss.excludedChatsAuto = true
  }

  #passSystemPrompt(message: CapturedMessage, { sourceId }: Origin): void {
    if (!isFilledText(message.content)) {
      this.#chat.drop(message, 'system message carries no prompt text')
      return
    }
    // The prompt becomes no entry; only its id and the count are kept.
    this.#chat.systemPromptIds.add(sourceId)
    this.#chat.report.systemPrompts++
  }

  #takeSaid(message: CapturedMessage, origin: Origin): void {
    const chat = this.#chat
    switch (origin.sourceType) {
      case 'user_message': {
        const content = userText(chat, message)
        // Without content there is no entry, and the pending reply stays open.
        if (content === null) break
        this.#finishPending()
        this.#place({ role: 'user', origin, archiveId: chat.claim(origin, 'user'), content })
        break
      }
      case 'reasoning_message':
        this.#addParts(origin, reasoningParts(chat, message))
        break
      case 'assistant_message':
        this.#addParts(origin, textParts(chat, message))
        break
      case 'tool_call_message':
      case 'approval_request_message':
        this.#addParts(origin, callParts(chat, message))
        break
      case 'summary_message': {
        const summary = summaryOf(chat, message)
        if (!summary) break
        this.#finishPending()
        this.#place({ role: 'summary', origin, archiveId: chat.claim(origin, 'summary'), ...summary })
        break
      }
      default:
        chat.drop(message, `projected message type ${origin.sourceType} has no native representation`)
    }
  }

  #addParts(origin: Origin, parts: AssistantPart[]): void {
    if (parts.length === 0) return
    // Reasoning, text and a call that all carry the id m1 become one entry with three parts, under
    // the origin of the first. The first parts with another id close it.
    if (this.#pending?.origin.sourceId === origin.sourceId) {
      this.#pending.parts.push(...parts)
      return
    }
    this.#finishPending()
    this.#pending = { role: 'assistant', origin, archiveId: this.#chat.claim(origin, 'assistant'), parts }
  }

  #finishPending(): void {
    const entry = this.#pending
    if (!entry) return
    this.#pending = null
    this.#place(entry)
    // Only after the reply is placed, since #placeResult needs to know where its calls went.
    this.#results.placeEarlyReturns(entry)
  }

  #place(entry: ConvertedEntry): void {
    const calls = callsOf(entry)
    if (this.#chat.windowSet.has(entry.origin.sourceId)) {
      for (const callId of calls) this.#liveCalls.add(callId)
      this.live.place(entry, calls)
    } else {
      // The latest place wins: a call that was in the window and appears again outside it is no
      // longer live.
      for (const callId of calls) this.#liveCalls.delete(callId)
      this.#history.place(entry, calls)
    }
  }

  #placeResult(result: ResultEntry): void {
    const chat = this.#chat
    const { origin, toolCallId: callId } = result
    const isLiveCall = this.#liveCalls.has(callId)
    // The result's own id decides the side, not that of its call. A result in the window whose
    // call lies outside is still placed there, but the call is blocked.
    if (chat.windowSet.has(origin.sourceId)) {
      if (!isLiveCall) chat.blockCall('the active context starts partway through a tool call', callId, origin)
      this.live.placeResult(result)
    } else if (!this.#history.placeResult(result)) {
      // Reached only when the history didn't accept the result. If the call is live, call and
      // result lie on different sides of the window's edge; otherwise no earlier call was found.
      const reason = isLiveCall
        ? 'a tool result outside the active context belongs to a call inside it'
        : 'a tool result in its history has no call before it'
      chat.blockCall(reason, callId, origin)
    }
  }
}
