// Where agents live: a folder on this computer, or the account.
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { homedir, hostname } from 'node:os'
import { join } from 'node:path'
import { MANAGED_PROMPTS } from './default-prompt.ts'
import { credentials } from './server/credentials.ts'
import type { AccountAccess } from './store/account-service.ts'
import { openCloudStore } from './store/cloud-store.ts'
import { openLocalStore } from './store/local-store.ts'
import type { Store } from './store/store.ts'

export const stateFolder = () => join(homedir(), '.letta')

export const localFolder = (env: NodeJS.ProcessEnv) =>
  env.LETTA_LOCAL_BACKEND_DIR?.trim() || join(stateFolder(), 'lc-local-backend')

/** The account's service; null for agents on this computer. */
export function accountAccess(backend: 'local' | 'api', env: NodeJS.ProcessEnv): AccountAccess | null {
  if (backend === 'local') return null
  const baseUrl = env.LETTA_BASE_URL?.trim().replace(/\/+$/, '')
  if (!baseUrl) throw new Error('LETTA_BASE_URL is missing: the address of the account’s service.')
  return { baseUrl, token: credentials(env).token }
}

/** Under which clients and the account's service know this runtime; a listener gets a new `id` with each connection. */
export interface ConnectionIdentity {
  id: string
  deviceId: string
  name: string
}

export const connectionOf = (env: NodeJS.ProcessEnv): ConnectionIdentity => ({
  id: `app-server-${randomUUID()}`,
  deviceId: deviceId(env),
  name: hostname(),
})

export interface Opening {
  account: AccountAccess | null
  env: NodeJS.ProcessEnv
  /** Whether this process is the server, the only one that writes. */
  owner: boolean
  connection: ConnectionIdentity
  log(line: string): void
}

export function openStore({ account, env, owner, connection, log }: Opening): Store {
  const home = stateFolder()
  if (!account) {
    return openLocalStore({ folder: localFolder(env), home, managedPrompts: MANAGED_PROMPTS, owner, warn: log })
  }
  return openCloudStore({ ...account, home, connection, warn: log })
}

/** The computer's id, which the person's own settings hold; only read. */
function deviceId(env: NodeJS.ProcessEnv): string {
  if (env.LETTA_RUNTIME_ENVIRONMENT_DEVICE_ID) return env.LETTA_RUNTIME_ENVIRONMENT_DEVICE_ID
  try {
    const path = join(env.TALLOWMERE_USER_HOME || homedir(), '.letta', 'settings.json')
    const { deviceId } = JSON.parse(readFileSync(path, 'utf8'))
    if (/^[A-Za-z0-9:_-]{8,80}$/.test(deviceId)) return deviceId
  } catch {} // Most computers have none.
  return `computer-${hostname().replace(/[^A-Za-z0-9-]/g, '-')}`
}
