/*
 * Passes commands and the listing of a chat's commands to the commands service.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { commandRequests } from '../../../bridge/requests/commands.ts'
import type { Services } from '../services.ts'

export const commandHandlers = ({ commands }: Services) =>
  ({
    runCommand: (chatId, command, args) => commands.runCommand(chatId, command, args),
    runChatCommand: (chatId, command, args) => commands.runChatCommand(chatId, command, args),
    // The ordinary reload command without arguments, so it answers just as runCommand would.
    reloadMods: chatId => commands.runCommand(chatId, 'reload', ''),
    listChatCommands: chatId => commands.listChatCommands(chatId),
  }) satisfies Handlers<typeof commandRequests>
