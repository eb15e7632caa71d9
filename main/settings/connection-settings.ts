import { randomUUID } from 'node:crypto'
import { BACKENDS, type Backend, type ExecutionComputer } from '../../bridge/records/settings.ts'
import { withNewRevisions } from './revisions.ts'
import type { Secrets } from './secrets.ts'
import type { SettingsFile } from './settings-file.ts'
import type { StoredSettings } from './stored-settings.ts'

/** The connection in effect, with its secrets opened: never logged, never sent to the window. */
export interface ConnectionConfig {
  backend: Backend
  /** Where new turns run; null unless the backend is "cloud". */
  executionComputer: ExecutionComputer | null
  apiKey: string
  serverUrl: string
  serverToken: string
  /** Empty for the default address of Ruror Oviva. */
  apiBaseUrl: string
  lettaSignedIn: boolean
}

/** A sign-in with a Letta account. */
export interface LettaCredential {
  kind: 'oauth'
  accessToken: string
  refreshToken: string
  /** When the access token ends, in milliseconds since the epoch. */
  expiresAt: number
}

export const isBackend = (value: unknown): value is Backend => BACKENDS.includes(value as Backend)

/** The words for a connection key, where something belongs to another one. */
export function connectionLabel(key: string | null): string {
  if (key === null) return 'another connection'
  if (key === 'local') return 'This computer'
  return key.startsWith('cloud') ? 'Ruror Oviva' : 'your own server'
}

export function connectionSettings(file: SettingsFile, secrets: Secrets, environment: NodeJS.ProcessEnv) {
  const env = (name: string) => environment[name]?.trim() ?? ''

  /** A stored text counts even when empty; a stored secret only when it opens to something. */
  function configOf(stored: StoredSettings): ConnectionConfig {
    const apiKey = stored.signInExpired ? '' : secrets.decodeSecret(stored.apiKey) || env('LETTA_API_KEY')
    const backend = stored.backend ?? backendFromEnvironment(apiKey)
    return {
      backend,
      executionComputer: backend === 'cloud' ? (stored.executionComputer ?? null) : null,
      apiKey,
      serverUrl: stored.serverUrl ?? env('LETTA_SERVER_URL'),
      serverToken:
        secrets.decodeSecret(stored.serverToken) || env('LETTA_SERVER_TOKEN') || env('LETTA_APP_SERVER_TOKEN'),
      apiBaseUrl: stored.apiBaseUrl ?? env('LETTA_BASE_URL'),
      lettaSignedIn: credentialOf(stored) !== null,
    }
  }

  function backendFromEnvironment(apiKey: string): Backend {
    const named = env('LETTA_BACKEND').toLowerCase()
    if (isBackend(named)) return named
    return apiKey ? 'cloud' : 'local'
  }

  function credentialOf(stored: StoredSettings): LettaCredential | null {
    const value = secrets.decodeMap<Partial<LettaCredential>>(stored.lettaOAuth)
    const complete =
      value?.kind === 'oauth' &&
      typeof value.accessToken === 'string' &&
      typeof value.refreshToken === 'string' &&
      typeof value.expiresAt === 'number'
    return complete ? (value as LettaCredential) : null
  }

  let keptKey = ''

  const sealedIfPossible = (key: string) => {
    try {
      return secrets.encodeSecret(key)
    } catch {
      return undefined
    }
  }

  /**
   * By it a server of the person's own knows what this application began, schedules included. Without a keychain it lies
   * open in the settings, which nobody else can read: a stranger after each start couldn't allow what was asked before.
   */
  function clientKey(): string {
    const { clientKey: stored } = file.load()
    const known = secrets.decodeSecret(stored)
    keptKey ||= known || randomUUID()
    if (known && stored!.startsWith('enc:')) return keptKey
    // A keychain that is locked now may open it at the next start. One that seals but can't open it is another computer's.
    const kept = sealedIfPossible(keptKey) ?? (stored || (`raw:${keptKey}` as const))
    try {
      if (kept !== stored) file.change({ clientKey: kept })
    } catch {} // The connection doesn't fail for it.
    return keptKey
  }

  const getConnectionConfig = () => configOf(file.load())

  /** `newSession` is true for a credential that comes from a new sign-in, perhaps of another account. */
  function withCredential(credential: LettaCredential | null, newSession: boolean): StoredSettings {
    const stored = file.load()
    const switched = (credential === null) !== !stored.lettaOAuth
    const next = newSession || switched ? withNewRevisions(stored, configOf(stored).backend, ['cloud']) : stored
    return {
      ...next,
      lettaOAuth: credential ? secrets.encodeSecret(JSON.stringify(credential)) : undefined,
      signInExpired: undefined,
    }
  }

  return {
    configOf,
    getConnectionConfig,
    clientKey,
    /** Without opening a secret: lists ask it for each of thousands of chats. */
    isOnOwnServer: () => (file.load().backend ?? env('LETTA_BACKEND').toLowerCase()) === 'remote',
    getLettaCredential: () => credentialOf(file.load()),

    /** Stores a sign-in, or forgets it. */
    saveLettaCredential(credential: LettaCredential | null, newSession = false): void {
      file.save(withCredential(credential, newSession))
    },

    /**
     * Stores what became of a sign-in whose old token is worth nothing now: a renewed one, or null when it has expired.
     * When the disk refuses it, it counts all the same and is written later. Gives back what the disk said.
     */
    keepLettaCredential(credential: LettaCredential | null): Error | null {
      const next = withCredential(credential, false)
      return file.saveOrHold(credential ? next : { ...next, signInExpired: true })
    },

    /** A steady name for the current connection. */
    connectionKey(): string {
      const { backend, serverUrl, apiBaseUrl } = getConnectionConfig()
      if (backend === 'remote') return `remote:${serverUrl}`
      return backend === 'cloud' && apiBaseUrl ? `cloud:${apiBaseUrl}` : backend
    },
  }
}
