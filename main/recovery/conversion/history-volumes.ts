// Cuts what lies outside a chat's window into volumes that the chat view can open. A call stays with its results: they
// form a group, with what came between them, and a group goes into a volume whole.
import { type ChatState, messageAt } from './chat-state.ts'
import { type ConvertedEntry, components, holderOf, insertAfterCall, type ResultEntry } from './entries.ts'

/** So many entries may come between a call and its result before the result counts as late. */
const GROUP_PATIENCE = 12
const ANNOTATION =
  'Recovery annotation: no result was found for this call in the captured conversation. Execution outcome is unknown. This is a synthetic recovery record, not a tool response.'

export interface Size {
  bytes: number
  parts: number
}

export interface HistoryVolume {
  part: number
  entries: ConvertedEntry[]
  incomplete: boolean
}

const sum = (a: Size, b: Size): Size => ({ bytes: a.bytes + b.bytes, parts: a.parts + b.parts })
/**
 * Can be shared as a starting value because `sum` makes a new object and changes neither operand.
 */
const NOTHING: Size = { bytes: 0, parts: 0 }

export class HistoryVolumes {
  /** Complete, and waiting to be written. */
  readonly finished: HistoryVolume[] = []
  readonly #chat: ChatState
  readonly #caps: Size
  readonly #bytesOf: (entry: ConvertedEntry) => number
  /**
   * Volumes finished so far, and so the last part number given out; parts begin at 1. A late call
   * is stored with this number, which later tells whether its volume is still the open one.
   */
  #count = 0
  #volume: ConvertedEntry[] = []
  #volumeSize = NOTHING
  #group: ConvertedEntry[] = []
  #groupSize = NOTHING
  #groupCalls: string[] = []
  readonly #awaiting = new Set<string>()
  /**
   * Entries taken into the open group while a call in it was waiting. Results don't count.
   */
  #absorbed = 0
  /** Calls of the open group whose result is known to come later. */
  #pendingLate: string[] = []
  /** Those of closed groups, with how many volumes were finished then. */
  readonly #lateCalls = new Map<string, number>()

  constructor(chat: ChatState, caps: Size, bytesOf: (entry: ConvertedEntry) => number) {
    this.#chat = chat
    this.#caps = caps
    this.#bytesOf = bytesOf
  }

  /**
   * While a call of the open group is unanswered, the next 12 entries are taken into that group
   * and the 13th closes it. Otherwise the entry starts a group of its own, which is closed at once
   * if it makes no calls.
   */
  place(entry: ConvertedEntry, calls: string[]): void {
    const size = this.#sizeOf(entry)
    if (this.#awaiting.size > 0 && this.#absorbed < GROUP_PATIENCE) {
      if (this.#fits(sum(this.#groupSize, size))) {
        this.#absorbed++
        this.#join(entry, size, calls)
        return
      }
      // Blocking doesn't end the walk: the open group is closed below, and this entry begins the
      // next one.
      this.#blockAsTooBig('with its tool calls and results')
    }
    this.closeGroup()
    this.#join(entry, size, calls)
    if (calls.length === 0) this.closeGroup()
  }

  /** False when no call of the history waits for it. */
  placeResult(result: ResultEntry): boolean {
    const { toolCallId: callId } = result
    const size = this.#sizeOf(result)
    // Holds for a call that is already answered too, since its id stays until the group closes.
    // The caps aren't checked here; `closeGroup` judges the group as a whole.
    if (this.#groupCalls.includes(callId)) {
      this.#insert(this.#group, result)
      this.#groupSize = sum(this.#groupSize, size)
      this.#awaiting.delete(callId)
      return true
    }
    const finishedThen = this.#lateCalls.get(callId)
    if (finishedThen === undefined) return false
    this.#lateCalls.delete(callId)
    // Comes before the comparison because closing may finish the open volume. If the call was
    // stored with 2 and closing raises `#count` to 3, its volume is out of reach and the chat is
    // blocked instead.
    this.closeGroup()
    if (finishedThen === this.#count && this.#fits(sum(this.#volumeSize, size))) {
      this.#insert(this.#volume, result)
      this.#volumeSize = sum(this.#volumeSize, size)
    } else {
      this.#chat.blockCall('a tool result came too late to share a history part with its call', callId, result.origin)
    }
    return true
  }

