/*
 * Reads and sets where a conversation is executed, by way of the execution part of the message
 * road. The Missing type lists the requests of this family that the table leaves out, so the type
 * check accepts it.
 */
import type { Handlers } from '../../bridge/request.ts'
import type { executionRequests } from '../../bridge/requests/execution.ts'
import type { Services } from './services.ts'

type Missing = 'listExecutionComputers' | 'getComputerStatus' | 'listExecutionPlaces' | 'moveConversation'

export const executionHandlers = ({ road: { execution } }: Services) =>
  ({
    getConversationExecution: chatId => execution.getConversationExecution(chatId),
    setConversationExecution: (chatId, target) => execution.setConversationExecution(chatId, target),
  }) satisfies Handlers<typeof executionRequests, Missing>
