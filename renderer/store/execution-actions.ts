/*
 * Reads and sets where a chat runs, and moves a chat to another place. Reads are kept by chat in a
 * shared map, so callers in one epoch share a single request, and a choice waits for a read on its
 * way before it is tested again and sent. Replies go through handleEvent, which weighs their
 * revision against the held state. After each await the epoch is checked, and a reply from an old
 * epoch changes nothing.
 */
import type { ExecutionTarget } from '../../bridge/records/execution.ts'
import { messageOf } from '../../ground/message-of.ts'
import type { ExecutionActions } from './actions.ts'
import { isMoving, isRetryOfSamePlace } from './move-phases.ts'
import type { StoreTools } from './store-tools.ts'

/** A read on its way; `applied` tells at its end whether its result was taken. */
interface Read {
  epoch: number
  applied: Promise<boolean>
}

export function executionActions(tools: StoreTools): ExecutionActions {
  const { bridge, get, chat, changeChat, sameEpoch } = tools
  const reads = new Map<string, Read>()

  // A read of an old epoch counts as no read. Its result will be dropped, so a caller who joined
  // it would wait for nothing.
  const readInFlight = (id: string) => {
    const read = reads.get(id)
    return read?.epoch === get().backendEpoch ? read.applied : undefined
  }

  async function read(id: string): Promise<boolean> {
    const current = sameEpoch()
    try {
      const state = await bridge.getConversationExecution(id)
      if (!current()) return false
      get().handleEvent({ type: 'conversation.execution', state })
      return true
    } catch (error) {
      if (current()) changeChat(id, { executionError: messageOf(error) })
      return false
    } finally {
      // After a change of epoch the entry may belong to a newer read, so a stale read must neither
      // delete it nor end its loading.
      if (current()) {
        reads.delete(id)
        changeChat(id, { executionLoading: false })
      }
    }
  }

  // Tells whether the chat's held state allows this choice. It is asked twice, before saving
  // begins and again in choose, because a read on its way may change the answer.
  function mayChoose(id: string, { kind }: ExecutionTarget): boolean {
    const { connection, pendingFirstMessage } = get()
    const { execution, running } = chat(id)
    const follows = kind === 'follow-owner'
    const eligible = follows ? execution?.canFollowCurrentOwner : execution?.canMoveExecution
    // A running turn rules out a new place, unless the choice is to follow the owner or the
    // execution is blocked.
    const idle = !running || follows || execution?.status === 'blocked'
    return (
      connection?.status === 'ready' &&
      eligible === true &&
      idle &&
      !execution?.pendingDelivery &&
      pendingFirstMessage === null
    )
  }

  /** Whether the chosen destination is now the chat's. */
  async function choose(id: string, target: ExecutionTarget, current: () => boolean): Promise<boolean> {
    const reading = readInFlight(id)
    // A read that failed or went stale ends the choice here, as there is no current state to test
    // it against. No error is thrown, but setExecution still pauses a queue that isn't empty.
    if (reading && !(await reading)) return false
    if (!current()) return false
    if (!mayChoose(id, target)) {
      throw new Error('Execution status changed. Check the current status before choosing a destination.')
    }
    const state = await bridge.setConversationExecution(id, target)
    if (!current()) return false
    // Held before handleEvent replaces it. With revision 3 held, a reply of revision 2 is ignored
    // there and the choice counts as unconfirmed, while 3 or 4 confirms it.
    const held = chat(id).execution
    get().handleEvent({ type: 'conversation.execution', state })
    return !held || state.revision >= held.revision
  }

  return {
    async refreshExecution(id, { background = false } = {}) {
      const { execution, executionSaving } = chat(id)
      // The reply to a choice being saved brings the new state itself, so no read is started
      // beside it.
      if (executionSaving) return
      if (!background || !execution) changeChat(id, { executionLoading: true })
      const reading = readInFlight(id)
      if (reading) return void (await reading)
      const applied = read(id)
      // read has run up to its await by now, and its cleanup comes later, so the entry is in the
      // map before it is deleted.
      reads.set(id, { epoch: get().backendEpoch, applied })
      await applied
    },

    async setExecution(id, target) {
      const { executionSaving, executionLoading } = chat(id)
      if (!mayChoose(id, target) || executionSaving || executionLoading) return
      const current = sameEpoch()
      changeChat(id, { executionSaving: true, executionError: null })
      const confirmed = await choose(id, target, current).catch(error => {
        if (current()) changeChat(id, { executionError: messageOf(error) })
        return false
      })
      if (!current()) return
      // An unconfirmed choice holds waiting messages back, since they might go to a place the user
      // didn't choose. An empty queue gets no pause reason.
      changeChat(id, ({ queue }) => ({
        executionSaving: false,
        ...(!confirmed && queue.length > 0 && { queuePauseReason: 'error' }),
      }))
      if (confirmed) get().flushQueue(id)
    },

    refreshExecutionPlaces: id => bridge.listExecutionPlaces(id),

    async moveConversation(id, placeId) {
      const { backendEpoch, backendIdentity, connection } = get()
      const { move, moveSending } = chat(id)
      if (connection?.status !== 'ready' || moveSending) return
      // A move under way blocks another one, except a new try for the same place that
      // isRetryOfSamePlace allows.
      if (isMoving(move) && !isRetryOfSamePlace(move, placeId)) return
      const current = sameEpoch()
      changeChat(id, { moveSending: true, moveError: null })
      try {
        const reply = await bridge.moveConversation(id, placeId)
        if (!current()) return
        changeChat(id, { moveSending: false })
        if (reply.kind === 'moved') get().handleEvent({ type: 'conversation.move', state: reply.move })
        else {
          get().handleEvent({ type: 'conversation.execution', state: reply.execution })
          // These are the epoch and identity from before the request, so the resumed sending
          // belongs to the backend on which the move was asked for.
          get().resumeAfterDestination(id, backendEpoch, backendIdentity)
        }
        get().flushQueue(id)
      } catch (error) {
        if (!current()) return
        // What waits was written for the place that wasn't reached.
        changeChat(id, ({ queue, queuePauseReason }) => ({
          moveSending: false,
          moveError: messageOf(error),
          ...(queue.length > 0 && { queuePauseReason: queuePauseReason ?? 'failed-send' }),
        }))
      }
    },
  }
}
