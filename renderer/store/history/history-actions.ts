/*
 * Reads chat messages over the bridge and merges them into the store: the newest page, earlier
 * pages, and a passage around a search hit that stays apart until its rows meet the newest ones.
 * Most paths end in loadHistory, which numbers its requests per chat so that only the latest is
 * applied. What was read is checked again after the wait, because the backend, the focus, the
 * passage or the companion may have changed meanwhile, and a stale answer is dropped.
 */
import { messageOf } from '../../../ground/message-of.ts'
import type { HistoryActions } from '../actions.ts'
import { newChatKey } from '../composer/composer.ts'
import { historyConnects } from '../rows/row-merging.ts'
import { settleArrived, settleUnconfirmed, takeBackUnreceived } from '../sending/unreceived-message.ts'
import { HISTORY_MAX, HISTORY_PAGE } from '../state.ts'
import type { StoreTools } from '../store-tools.ts'
import { wantsHistory, withHistoryPage } from './history-page.ts'
import { lastMessageOf, passageFrom, placePassage, rowOfMessage, withEarlier, withLater } from './passage.ts'
import { summarisedWordsAre } from './summarised-words.ts'

const QUOTED_LINES = 12

function historyFailure(error: unknown): string {
  const reason = messageOf(error)
  return reason.startsWith('Timed out waiting for')
    ? "Letta took too long to send this chat's messages. It may be busy with a reply in this chat. Try again in a moment."
    : reason
}

/** What the person said last time, as the beginning of a new message. */
function pickUp(quote: string | null, date: string | null): string {
  if (!quote) return ''
  const on = date ? ` on ${new Date(date).toLocaleDateString()}` : ''
  // Trimming comes first, so blank lines at the start don't use up the quota. A quote of 20 lines
  // keeps its first 12, and nothing marks the cut.
  const lines = quote.trim().split('\n').slice(0, QUOTED_LINES)
  return `Picking up from our earlier chat${on}:\n${lines.map(line => `> ${line}`).join('\n')}\n\n`
}

