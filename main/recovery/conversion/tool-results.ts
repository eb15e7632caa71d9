// Gives each tool call exactly one result. Ruror Oviva records results as messages of their own, sometimes just before
// the call; inside approval answers; and sometimes both ways. Nothing is paired on a guess.
import { fieldsOf } from '../../../ground/is-record.ts'
import { isFilledText } from '../../backup/values.ts'
import { type CapturedMessage, filledOrNull, type Origin } from './captured-chat.ts'
import { addTo, type ChatState } from './chat-state.ts'
import { type AssistantEntry, callsOf, type ResultEntry } from './entries.ts'

/** How Ruror Oviva words the result of a refused call. */
const DENIAL_RESULT = 'Error: request to call tool denied'
/**
 * In ageings: a result is kept through the 12th and dropped at the 13th.
 */
const EARLY_RETURN_PATIENCE = 12
/**
 * Bounds what is held in memory; once 64 results wait, a further one without a known call is
 * dropped at once.
 */
const MAX_EARLY_RETURNS = 64
const NO_MATCHING_CALL = 'tool return has no matching tool call in this chat'
const NAMES_NO_CALL = 'approval answer names no tool call'

interface Outcome {
  message: CapturedMessage
  origin: Origin
  text: string
  isError: boolean
}

interface Answer extends Outcome {
  kind: 'refusal' | 'granted' | 'result'
  /** Of a refusal. */
  reason: string | null
}

/**
 * What stays known of a written result, so that a repeated result or a later approval answer can
 * be compared with it.
 */
interface PlacedResult {
  sourceId: string
  text: string
  isError: boolean
  isDenial: boolean
}

const hasStatus = ({ status }: CapturedMessage) => status === 'success' || status === 'error'

/**
 * An empty string is a valid return; a missing status or a payload that isn't text makes it
 * unreadable.
 */
const validReturn = (message: CapturedMessage) => hasStatus(message) && typeof message.tool_return === 'string'

function classifyApproval(approval: CapturedMessage): Answer['kind'] | 'unsupported' {
  const { tool_call_id, type, approve } = approval
  if (!isFilledText(tool_call_id)) return 'unsupported'
  // 'granted' says only that the call was allowed to run; its result has to come from elsewhere.
  // An `approve` that isn't a boolean ends up as 'unsupported'.
  if (type === 'approval' && typeof approve === 'boolean') return approve ? 'granted' : 'refusal'
  return type === 'tool' && validReturn(approval) ? 'result' : 'unsupported'
}

/** Notes, in the first walk, which calls have a result somewhere. */
export function takeCensus({ resolvedCalls, ambiguousCalls }: ChatState, message: CapturedMessage): void {
  const { message_type, tool_call_id, approvals } = message
  if (message_type === 'tool_return_message' && isFilledText(tool_call_id)) {
    // Applies the same conditions as `takeReturn`. If the two differed, a call could be taken for
    // answered although its result is dropped later. One id can end up in both sets.
    const calls = validReturn(message) ? resolvedCalls : ambiguousCalls
    calls.add(tool_call_id)
  }
  if (message_type !== 'approval_response_message' || !Array.isArray(approvals)) return
  for (const approval of approvals.map(fieldsOf)) {
    if (!isFilledText(approval.tool_call_id)) continue
    const kind = classifyApproval(approval)
    // A grant goes into neither set, since it carries no result. A refusal counts as one, because
    // `flushAnswers` can write it as the result.
    if (kind === 'unsupported') ambiguousCalls.add(approval.tool_call_id)
    else if (kind !== 'granted') resolvedCalls.add(approval.tool_call_id)
  }
}

/** Everything is kept by the call's id. */
export class ToolResults {
  readonly #chat: ChatState
  readonly #place: (entry: ResultEntry) => void
  readonly #results = new Map<string, PlacedResult>()
  /** Approval answers whose result may still come. */
  readonly #answers = new Map<string, Answer>()
  /** Results whose call may still come, with how many messages they have waited. */
  readonly #earlyReturns = new Map<string, Outcome & { age: number }>()

  constructor(chat: ChatState, place: (entry: ResultEntry) => void) {
    this.#chat = chat
    this.#place = place
  }

