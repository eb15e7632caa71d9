import { BACKENDS, type Backend } from '../../bridge/records/settings.ts'
import type { SettingsUpdate } from '../../bridge/requests/settings.ts'
import type { ConnectionConfig } from './connection-settings.ts'
import { withNewRevisions } from './revisions.ts'
import type { StoredSettings } from './stored-settings.ts'

/** What a change may carry. A field that is absent stays as it is; null clears. Mods are switched from inside only. */
export type SettingsChange = SettingsUpdate & { modsOff?: boolean }

const LONGEST_COMPUTER_NAME = 80

type Seal = (secret: string) => string

/** What is written of each field. The chosen companion isn't among them: each backend has its own. */
type Written = {
  [Field in Exclude<keyof SettingsChange, 'agentId'>]: (
    value: NonNullable<SettingsChange[Field]>,
    seal: Seal,
  ) => unknown
}

const asGiven = (value: unknown) => value
const trimmed = (text: string) => text.trim()
const sealed = (secret: string, seal: Seal) => (secret ? seal(secret.trim()) : undefined)

const WRITTEN: Written = {
  backend: asGiven,
  executionComputer: ({ deviceId, name }) => ({ deviceId, name }),
  serverUrl: trimmed,
  apiBaseUrl: trimmed,
  apiKey: sealed,
  serverToken: sealed,
  permissionMode: asGiven,
  theme: asGiven,
  textSize: asGiven,
  showReasoning: asGiven,
  closeToTray: asGiven,
  reachableComputer: asGiven,
  computerName: name => name.trim().slice(0, LONGEST_COMPUTER_NAME),
  favouriteAgents: ids => [...new Set(ids)],
  showUsage: asGiven,
  showCompactions: asGiven,
  notifications: asGiven,
  startAtLogin: asGiven,
  welcomed: asGiven,
  toured: asGiven,
  runtimeDebugLog: asGiven,
  useRealLettaHome: asGiven,
  modsOff: asGiven,
  gifs: asGiven,
  gifFilter: asGiven,
  weather: asGiven,
  homeTown: trimmed,
  obsidianVault: trimmed,
  imageEngine: asGiven,
}

interface Services {
  configOf(stored: StoredSettings): ConnectionConfig
  encodeSecret: Seal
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

function withFields(stored: StoredSettings, update: SettingsChange, seal: Seal): StoredSettings {
  const next: Record<string, unknown> = { ...stored }
  for (const field of Object.keys(WRITTEN) as (keyof Written)[]) {
    const value = update[field]
    const written = WRITTEN[field] as (value: unknown, seal: Seal) => unknown
    if (value !== undefined) next[field] = value === null ? undefined : written(value, seal)
  }
  // Whoever enters a key, or removes it, has decided.
  if (update.apiKey !== undefined) next.signInExpired = undefined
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
