// What a turn does to its chat's record.
import { isHelperAtWork } from '../../../bridge/chat/helper-status.ts'
import type { AppEvent } from '../../../bridge/events.ts'
import type { ChatRow } from '../../../bridge/records/chat.ts'
import { answerKey, storeDraft } from '../kept-drafts.ts'
import { newChannelCalls, unansweredCalls } from '../rows/channel-calls.ts'
import { upsertRows } from '../rows/row-merging.ts'
import { isInDoubt, type ShownRow } from '../rows/rows.ts'
import { doubtLastMessage } from '../sending/unreceived-message.ts'
import type { ChatState } from '../state.ts'
import type { StoreTools } from '../store-tools.ts'
import { NO_TURN, queueAfterWork } from '../turn-end.ts'
import { markUnread } from '../unread.ts'

/**
 * Merges the incoming rows and keeps the list of live channel calls that still lack an answer.
 * With no live calls it leaves liveChannelCallIds out of the change, so the held value stays.
 */
function withTurnRows(chat: ChatState, incoming: ChatRow[]): Partial<ChatState> {
  const rows = upsertRows(chat.rows, incoming)
  // The incoming rows are compared with chat.rows, the rows from before the merge. Against the
  // merged rows no call would be new.
  const live = [...(chat.liveChannelCallIds ?? []), ...newChannelCalls(incoming, chat.rows)]
  if (live.length === 0) return { rows }
  // Rows may still arrive after the turn has ended. No call is live then, so the list is emptied.
  return { rows, liveChannelCallIds: chat.running ? unansweredCalls(rows, live) : [] }
}

/** Events without a handler concern only the screens that listen to them. */
export type EventHandlers = {
  /**
   * Each handler's parameter is narrowed to the event of its own key, so the fields it takes apart
   * are checked against that event.
   */
  [Type in AppEvent['type']]?: (event: Extract<AppEvent, { type: Type }>) => void
}

export function turnEvents({ get, set, chat, changeChat, clock, turns, unsent }: StoreTools): EventHandlers {
  // Ends the turn in the chat's record, then decides about the unread mark, the queue and a fresh
  // read of the history. The order matters: the queue is flushed once the record no longer shows a
  // running turn.
  function turnFinished(id: string, end: Extract<AppEvent, { type: 'turn.finished' }>) {
    const { error, stopped, mayGoOn, unasked, noNews } = end
    turns.noteTurnChange(id)
    // The decisions below rest on the chat as it stood during the turn, because the next change
    // overwrites that state.
    const before = chat(id)
    // An unasked turn that ends in an error shows the error, but it neither counts as a failed
    // send nor puts the user's last message in doubt.
    const failed = error !== undefined && !unasked
    const queue = queueAfterWork(before, { failed, stopped })
    // The queue's fields come last, so they win over whatever NO_TURN sets.
    changeChat(id, { ...NO_TURN, error: error ?? null, mayHaveGoneOn: mayGoOn === true, ...queue })
    if (!failed) {
      if (!noNews && error === undefined) set(state => markUnread(state, id, 'replied'))
      // A queue that was paused, or a turn the user stopped, waits for the user. Flushing here
      // would send messages right after a stop.
      if (!before.queuePauseReason && !before.stopRequested && !stopped) {
        get().flushQueue(id)
        get().recheckExecutionGate(id)
      }
    } else {
      changeChat(id, held => doubtLastMessage(held, unsent.isUnderway))
    }
    // After an error, or with rows in doubt, the history tells what really arrived. The read is
    // quiet, and a chat that was not loaded is left for its first opening.
    if (before.loaded && (error !== undefined || before.rows.some(isInDoubt))) {
      void get().loadHistory(id, { quiet: true })
    }
    if (get().view === 'memory') void get().loadMemory()
  }

  return {
    'turn.started': ({ conversationId, missingTools = [] }) =>
      changeChat(conversationId, {
        running: true,
        liveChannelCallIds: [],
        missingTools,
        error: null,
        activity: 'Starting',
        activityPhase: null,
        activityDetail: null,
      }),
    'turn.rows': ({ conversationId, rows }) => changeChat(conversationId, held => withTurnRows(held, rows)),
    'turn.rows.removed': ({ conversationId, keys }) => {
      const gone = ({ key }: ShownRow) => keys.includes(key)
      // When no row matches, the change is empty and the rows keep their identity.
      changeChat(conversationId, ({ rows }) => (rows.some(gone) ? { rows: rows.filter(row => !gone(row)) } : {}))
    },
    'turn.activity': ({ conversationId, activity, phase = null, detail = null }) =>
      changeChat(conversationId, { activity, activityPhase: phase, activityDetail: detail }),
    'turn.usage': ({ conversationId, usage }) => changeChat(conversationId, { usage }),
    'turn.background': ({ conversationId, tools }) =>
      changeChat(conversationId, {
        backgroundTools: tools,
        ...(tools === 0 && { backgroundEndedAt: clock.now() }),
      }),
    'helpers.changed': ({ conversationId, helpers }) => {
      const helpersAtWork = helpers.filter(isHelperAtWork).length
      // A missing count is taken as 0, and an unchanged count writes nothing, so a helper that
      // changes without starting or ending its work leaves the chat as it is.
      if (helpersAtWork !== (chat(conversationId).helpersAtWork ?? 0)) changeChat(conversationId, { helpersAtWork })
    },
    'turn.detached': ({ conversationId }) => {
      turns.noteTurnChange(conversationId)
      changeChat(conversationId, { ...NO_TURN, queuePauseReason: 'detached' })
    },
    'turn.finished': event => turnFinished(event.conversationId, event),
    'approval.requested': ({ conversationId, request }) => {
      // A request that comes again replaces the held one and moves to the end: r1, r2 and then r1
      // again gives r2, r1.
      changeChat(conversationId, ({ approvals }) => ({
        approvals: [...approvals.filter(({ requestId }) => requestId !== request.requestId), request],
      }))
      set(state => markUnread(state, conversationId, 'waiting'))
    },
    'approval.resolved': ({ conversationId, requestId }) => {
      // The answer being written for this request is dropped from the kept drafts, since the
      // request can no longer be answered.
      storeDraft(answerKey(requestId), null)
      changeChat(conversationId, ({ approvals }) => ({
        approvals: approvals.filter(request => request.requestId !== requestId),
      }))
    },
  }
}
