import type { StartActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const startActions = (_tools: StoreTools) => ({}) as StartActions
