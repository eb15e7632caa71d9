import type { ExecutionActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const executionActions = (_tools: StoreTools) => ({}) as ExecutionActions
