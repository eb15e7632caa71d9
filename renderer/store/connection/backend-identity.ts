// Whose data the store holds. When that changes, or the connection is lost, the epoch rises, and replies to
// requests from before it are dropped.
import type { SettingsView } from '../../../bridge/records/settings.ts'
import { patchChats } from '../chat-records.ts'
import { type AppState, type ChatState, CLEARED, type QueuePauseReason } from '../state.ts'
import type { StoreTools } from '../store-tools.ts'

/** Two equal texts mean the same companions. */
export function backendKey(settings: SettingsView): string {
  const { backend, serverUrl, apiBaseUrl, useRealLettaHome, hasApiKey, hasLettaSignIn, hasServerToken } = settings
  const { connectionRevision } = settings
  if (backend === 'local') return JSON.stringify([backend, useRealLettaHome, connectionRevision])
  if (backend === 'remote') return JSON.stringify([backend, serverUrl, hasServerToken, connectionRevision])
  return JSON.stringify([
    backend,
    serverUrl,
    apiBaseUrl,
    useRealLettaHome,
    hasApiKey,
    hasLettaSignIn,
    hasServerToken,
    connectionRevision,
  ])
}

/**
 * Whose data a screen shows. It changes with the companion, the account and the connection's settings, and stays while the
 * connection is only interrupted, so that a screen built for it keeps what is typed in it.
 */
export const ownerOf = ({ backendIdentity, agentId }: AppState) => `${backendIdentity} ${agentId}`

/** Begins anew for another account or connection. What the person wrote here is there again when they come back. */
export function resetIdentity({ get, set, unsent }: StoreTools, identity: string | null, settings?: SettingsView) {
  const state = get()
  unsent.putAside(state)
  set({
    ...CLEARED,
    backendEpoch: state.backendEpoch + 1,
    backendIdentity: identity,
    ...(settings && { settings }),
  })
}

/**
 * The chats stay, with their queues held for this reason if there is one, and each is changed as the patch says. What
 * waited for a reply waits no longer, since the reply will be dropped.
 */
export const raiseEpoch = (
  state: AppState,
  queuePauseReason: QueuePauseReason | null,
  patch: (key: string) => Partial<ChatState> = () => ({}),
): Partial<AppState> => ({
  backendEpoch: state.backendEpoch + 1,
  chats: patchChats(state, (chat, key) => ({
    loading: false,
    executionLoading: false,
    executionSaving: false,
    moveSending: false,
    // What the person has stopped waits for that reason, whatever becomes of the connection.
    ...(queuePauseReason && !(queuePauseReason === 'offline' && isStopped(chat)) && { queuePauseReason }),
    ...patch(key),
  })),
})

const isStopped = ({ queue, queuePauseReason }: ChatState) => queue.length > 0 && queuePauseReason === 'stopped'
