import { BACKENDS, type Backend, PERMISSION_MODES } from '../../bridge/records/settings.ts'
import type { SettingsUpdate } from '../../bridge/requests/settings.ts'
import { type ConnectionConfig, isBackend } from './connection-settings.ts'
import { withNewRevisions } from './revisions.ts'
import type { StoredSettings } from './stored-settings.ts'

/** What a change may carry. A field that is absent stays as it is; null clears. Mods are switched from inside only. */
export type SettingsChange = SettingsUpdate & { modsOff?: boolean }

const TAKEN_AS_GIVEN = [
  'showReasoning',
  'closeToTray',
  'reachableComputer',
  'showUsage',
  'showCompactions',
  'notifications',
  'startAtLogin',
  'welcomed',
  'toured',
  'runtimeDebugLog',
  'useRealLettaHome',
  'modsOff',
  'gifs',
  'weather',
] as const
const CHOICES = ['theme', 'textSize', 'gifFilter', 'imageEngine'] as const
const TRIMMED = ['serverUrl', 'apiBaseUrl', 'homeTown', 'obsidianVault'] as const
const SECRETS = ['apiKey', 'serverToken'] as const
const LONGEST_COMPUTER_NAME = 80

interface Services {
  configOf(stored: StoredSettings): ConnectionConfig
  encodeSecret(value: string): string
  skipWelcome: boolean
}

/**
 * The settings after an update, with new revisions where another account or server may stand behind a backend.
 * It is one object to write at once, so that what belongs to the old account never meets the new one.
 */
export function applyUpdate(stored: StoredSettings, update: SettingsChange, services: Services) {
  const before = services.configOf(stored)
  let next = withFields(stored, update, services.encodeSecret)
  // The first finished welcome settles the backend that was in effect; the tour is still to come.
  if (update.welcomed && !next.backend) {
    next = { ...next, backend: before.backend, toured: next.toured ?? services.skipWelcome }
  }
  const after = services.configOf(next)
  if (update.agentId !== undefined) next = withAgent(next, after.backend, update.agentId)

  const changed = changedFields(before, after)
  const homeChanged =
    update.useRealLettaHome !== undefined && update.useRealLettaHome !== (stored.useRealLettaHome === true)
  if (homeChanged || changed.some(field => field !== 'executionComputer')) {
    next = withNewRevisions(next, after.backend, homeChanged ? BACKENDS : renewedBy(changed), before.backend)
  }
  return { next, connectionChanged: changed.length > 0 }
}

export function withAgent(stored: StoredSettings, backend: Backend, agentId: string | null): StoredSettings {
  return { ...stored, agentIds: { ...stored.agentIds, [backend]: agentId || undefined } }
}

function withFields(stored: StoredSettings, update: SettingsChange, encodeSecret: Services['encodeSecret']) {
  const next: Record<string, unknown> = { ...stored }
  for (const key of TAKEN_AS_GIVEN) if (update[key] !== undefined) next[key] = update[key]
  for (const key of CHOICES) if (update[key]) next[key] = update[key]
  for (const key of TRIMMED) if (update[key] !== undefined) next[key] = update[key].trim()
  for (const key of SECRETS) {
    const secret = update[key]
    if (secret !== undefined) next[key] = secret ? encodeSecret(secret.trim()) : undefined
  }
  // Whoever enters a key, or removes it, has decided.
  if (update.apiKey !== undefined) next.signInExpired = undefined
  if (isBackend(update.backend)) next.backend = update.backend
  if (update.permissionMode && PERMISSION_MODES.includes(update.permissionMode)) {
    next.permissionMode = update.permissionMode
  }
  if (update.executionComputer !== undefined) {
    const computer = update.executionComputer
    next.executionComputer = computer && { deviceId: computer.deviceId, name: computer.name }
  }
  if (update.computerName !== undefined) next.computerName = update.computerName.trim().slice(0, LONGEST_COMPUTER_NAME)
  if (update.favouriteAgents) next.favouriteAgents = [...new Set(update.favouriteAgents)]
  return next as StoredSettings
}

function changedFields(before: ConnectionConfig, after: ConnectionConfig) {
  const fields = Object.keys(before) as (keyof ConnectionConfig)[]
  return fields.filter(field => JSON.stringify(before[field]) !== JSON.stringify(after[field]))
}

function renewedBy(changed: (keyof ConnectionConfig)[]): Backend[] {
  const renewed: Backend[] = []
  if (changed.some(field => ['apiKey', 'apiBaseUrl', 'lettaSignedIn'].includes(field))) renewed.push('cloud')
  if (changed.some(field => ['serverUrl', 'serverToken'].includes(field))) renewed.push('remote')
  return renewed
}
