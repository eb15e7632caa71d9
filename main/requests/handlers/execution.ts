/*
 * Answers where chats can run and where one runs now, and changes that place. The lookups and the
 * choice of a target go straight on, to the execution service, the computer listener or a function
 * that gets one of the services. Moving a chat takes a check first.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { executionRequests } from '../../../bridge/requests/execution.ts'
import { assertWritableConversation } from '../../chat/writable.ts'
import { listExecutionComputers } from '../../execution/computers/registry.ts'
import { moveConversation } from '../../execution/moves/move-conversation.ts'
import { listExecutionPlaces } from '../../execution/places/place-facts.ts'
import type { Services } from '../services.ts'

export const executionHandlers = ({ live, execution, computerListener }: Services) =>
  ({
    listExecutionComputers: () => listExecutionComputers(live),
    getComputerStatus: () => computerListener.computerStatus(),
    getConversationExecution: chatId => execution.getConversationExecution(chatId),
    setConversationExecution: (chatId, target) => execution.setConversationExecution(chatId, target),
    listExecutionPlaces: chatId => listExecutionPlaces(execution, chatId),

    async moveConversation(chatId, placeId) {
      // Awaited before the move begins, so a chat that fails the check stays where it is.
      await assertWritableConversation(live, chatId)
      return moveConversation(execution, chatId, placeId)
    },
  }) satisfies Handlers<typeof executionRequests>
