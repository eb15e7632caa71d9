import { randomUUID } from 'node:crypto'
import { withEntry } from './keyed-map.ts'
import type { Secrets } from './secrets.ts'
import type { SettingsFile } from './settings-file.ts'
import type { ConnectorFields, ConnectorSecrets, SealedConnector } from './stored-settings.ts'

/** The sign-in of a web connector. */
export interface ConnectorSignIn {
  accessToken: string
  clientId: string
  refreshToken?: string
  clientSecret?: string
  expiresAt?: number
  issuer?: string
  tokenEndpoint?: string
  resource?: string
}

/** A tool server that the person added, with its secrets opened. */
export interface StoredConnector extends ConnectorFields {
  env?: Record<string, string>
  headers?: Record<string, string>
  oauth?: ConnectorSignIn
}

const SECRET_FIELDS = ['oauth', 'env', 'headers'] as const satisfies (keyof ConnectorSecrets)[]

/** For each connector, the secret fields that the caller stated anew: an empty one is then meant. */
type ClearedFields = ReadonlyMap<string, readonly ('env' | 'headers')[]>

export function connectorSettings(file: SettingsFile, secrets: Secrets) {
  /** Connectors are read at every call of a tool, and most have few secrets. */
  const opened: Secrets['decodeMap'] = sealed => (sealed ? secrets.decodeMap(sealed) : undefined)

  function open(connector: SealedConnector): StoredConnector {
    const oauth = opened<ConnectorSignIn>(connector.oauth)
    return {
      ...connector,
      env: opened(connector.env),
      headers: opened(connector.headers),
      oauth: oauth?.accessToken ? oauth : undefined,
    }
  }

  /** A secret that can't be opened now looks absent to whoever saves the list, and must not be lost by that. */
  function seal(connector: StoredConnector, before: SealedConnector | undefined, cleared: readonly string[]) {
    const { env, headers, oauth, ...fields } = connector
    const sealed: SealedConnector = fields
    for (const field of SECRET_FIELDS) {
      const value = connector[field]
      if (value && (field === 'oauth' || Object.keys(value).length > 0)) {
        sealed[field] = secrets.encodeSecret(JSON.stringify(value))
      } else if (
        before &&
        sameTarget(before, connector) &&
        !cleared.includes(field) &&
        secrets.storedSecretState(before[field]) === 'unreadable'
      ) {
        sealed[field] = before[field]
      }
    }
    return sealed
  }

  return {
    loadConnectors: (): StoredConnector[] => (file.load().connectors ?? []).map(open),

    /** Opens no other connector's secrets. */
    loadConnector(id: string): StoredConnector | undefined {
      const sealed = file.load().connectors?.find(connector => connector.id === id)
      return sealed && open(sealed)
    },

    saveConnectors(connectors: readonly StoredConnector[], cleared: ClearedFields = new Map()): void {
      const before = new Map(file.load().connectors?.map(connector => [connector.id, connector]))
      file.change({
        connectors: connectors.map(one => seal(one, before.get(one.id), cleared.get(one.id) ?? [])),
      })
    },

    clearConnectorSignIn(id: string, legacyKey?: string): void {
      const { connectors, connectorOAuthStore } = file.load()
      file.change({
        connectors: connectors?.map(one => (one.id === id ? { ...one, oauth: undefined } : one)),
        ...(legacyKey && { connectorOAuthStore: withEntry(connectorOAuthStore, legacyKey, null) }),
      })
    },

    /** A sign-in that an earlier version kept apart from its connector. */
    getConnectorOAuthValue: (key: string) => secrets.decodeSecret(file.load().connectorOAuthStore?.[key]) || null,

    /** Such sign-ins are only ever removed: a new one lies in its connector. */
    setConnectorOAuthValue(key: string, _value?: string): void {
      file.change({ connectorOAuthStore: withEntry(file.load().connectorOAuthStore, key, null) })
    },

    /** Whose the tools of this name are; nobody's yet, they become the claimant's. */
    ownerOfToolNames(name: string, claimant: string): string {
      const { toolNameOwners } = file.load()
      const owner = toolNameOwners && Object.hasOwn(toolNameOwners, name) ? toolNameOwners[name] : undefined
      if (owner === undefined) file.change({ toolNameOwners: withEntry(toolNameOwners, name, claimant) })
      return owner ?? claimant
    },

    /** The random name under which GIFs are asked for. */
    gifCustomerId(): string {
      const known = file.load().gifCustomerId
      if (known) return known
      const gifCustomerId = randomUUID()
      file.change({ gifCustomerId })
      return gifCustomerId
    },
  }
}

function sameTarget(a: ConnectorFields, b: ConnectorFields): boolean {
  return (
    a.kind === b.kind &&
    (['command', 'url', 'transport', 'preset'] as const).every(key => (a[key] ?? '') === (b[key] ?? '')) &&
    JSON.stringify(a.args ?? []) === JSON.stringify(b.args ?? [])
  )
}