  closeGroup(): void {
    if (this.#group.length === 0) return
    // Has to precede the size check, since annotations make the group bigger. It also fills
    // `#pendingLate`, which is read below.
    this.#settleAwaiting()
    if (this.#fits(this.#groupSize)) {
      // Keeps the group whole. With a cap of 400 parts, 398 in the volume and 3 in the group make
      // 401, so the volume is finished first and the group opens the next.
      if (!this.#fits(sum(this.#volumeSize, this.#groupSize))) this.flushVolume()
      for (const entry of this.#group) this.#volume.push(entry)
      this.#volumeSize = sum(this.#volumeSize, this.#groupSize)
      // Stored after a possible flush, so the number belongs to the volume that now holds the
      // call. A group that is too big stores nothing.
      for (const callId of this.#pendingLate) this.#lateCalls.set(callId, this.#count)
    } else {
      this.#blockAsTooBig('with its tool results')
    }
    this.#group = []
    this.#groupSize = NOTHING
    this.#groupCalls = []
    this.#pendingLate = []
  }

  /** At the end of the chat. */
  blockLateCalls(): void {
    // Knows closed groups only, so the last group has to be closed before this runs, or its late
    // calls are passed over.
    for (const callId of this.#lateCalls.keys()) {
      this.#chat.blockCall('a tool call is still waiting for its result at the end of the chat', callId)
    }
  }

  flushVolume(): void {
    if (this.#volume.length === 0) return
    // The array itself is handed over and a new one begun, so later entries can't slip into a
    // finished volume. A group that is still open isn't included.
    this.finished.push({ part: ++this.#count, entries: this.#volume, incomplete: this.#chat.isExcluded })
    this.#volume = []
    this.#volumeSize = NOTHING
  }

  #join(entry: ConvertedEntry, size: Size, calls: string[]): void {
    this.#group.push(entry)
    this.#groupSize = sum(this.#groupSize, size)
    for (const callId of calls) {
      this.#groupCalls.push(callId)
      this.#awaiting.add(callId)
    }
  }

  #insert(list: ConvertedEntry[], result: ResultEntry): void {
    const outcome = insertAfterCall(list, result, holderOf(list, result.toolCallId))
    if (outcome === 'moved') this.#chat.tallyAdjacent(result, false)
  }

  #settleAwaiting(): void {
    this.#absorbed = 0
    if (this.#awaiting.size === 0) return
    const chat = this.#chat
    for (const callId of this.#awaiting) {
      const holder = holderOf(this.#group, callId)
      // A readable result noted by the census wins over an unreadable one: the call counts as
      // late, not as ambiguous.
      if (chat.resolvedCalls.has(callId)) this.#pendingLate.push(callId)
      else if (chat.ambiguousCalls.has(callId)) {
        chat.blockCall("a tool call has a result this converter can't read", callId, holder?.origin)
      } else if (holder) this.#settleUnanswered(holder, callId)
    }
    this.#awaiting.clear()
  }

  #settleUnanswered(holder: ConvertedEntry, toolCallId: string): void {
    const chat = this.#chat
    const { origin } = holder
    chat.report.tally('unansweredCalls', { conversationId: chat.id, sourceMessageId: origin.sourceId, toolCallId })
    if (chat.report.loss.unansweredCallsPolicy !== 'annotate') {
      chat.blockCall('a tool call in older messages has no result anywhere in the chat', toolCallId, origin)
      return
    }
    const annotation = chat.resultEntry(origin, 'annotation', toolCallId, ANNOTATION, false)
    insertAfterCall(this.#group, annotation, holder)
    // An annotation weighs on the caps like a real result, with its bytes and one part.
    this.#groupSize = sum(this.#groupSize, this.#sizeOf(annotation))
  }

  #blockAsTooBig(company: 'with its tool calls and results' | 'with its tool results'): void {
    const { origin } = this.#group[0]!
    this.#chat.block(`message ${origin.sourceId} (${company}) is too big for one history part`, messageAt(origin))
  }

  #sizeOf(entry: ConvertedEntry): Size {
    return { bytes: this.#bytesOf(entry), parts: components(entry) }
  }

  #fits({ bytes, parts }: Size): boolean {
    return bytes <= this.#caps.bytes && parts <= this.#caps.parts
  }
}