export function historyActions(tools: StoreTools): HistoryActions {
  const { bridge, get, set, chat, changeChat, sameEpoch, sameCompanion, turns } = tools
  /** The newest request of each chat: only its reply is applied. */
  const newest = new Map<string, number>()

  // Reads on from the passage in either direction: the cursor says where, and `extended` says at
  // which end the page is joined. A second call while one runs does nothing.
  async function extendPassage(
    id: string,
    cursor: { before: string } | { around: string },
    limit: number,
    extended: typeof withEarlier,
  ): Promise<void> {
    const { passage } = chat(id)
    if (!passage || passage.loading) return
    // This very object marks the read. If the passage is left or replaced meanwhile, the identity
    // check in `wanted` fails and the page is dropped.
    const reading = { ...passage, loading: true }
    changeChat(id, { passage: reading })
    const sameOne = sameEpoch()
    const wanted = () => sameOne() && chat(id).passage === reading
    try {
      const page = await bridge.loadHistory(id, limit, cursor)
      // Placed against the chat as it is now, so rows that came during the read count when
      // deciding whether the gap is closed.
      if (wanted()) changeChat(id, held => placePassage(held, extended(reading, page)))
    } catch (error) {
      if (!wanted()) return
      // Puts back the passage from before the read, whose `loading` is false, so that it can be
      // tried again.
      changeChat(id, { passage })
      set({ notice: historyFailure(error) })
    }
  }

  return {
    // Resolves to true once a page has been applied, and to false when the read was skipped,
    // outdated or failed.
    async loadHistory(id, load = {}) {
      const { quiet = false, cursor } = load
      // A quiet read gives way to a visible one. Its higher number would outdate the visible read,
      // and if it then failed, nothing would clear `loading`.
      if (quiet && chat(id).loading) return false
      const sameOne = sameEpoch()
      const request = (newest.get(id) ?? 0) + 1
      newest.set(id, request)
      const valid = () => sameOne() && newest.get(id) === request
      const turnMark = () => turns.turnChanges(id, chat(id).running)
      const markBefore = turnMark()
      // A limit of 0 becomes 1, one above HISTORY_MAX becomes HISTORY_MAX, and a missing one
      // becomes HISTORY_PAGE.
      const limit = Math.min(Math.max(load.limit ?? HISTORY_PAGE, 1), HISTORY_MAX)
      if (!quiet) changeChat(id, { loading: true, limit })

      try {
        let page = await (cursor ? bridge.loadHistory(id, limit, cursor) : bridge.loadHistory(id, limit))
        if (!valid()) return false
        // A short quiet page that doesn't connect with the rows held would hide the messages
        // between them, so the longest page is read instead.
        const leavesGap = quiet && limit < HISTORY_MAX && !historyConnects(page.rows, chat(id).rows)
        if (leavesGap) {
          page = await bridge.loadHistory(id, HISTORY_MAX)
          if (!valid()) return false
        }
        const overtaken = turnMark() !== markBefore
        // Has to come before the merge, which copies `page.running` into the chat and would make
        // this condition false.
        if (!overtaken && page.running && !chat(id).running) turns.learnedFromHistory(id)
        changeChat(id, held => withHistoryPage(held, page, { ...load, overtaken }))
        // The new rows may now reach an open passage, which then becomes one with them.
        changeChat(id, held => (held.passage ? placePassage(held, held.passage) : {}))
        set(state => settleArrived(state, id, page.rows))
        // While a turn runs, or when live events overtook the page, a message missing from it may
        // still arrive, so nothing is settled yet.
        if (overtaken || page.running) return true
        // A page read with a cursor needn't hold the newest messages, so absence from it proves
        // nothing about one just sent.
        if (!cursor) {
          changeChat(id, held => settleUnconfirmed(held, page))
          set(state => takeBackUnreceived(state, id, page))
        }
        if (turns.endedInHistory(id)) {
          get().flushQueue(id)
          get().recheckExecutionGate(id)
        }
        return true
      } catch (error) {
        // An outdated read leaves the flags to the newer one, and a quiet failure shows nothing.
        // `loaded` becomes true even here; wantsHistory goes by `historyError` to try again.
        if (valid() && !quiet) changeChat(id, { loaded: true, loading: false, historyError: historyFailure(error) })
        return false
      }
    },

    // Looks among the chat's own rows first and reads around the message only if it isn't there.
    // If that page lacks it too, the focus is marked as summarised.
    async loadFound() {
      const { focus, conversations } = get()
      if (!focus) return
      const { conversationId: id, messageId } = focus
      const sameOne = sameEpoch()
      const wanted = () => sameOne() && get().focus === focus
      const isListed = conversations.some(listed => listed.id === id)
      if (wantsHistory(chat(id))) await get().loadHistory(id, isListed ? {} : { limit: HISTORY_MAX })
      if (!wanted() || rowOfMessage(chat(id), messageId)) return
      try {
        const page = await bridge.loadHistory(id, HISTORY_PAGE, { around: messageId })
        if (!wanted()) return
        if (rowOfMessage(page, messageId)) changeChat(id, held => placePassage(held, passageFrom(page)))
        else set({ focus: { ...focus, summarised: true } })
      } catch (error) {
        if (wanted()) set({ notice: historyFailure(error) })
      }
    },

    async loadLater(id) {
      const from = chat(id).passage && lastMessageOf(chat(id).passage!)
      if (!from) return get().leavePassage(id)
      const held = chat(id).passage!.rows.length
      // Half of the page lies below the message.
      await extendPassage(id, { around: from }, HISTORY_PAGE * 2, withLater)
      // Nothing came: the passage reaches the chat's end. The newest rows are shown again in its place.
      if (chat(id).passage?.rows.length === held) get().leavePassage(id)
    },

    leavePassage(id) {
      if (!chat(id).passage) return
      // The passage goes first, so that the read that follows can't join it to the newest rows.
      changeChat(id, { passage: null })
      void get().loadHistory(id, { quiet: true })
    },

    async loadEarlier(id) {
      const { passage } = chat(id)
      // An open passage has a cursor of its own, and the chat's stays untouched.
      if (passage) {
        if (passage.hasMore && passage.nextBefore) {
          await extendPassage(id, { before: passage.nextBefore }, HISTORY_PAGE, withEarlier)
        }
        return
      }
      const { loaded, loading, hasMore, nextBefore } = chat(id)
      if (!loaded || loading || !hasMore || !nextBefore) return
      // Kept for comparison: if a page arrived but the top row is still the same, nothing earlier
      // was added.
      const [first] = chat(id).rows
      const arrived = await get().loadHistory(id, { limit: HISTORY_PAGE, cursor: { before: nextBefore } })
      const { rows } = chat(id)
      // The button goes with them: whoever pressed it is told why.
      if (arrived && rows[0]?.key === first?.key && rows.some(({ kind }) => kind === 'compaction')) {
        const done = `The earlier messages were summarised meanwhile. ${summarisedWordsAre('They', get())}`
        set({ notice: { done } })
      }
    },

    async loadHistoryVolumes() {
      const { agentId } = get()
      if (!agentId) return
      const current = sameCompanion()
      try {
        const historyVolumes = await bridge.listHistory(agentId)
        if (!current()) return
        set({ historyVolumes, historyVolumesError: null })
        const { activeId, focus } = get()
        if (!activeId || !historyVolumes.some(({ id }) => id === activeId)) return
        const { loaded, limit } = chat(activeId)
        // A chat already read at full length is read again only when the focus lies in it.
        if (loaded && (limit < HISTORY_MAX || focus?.conversationId === activeId)) {
          void get().loadHistory(activeId, { limit: HISTORY_MAX })
        }
      } catch (error) {
        if (current()) set({ historyVolumesError: messageOf(error) })
      }
    },

    continueFromHistory(quote, date) {
      const { agentId } = get()
      if (!agentId) return
      const key = newChatKey(agentId)
      const text = pickUp(quote, date)
      // A draft already begun for the new chat is kept, with the quote below it after a blank
      // line.
      set(({ drafts }) => ({
        activeId: null,
        view: 'chat',
        focus: null,
        drafts: { ...drafts, [key]: drafts[key] ? `${drafts[key].trimEnd()}\n\n${text}` : text },
      }))
    },
  }
}
