import type { CompanionActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const companionActions = (_tools: StoreTools) => ({}) as CompanionActions
