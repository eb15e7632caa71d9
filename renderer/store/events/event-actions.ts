/*
 * Turns events from the bridge into changes of the store. handleEvent looks up a handler by the
 * event's type in one table, which joins the handlers of turnEvents with those written here. A
 * change of connection or settings may raise the epoch, and what was being read under the old one
 * is then read again. Executions, moves and the channel service carry a revision, and a state
 * older than the held one is ignored. executionActions sends its replies through handleEvent as
 * well, so replies and events obey the same order.
 */
import type { AppEvent } from '../../../bridge/events.ts'
import type { ConnectionState } from '../../../bridge/records/connection.ts'
import type { SettingsView } from '../../../bridge/records/settings.ts'
import type { EventActions } from '../actions.ts'
import { executionDeviceId } from '../composer/composer.ts'
import { backendKey, raiseEpoch, resetIdentity } from '../connection/backend-identity.ts'
import { upsertConversation, withCompanionModel } from '../conversation-list.ts'
import { isMoving } from '../move-phases.ts'
import type { StoreTools } from '../store-tools.ts'
import { NO_TURN } from '../turn-end.ts'
import { type EventHandlers, turnEvents } from './turn-events.ts'

/** A burst of changes to the memory gives one reading of it. */
const MEMORY_PAUSE_MS = 600

export function eventActions(tools: StoreTools): EventActions {
  const { get, set, chat, changeChat, clock } = tools
  let cancelMemoryRead = () => {}

  function connectionChanged({ work, ...connection }: ConnectionState) {
    if (work) get().adoptWork(work)
    const before = get().connection
    const otherBackend = before !== null && before.backend !== connection.backend
    // The old backend's identity is reset before the new connection is stored, and wasReady then
    // counts as false, so a backend that is ready at once still has its agents read.
    if (otherBackend) resetIdentity(tools, null)
    set({ connection })
    const wasReady = before?.status === 'ready' && !otherBackend
    if (connection.status === 'ready') {
      // Ready after ready reads no agents again. It flushes the queues if the held connection was
      // still recovering.
      if (!wasReady) void get().refreshAgents()
      else if (before?.recovering) get().flushQueues()
    } else if (wasReady) {
      const elsewhere = connection.activeRemoteConversationIds ?? []
      // A recovery restarts the runtime by itself: what waits for its end needs nobody's word.
      const hold = connection.recovering ? null : 'offline'
      // Chats that are active elsewhere keep their turn state, since losing this connection
      // doesn't end their turns. The others get NO_TURN.
      set(state => raiseEpoch(state, hold, id => (elsewhere.includes(id) ? {} : NO_TURN)))
    }
  }

  function settingsChanged(settings: SettingsView) {
    const { backendIdentity, connection, settings: before } = get()
    const identity = backendKey(settings)
    const ready = connection?.status === 'ready'
    // A null identity means none is known yet, so the first settings to arrive don't count as a
    // change of backend and go on to the device check below.
    if (backendIdentity !== null && backendIdentity !== identity) {
      resetIdentity(tools, identity, settings)
      if (settings.backend !== 'cloud' && ready) void get().refreshAgents()
      return
    }
    // Both settings are compared by the device they resolve to, so a change that leaves the device
    // alone is stored without raising the epoch.
    const otherDevice = executionDeviceId(before) !== executionDeviceId(settings)
    set({ settings })
    if (!otherDevice) return
    set(state => raiseEpoch(state, 'device-change'))
    // What was being read for the old epoch is dropped, so it is read again.
    if (ready) void get().refreshAgents()
  }

  const showsMemory = () => get().view === 'memory'

  function memoryChanged() {
    if (!showsMemory()) return
    // Each event puts the reading off anew: events at 0, 400 and 500 ms give one reading at 1100
    // ms.
    cancelMemoryRead()
    cancelMemoryRead = clock.after(MEMORY_PAUSE_MS, () => {
      // The view is tested again because the user may have left the memory during the pause.
      if (showsMemory()) get().reloadMemory()
    })
  }

  const handlers: EventHandlers = {
    ...turnEvents(tools),
    connection: ({ state }) => connectionChanged(state),
    'settings.updated': ({ settings }) => settingsChanged(settings),
    notice: ({ text }) => set({ notice: text }),
    menu({ command }) {
      if (command !== 'new-chat') return get().openSettings('general')
      get().giveWay()
      get().openChat(null)
    },
    'open.chat': ({ agentId, conversationId }) => void get().openChatOf(agentId, conversationId),
    'update.ready': ({ version, notes }) => set({ updateReady: { version, notes } }),
    'looks.changed': ({ looks }) => set({ looks }),
    'agent.updated': ({ agent }) =>
      set(({ agents, conversations }) => ({
        agents: agents.map(known => (known.id === agent.id ? agent : known)),
        conversations: withCompanionModel(conversations, agent),
      })),
    'conversation.updated': ({ conversation }) =>
      set(({ agentId, conversations }) =>
        conversation.agentId === agentId ? { conversations: upsertConversation(conversations, conversation) } : {},
      ),
    'conversation.execution': ({ state: execution }) => {
      const id = execution.conversationId
      const before = chat(id).execution
      // An equal revision passes, so the same state may arrive both as a reply and as an event.
      // The queue is then flushed again.
      if (isOlder(execution, before)) return
      changeChat(id, { execution, executionError: null })
      // A window that opened later missed the move's own events. The end of an old move is no news.
      const { move } = execution
      if (move && (isMoving(move) || move.phase === 'attached'))
        get().handleEvent({ type: 'conversation.move', state: move })
      // This needs the execution held before changeChat. Sending resumes on the step from needing
      // a destination to not needing one, not on each later state without that need.
      if (before?.requiresDestination && !execution.requiresDestination) {
        const { backendEpoch, backendIdentity } = get()
        get().resumeAfterDestination(id, backendEpoch, backendIdentity)
      }
      get().flushQueue(id)
      // Nobody tells when another computer lets go of the chat.
      if (execution.requiresDestination) get().recheckExecutionGate(id)
    },
    'conversation.move': ({ state: move }) => {
      const { move: before } = chat(move.conversationId)
      if (isOlder(move, before)) return
      // The failure counts when the held move was still under way. A second 'failed' event finds a
      // move that has already failed and leaves the pause reason alone, even if the user has
      // cleared it since.
      const hasFailed = move.phase === 'failed' && isMoving(before)
      // What waits was written for the place that wasn't reached.
      changeChat(move.conversationId, ({ queue, queuePauseReason }) => ({
        move,
        ...(hasFailed && queue.length > 0 && { queuePauseReason: queuePauseReason ?? 'failed-send' }),
      }))
    },
    'channels.service': ({ status }) =>
      set(({ channelService }) => (isOlder(status, channelService) ? {} : { channelService: status })),
    'memory.updated': memoryChanged,
    'history.progress': ({ done, total }) => get().workProgressed('runHistoryImport', { done, total }),
    'recovery.progress': ({ type, phase, ...progress }) => {
      if (phase === 'restore') get().workProgressed('restoreBackupCopy', progress)
    },
  }

  return {
    handleEvent(event) {
      // The cast is needed because TypeScript can't tie the looked-up handler to this event's
      // type. An event without a handler passes without effect.
      const handle = handlers[event.type] as ((event: AppEvent) => void) | undefined
      handle?.(event)
    },
  }
}

/**
 * With revision 4 held, 3 is older, while 4 and 5 are not. When nothing is held, no state is
 * older.
 */
const isOlder = (state: { revision: number }, held: { revision: number } | null | undefined) =>
  held != null && held.revision > state.revision