  takeReturn(message: CapturedMessage, origin: Origin): void {
    const chat = this.#chat
    const { tool_call_id: callId, tool_return: text, status } = message
    // Only a return that passes these checks reaches `#pair`; each of the others is dropped with
    // its own reason.
    if (!isFilledText(callId)) chat.drop(message, NO_MATCHING_CALL)
    else if (!hasStatus(message)) chat.drop(message, 'tool return has no recorded success/error status')
    else if (typeof text !== 'string') chat.drop(message, 'tool return payload is not plain text')
    else this.#pair(callId, { message, origin, text, isError: status === 'error' })
  }

  takeAnswers(message: CapturedMessage, origin: Origin): void {
    const { approvals } = message
    if (!Array.isArray(approvals) || approvals.length === 0) {
      this.#chat.drop(message, NAMES_NO_CALL)
      return
    }
    // Counts messages, not the entries in them: one message that answers three calls adds 1.
    this.#chat.report.foldedAnswers++
    for (const approval of approvals) this.#takeAnswer(fieldsOf(approval), message, origin)
  }

  /** No result has come for the waiting answers, so they stand in for it. */
  flushAnswers(): void {
    if (this.#answers.size === 0) return
    for (const [callId, answer] of this.#answers) {
      // A grant has no words that could serve as a result, so it is dropped and its call stays
      // unanswered. A refusal or a carried result is written as if it had come by itself.
      if (answer.kind === 'granted') this.#chat.drop(answer.message, 'approved tool call has no recorded result')
      else this.#write(callId, answer, false)
      // Tallied without `foldedInto`, as the refusal has become a result of its own.
      if (answer.kind === 'refusal') this.#tallyRefusal(callId, answer)
    }
    this.#answers.clear()
  }

  /** Places, behind an entry that was just placed, the results that were listed before it. */
  placeEarlyReturns(entry: AssistantEntry): void {
    if (this.#earlyReturns.size === 0) return
    const chat = this.#chat
    // The entry must already be in its list, or the result would find no call to stand behind.
    for (const callId of callsOf(entry)) {
      const early = this.#earlyReturns.get(callId)
      if (!early) continue
      // Removed whether it is placed or dropped, so it can't be aged or dropped a second time.
      this.#earlyReturns.delete(callId)
      // Equal timestamps are the evidence that a result listed too early belongs to this call; the
      // same id at another time isn't enough.
      if (early.origin.at !== entry.origin.at) {
        chat.drop(early.message, 'tool return listed before its call, at a different time')
        continue
      }
      this.#placeResult(callId, early)
      const resultId = early.origin.sourceId
      // Counts as a change to the window only if both the call and its result belong to it.
      const inWindow = chat.windowSet.has(resultId) && chat.windowSet.has(entry.origin.sourceId)
      chat.report.tally('reorderedResults', { conversationId: chat.id, resultId, callId, inWindow })
      if (inWindow) addTo(chat.reorderedInWindow, entry.origin.sourceId, resultId)
    }
  }

  ageEarlyReturns(): void {
    if (this.#earlyReturns.size === 0) return
    // Deleting the current key while walking a Map is allowed and skips no other entry.
    for (const [callId, early] of this.#earlyReturns) {
      if (++early.age <= EARLY_RETURN_PATIENCE) continue
      this.#earlyReturns.delete(callId)
      this.#chat.drop(early.message, NO_MATCHING_CALL)
    }
  }

  dropEarlyReturns(): void {
    // Results still waiting here never met their call, so each is reported as lost instead of
    // vanishing with the map.
    for (const { message } of this.#earlyReturns.values()) this.#chat.drop(message, NO_MATCHING_CALL)
    this.#earlyReturns.clear()
  }

  #pair(callId: string, outcome: Outcome): void {
    const chat = this.#chat
    const { message, origin } = outcome
    const placed = this.#results.get(callId)
    if (!chat.toolNames.has(callId)) {
      // One result may wait for each id. A second one for the same unknown call is dropped, and
      // the first keeps its place and its age.
      const mayWait = !this.#earlyReturns.has(callId) && this.#earlyReturns.size < MAX_EARLY_RETURNS
      if (mayWait) this.#earlyReturns.set(callId, { ...outcome, age: 0 })
      else chat.drop(message, NO_MATCHING_CALL)
    } else if (!placed) {
      this.#placeResult(callId, outcome)
    } else if (placed.text === outcome.text && placed.isError === outcome.isError) {
      // The same text and error state say nothing new, so no second row is made: the repeated
      // message just points to the first result.
      this.#alias(origin.sourceId, placed.sourceId)
      chat.report.repeatedResults++
    } else {
      // The result already written stays. The two disagree, so the chat is blocked and the
      // newcomer is reported as dropped.
      chat.blockCall('a tool result came after its approval answer had already been used as the result', callId, origin)
      chat.drop(message, 'tool result after its approval answer stood in for it')
    }
  }

  #takeAnswer(approval: CapturedMessage, message: CapturedMessage, origin: Origin): void {
    // Reports the message that holds the approval, though its other entries are still handled one
    // by one.
    const drop = (reason: string) => this.#chat.drop(message, reason)
    const { tool_call_id: callId } = approval
    const kind = classifyApproval(approval)
    if (!isFilledText(callId)) drop(NAMES_NO_CALL)
    else if (!this.#chat.toolNames.has(callId)) drop("approval answer for a tool call this chat doesn't contain")
    else if (kind === 'unsupported') drop("approval answer entry isn't one this converter recognises")
    else {
      const answer = { message, origin, kind, ...wordsOf(kind, approval) }
      const placed = this.#results.get(callId)
      // If the result is there, the answer is settled at once; otherwise it waits for
      // `#placeResult` or `flushAnswers`. The first answer for a call wins, and a second one is
      // dropped.
      if (placed) this.#fold(callId, answer, placed)
      else if (this.#answers.has(callId)) drop('a second approval answer for the same tool call')
      else this.#answers.set(callId, answer)
    }
  }

  #placeResult(callId: string, outcome: Outcome): void {
    // Both conditions are needed: a successful result that merely begins with those words isn't a
    // denial.
    const placed = this.#write(callId, outcome, outcome.isError && outcome.text.startsWith(DENIAL_RESULT))
    const answer = this.#answers.get(callId)
    if (!answer) return
    // Taken out before folding; if it stayed, `flushAnswers` would write a second result for the
    // call.
    this.#answers.delete(callId)
    this.#fold(callId, answer, placed)
  }

  #write(callId: string, { origin, text, isError }: Outcome, isDenial: boolean): PlacedResult {
    // Rows are made here and nowhere else in this class, and the id is recorded right after, which
    // is how later results and answers find out that the call is taken.
    this.#place(this.#chat.resultEntry(origin, 'toolresult', callId, text, isError))
    const placed = { sourceId: origin.sourceId, text, isError, isDenial }
    this.#results.set(callId, placed)
    return placed
  }

  #fold(callId: string, answer: Answer, result: PlacedResult): void {
    // A refusal fits only a result that reports the denial. Against any other result the two
    // contradict each other, so the result stands and the refusal is dropped.
    if (answer.kind === 'refusal' && !result.isDenial) {
      this.#chat.drop(answer.message, 'approval answer refuses a tool call that already has a result')
      return
    }
    if (answer.kind === 'refusal') this.#tallyRefusal(callId, answer, result.sourceId)
    // The answer gets no row; its id leads to the result instead. `LiveWindow.activeList` uses
    // this to check that an answer named by the window has its results there.
    this.#alias(answer.origin.sourceId, result.sourceId)
  }

  #alias(id: string, resultId: string): void {
    const { aliases } = this.#chat
    // A set, because one approval message can answer several calls: m9 answering two calls leads
    // to {r1, r2}. An id is never made an alias of itself.
    if (id !== resultId) aliases.set(id, (aliases.get(id) ?? new Set<string>()).add(resultId))
  }

  #tallyRefusal(toolCallId: string, { origin, reason }: Answer, foldedInto?: string): void {
    const refusal = { conversationId: this.#chat.id, sourceMessageId: origin.sourceId, toolCallId, reason }
    // `foldedInto` is left out, not set to undefined, when the refusal stands by itself.
    this.#chat.report.tally('translatedRefusals', foldedInto === undefined ? refusal : { ...refusal, foldedInto })
  }
}

function wordsOf(kind: Answer['kind'], approval: CapturedMessage): Pick<Answer, 'text' | 'isError' | 'reason'> {
  // Never written as a result, since `flushAnswers` drops grants; the empty text only fills the
  // type.
  if (kind === 'granted') return { text: '', isError: false, reason: null }
  if (kind === 'result')
    return { text: approval.tool_return as string, isError: approval.status === 'error', reason: null }
  // The reason "too slow" gives "Not approved: too slow"; without a filled one the text is just
  // "Not approved." Either way the result is marked as an error.
  const reason = filledOrNull(approval.reason)
  return { text: reason === null ? 'Not approved.' : `Not approved: ${reason}`, isError: true, reason }
}
