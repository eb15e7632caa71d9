import { join } from 'node:path'
import type { Room } from './stranger-mark.ts'

export const asName = (id: string) => id.replace(/[^\w-]/g, '_')

/** All that people have sent through Telegram and Discord. */
export const receivedFiles = (stateFolder: string) => join(stateFolder, 'channels', 'files')

/**
 * Where the channel gateway saves the files that people send to a companion, and where the companion may read them; with
 * `conversationId` those that came to this one.
 */
export const receivedFolder = (stateFolder: string, agentId: string, conversationId?: string) =>
  join(receivedFiles(stateFolder), asName(agentId), conversationId === undefined ? '' : asName(conversationId))

/** Within the folder of a conversation: what people sent in this chat whom nobody approved. */
export const strangersFolder = (folder: string, { accountId, chatId }: Room) =>
  join(folder, asName(accountId), asName(chatId))

/** A path to one, wherever it is named. */
export const STRANGERS_FILE = /channels[\\/]+files(?:[\\/]+[\w-]+){4}/
