import { join } from 'node:path'
import { isAgentId } from '../memory/memory-folder.ts'
import { channelsFolder } from './gateway/lease.ts'

/** Where the gateway keeps the photos and files that people sent to a companion, in a folder for each chat. */
export const receivedFilesFolder = (runtimeHome: string, agentId: string) =>
  isAgentId(agentId) ? join(channelsFolder(runtimeHome), 'files', agentId) : null
