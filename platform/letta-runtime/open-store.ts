// Where agents live: a folder on this computer, or the account.
import { homedir } from 'node:os'
import { join } from 'node:path'
import { DEFAULT_PROMPT } from './default-prompt.ts'
import { openLocalStore } from './store/local-store.ts'
import type { Store } from './store/store.ts'

export const stateFolder = () => join(homedir(), '.letta')

export const localFolder = (env: NodeJS.ProcessEnv) =>
  env.LETTA_LOCAL_BACKEND_DIR?.trim() || join(stateFolder(), 'lc-local-backend')

/** `owner`: see the local store's options; a command beside the server is none. */
export function openStore(backend: 'local' | 'api', env: NodeJS.ProcessEnv, owner: boolean): Store {
  if (backend === 'api') throw new Error('Agents of an account can’t be reached yet.')
  return openLocalStore({ folder: localFolder(env), home: stateFolder(), managedPrompts: [DEFAULT_PROMPT], owner })
}
