/*
 * Supplies the command actions as functions that resolve at once without touching the store or the
 * bridge.
 */
import type { CommandActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const commandActions = (_tools: StoreTools): CommandActions => ({
  loadChatCommands: async () => {},
  runCommand: async () => {},
  runModCommand: async () => {},
  compactConversation: async () => {},
})
