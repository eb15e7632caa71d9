// Where the runtime keeps a companion's memory on this computer. `runtimeHome` is the folder that it finds as its home.
import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** Only such an id may become part of a path. */
export const isAgentId = (id: string) => /^agent-[\w-]+$/.test(id)

/** Where the local backend keeps its companions, with their chats and memories. */
export const localStoreDir = (runtimeHome: string) =>
  process.env.LETTA_LOCAL_BACKEND_DIR?.trim() || join(runtimeHome, '.letta', 'lc-local-backend')

/** What the local backend keeps around a companion's memory; the id must be a checked one. */
export function localMemoryHome(agentId: string, runtimeHome: string): string {
  return join(localStoreDir(runtimeHome), 'memfs', agentId)
}

/** The git repository of a companion that lives on this computer; null when it has none here. */
export function localMemoryDir(agentId: string, runtimeHome: string): string | null {
  return isAgentId(agentId) ? repositoryAt(join(localMemoryHome(agentId, runtimeHome), 'memory')) : null
}

/** The runtime's clone of a memory on Ruror Oviva; null when it has made none. */
export function clonedMemoryDir(agentId: string, runtimeHome: string): string | null {
  return isAgentId(agentId) ? repositoryAt(join(runtimeHome, '.letta', 'agents', agentId, 'memory')) : null
}

const repositoryAt = (folder: string) => (existsSync(join(folder, '.git')) ? folder : null)
