// The entries of a chat's window: the conversation that can be continued. A model must find every call in it answered.
import type { ChatState } from './chat-state.ts'
import { type ConvertedEntry, callsOf, insertAfterCall, type ResultEntry } from './entries.ts'
import { refuse } from './options.ts'

const WINDOW_CALL_CLOSURE =
  'Recovery closure: this tool call was still awaiting a result when the backup was made. Its execution outcome is unknown. This is a synthetic recovery record, not a tool response; the restored copy must not run this call again.'

export class LiveWindow {
  entries: ConvertedEntry[] = []
  readonly #chat: ChatState
  /** By a call's id, the first entry that holds it. */
  readonly #holders = new Map<string, ConvertedEntry>()
  /**
   * `place` adds to this and `placeResult` removes from it, so it shows the truly open calls only
   * once the whole window has been walked.
   */
  readonly #awaiting = new Set<string>()

  constructor(chat: ChatState) {
    this.#chat = chat
  }

  place(entry: ConvertedEntry, calls: string[]): void {
    this.entries.push(entry)
    for (const callId of calls) {
      // A repeated id keeps its first holder, so its result and any closure go behind the first
      // entry that makes the call.
      if (!this.#holders.has(callId)) this.#holders.set(callId, entry)
      this.#awaiting.add(callId)
    }
  }

  placeResult(result: ResultEntry): void {
    const { entries } = this
    const holder = this.#holders.get(result.toolCallId)
    this.#awaiting.delete(result.toolCallId)
    const outcome = insertAfterCall(entries, result, holder)
    // Without a call in the window there is no place to move to, so the result stays where the
    // walk met it, at the end.
    if (!holder) entries.push(result)
    if (!holder || outcome !== 'moved') return
    this.#chat.tallyAdjacent(result, true)
    // Takes the whole run of results behind the call, replacing an earlier list. With [A, r1, U]
    // and a late r2 for A, r2 lands at index 2 of 4 entries, which counts as moved, and the slice
    // gives [r1, r2].
    const results = entries.slice(entries.lastIndexOf(holder) + 1, entries.lastIndexOf(result) + 1)
    this.#chat.reorderedInWindow.set(
      holder.origin.sourceId,
      results.map(({ origin }) => origin.sourceId),
    )
  }

  /** Decides about each call that got no result here; gives those that may be closed. */
  judgePendingCalls(): Set<string> {
    const chat = this.#chat
    const { loss } = chat.report
    const toolCallIds: string[] = []
    const closable = new Set<string>()
    for (const callId of this.#awaiting) {
      // `place` fills both collections together, so a waiting call has a holder.
      const { origin } = this.#holders.get(callId)!
      if (chat.ambiguousCalls.has(callId)) {
        chat.blockCall("a tool call in the active context has a result this converter can't read", callId, origin)
        continue
      }
      // The result exists in the chat but not in the window. A closure would wrongly say that the
      // call was still waiting, so this blocks under either policy and isn't listed as pending.
      const isAnsweredOutside = chat.resolvedCalls.has(callId)
      if (!isAnsweredOutside) toolCallIds.push(callId)
      if (!isAnsweredOutside && loss.windowCallsPolicy === 'close') closable.add(callId)
      else chat.blockCall('a tool call in the active context has no result', callId, origin)
    }
    // Lists the calls that will be closed as well as those that block, so the loss shows them
    // under both policies.
    if (toolCallIds.length > 0)
      loss.pendingWindowCalls.push({ conversationId: chat.id, title: chat.title, toolCallIds })
    return closable
  }

  /** From the last entry to the first, so that no insertion moves one that is still to be looked at. */
  closeCalls(calls: Set<string>): void {
    const chat = this.#chat
    // Uses up the caller's set: each closed id is deleted from it, and the walk stops when none is
    // left.
    for (let position = this.entries.length - 1; calls.size > 0 && position >= 0; position--) {
      const entry = this.entries[position]!
      const { origin } = entry
      // The holder is compared before `delete`, because deleting also claims the id; the other way
      // round, a later entry that repeats it would take the closure from the first. If one entry
      // has an id twice, the second `delete` gives false, so there is still one closure.
      const closures = callsOf(entry)
        .filter(callId => this.#holders.get(callId) === entry && calls.delete(callId))
        .map(toolCallId => {
          chat.report.tally('closedWindowCalls', {
            conversationId: chat.id,
            sourceMessageId: origin.sourceId,
            toolCallId,
          })
          return chat.resultEntry(origin, 'closure', toolCallId, WINDOW_CALL_CLOSURE, false)
        })
      if (closures.length > 0) this.entries.splice(position + 1, 0, ...closures)
    }
  }

  /** The archive ids of the window, in its order. */
  activeList(order: string[]): string[] {
    const chat = this.#chat
    const active: string[] = []
    const missing: string[] = []
    for (const id of order) {
      // The answer was folded into these results and has no row of its own. Unless all of them are
      // in the window, the context would count on a result that it doesn't hold.
      const results = chat.aliases.get(id)
      if (results && !results.isSubsetOf(chat.windowSet)) {
        chat.block(`an approval answer in the active context belongs to a tool result outside it (${id})`, { id })
      }
      // One message may give several archive ids. An empty list adds nothing, yet the message
      // doesn't count as missing.
      const derived = chat.windowDerived.get(id)
      if (derived) active.push(...derived)
      else if (chat.isMissing(id)) {
        chat.block(`its active context names message ${id}, which the backup doesn't contain`, { id })
        missing.push(id)
      }
    }
    if (missing.length > 0)
      chat.report.loss.incompleteWindows.push({ conversationId: chat.id, title: chat.title, missing })
    return active
  }

  assertRowsAre(active: string[]): void {
    // Compared as sets, so order and repeats don't matter. Equal sizes together with the subset
    // test mean that both hold the same ids; anything else ends the conversion with an error.
    const [rows, listed] = [new Set(this.entries.map(({ archiveId }) => archiveId)), new Set(active)]
    if (rows.size === listed.size && rows.isSubsetOf(listed)) return
    const [outside, rowless] = [[...rows.difference(listed)], [...listed.difference(rows)]]
    const first = (ids: string[]) => ids.slice(0, 5).join(', ')
    refuse(
      `${this.#chat.title}: its active window and its rows disagree (${outside.length} row(s) outside the active list: ${first(outside)}; ${rowless.length} active ID(s) without a row: ${first(rowless)})`,
    )
  }
}
