import type { ConnectionActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const connectionActions = (_tools: StoreTools) => ({}) as ConnectionActions
