import { randomUUID } from 'node:crypto'
import type { ExecutionState } from '../../bridge/records/execution.ts'
import type { SettingsFile } from './settings-file.ts'
import type { ForeignRecord, StoredSettings } from './stored-settings.ts'

const OWN_RUNTIMES_KEPT = 8

type Parked = NonNullable<StoredSettings['setAside']>[string]

/**
 * Where chats run, and their moves, belong to one revision of the connection. Those of another backend are set
 * aside while it isn't in use, and dropped once its revision has changed.
 */
export function executionSettings(file: SettingsFile, currentRevision: () => string) {
  /** The map of `scope`: the active one, or the one set aside, which becomes active. */
  function activate<Key extends keyof Parked>(key: Key, scope: string, active: ActiveMap<Key> | undefined) {
    if (active?.scope === scope) return { found: active.map, changes: null }
    const stored = file.load()
    const parked = stored.setAside?.[scope]?.[key]
    const found = parked ?? ({} as NonNullable<Parked[Key]>)
    const changes = active || parked ? { setAside: setAsideAfter(stored, scope, key, active) } : null
    return { found, changes }
  }

  return {
    /** Made once, when it is first needed. */
    ownDeviceId(): string {
      const known = file.load().deviceId
      if (known) return known
      const deviceId = `tallowmere-${randomUUID()}`
      file.change({ deviceId })
      return deviceId
    },

    /** Ruror Oviva still names a runtime's connection for a while after the next one was started. */
    noteOwnRuntime(connectionId: string): void {
      const known = file.load().ownRuntimes ?? []
      if (known[0] === connectionId) return
      const others = known.filter(id => id !== connectionId)
      file.change({ ownRuntimes: [connectionId, ...others].slice(0, OWN_RUNTIMES_KEPT) })
    },

    isOwnRuntime: (connectionId: string | null) =>
      connectionId !== null && (file.load().ownRuntimes ?? []).includes(connectionId),

    loadConversationExecution(scope: string): Record<string, ExecutionState> {
      const stored = file.load().conversationExecution
      const { found, changes } = activate('states', scope, stored && { scope: stored.scope, map: stored.states })
      if (changes) file.change({ conversationExecution: { scope, states: found }, ...changes })
      return found
    },

    /** Ignored for a revision that is no longer current: what was learned of an old account must not reach the new one. */
    saveConversationExecution(scope: string, states: Record<string, ExecutionState>): void {
      if (scope === currentRevision()) file.change({ conversationExecution: { scope, states } })
    },

    loadConversationMoves<Move extends ForeignRecord>(scope: string): Record<string, Move> {
      const stored = file.load().conversationMoves
      const { found, changes } = activate('records', scope, stored && { scope: stored.scope, map: stored.records })
      if (changes) file.change({ conversationMoves: { scope, records: found }, ...changes })
      return found as Record<string, Move>
    },

    saveConversationMoves(scope: string, records: Record<string, ForeignRecord>): void {
      if (scope === currentRevision()) file.change({ conversationMoves: { scope, records } })
    },
  }
}

interface ActiveMap<Key extends keyof Parked> {
  scope: string
  map: NonNullable<Parked[Key]>
}

/** What is set aside once `scope` has become active and `leaving` has not. */
function setAsideAfter<Key extends keyof Parked>(
  stored: StoredSettings,
  scope: string,
  key: Key,
  leaving: ActiveMap<Key> | undefined,
): StoredSettings['setAside'] {
  const live = new Set(Object.values(stored.connectionRevisions ?? {}))
  const next: Record<string, Parked> = {}
  for (const [revision, parked] of Object.entries(stored.setAside ?? {})) {
    if (!live.has(revision)) continue
    const kept = revision === scope ? { ...parked, [key]: undefined } : parked
    if (kept.states || kept.records) next[revision] = kept
  }
  if (leaving && leaving.scope !== scope && live.has(leaving.scope) && Object.keys(leaving.map).length > 0) {
    next[leaving.scope] = { ...next[leaving.scope], [key]: leaving.map }
  }
  return Object.keys(next).length > 0 ? next : undefined
}
