/*
 * Hands reads and changes of chat preferences to the chatPreferences service, with the arguments
 * in the order they came, and returns what that service answers.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { chatPreferenceRequests } from '../../../bridge/requests/chat-preferences.ts'
import type { Services } from '../services.ts'

export const chatPreferenceHandlers = ({ chatPreferences }: Services) =>
  ({
    getChatPreferences: (agentId, revision) => chatPreferences.getChatPreferences(agentId, revision),
    setChatPreference: (agentId, chatId, scope, change) =>
      chatPreferences.setChatPreference(agentId, chatId, scope, change),
  }) satisfies Handlers<typeof chatPreferenceRequests>
