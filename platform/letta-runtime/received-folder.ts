import { join } from 'node:path'

/** Where the channel gateway saves the files that people send to a companion, and where the companion may read them. */
export const receivedFolder = (stateFolder: string, agentId: string) =>
  join(stateFolder, 'channels', 'files', agentId.replace(/[^\w-]/g, '_'))
