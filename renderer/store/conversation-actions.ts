import type { ConversationActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const conversationActions = (_tools: StoreTools) => ({}) as ConversationActions
