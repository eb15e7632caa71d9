import { join } from 'node:path'

export const asName = (id: string) => id.replace(/[^\w-]/g, '_')

/** All that people have sent through Telegram and Discord. */
export const receivedFiles = (stateFolder: string) => join(stateFolder, 'channels', 'files')

/**
 * Where the channel gateway saves the files that people send to a companion, and where the companion may read them; with
 * `conversationId` those that came to this one.
 */
export const receivedFolder = (stateFolder: string, agentId: string, conversationId?: string) =>
  join(receivedFiles(stateFolder), asName(agentId), conversationId === undefined ? '' : asName(conversationId))
