import { z } from 'zod'
import { request } from '../request.ts'
import { chatId, text, trimmed } from '../rules.ts'

export interface CommandResult {
  output: string
  success: boolean
  /** The command set off a reply of the companion. */
  startedTurn: boolean
  /** False only while that reply may still be running. */
  turnFinished: boolean
  /** The command may still be running, and the chat is held. */
  uncertain: boolean
}

/** A command that a mod adds to a chat. */
export interface ModCommand {
  id: string
  description: string
  argument: string | null
}

export interface ChatCommandList {
  agentId: string
  conversationId: string
  commands: (ModCommand & { source: 'mod' })[]
  error: string | null
}

const command = z.enum(['doctor', 'dream', 'compact', 'init', 'reload', 'recompile'])
const modCommand = trimmed(1, 64).regex(/^[a-z0-9][a-z0-9-]*$/, 'Not a command name.')
const args = text(4000)

export const commandRequests = {
  runCommand: request<CommandResult>().with(chatId, command, args),
  listChatCommands: request<ChatCommandList>().with(chatId),
  runChatCommand: request<CommandResult>().with(chatId, modCommand, args),
  reloadMods: request<CommandResult>().with(chatId),
}
