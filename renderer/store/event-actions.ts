import type { EventActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const eventActions = (_tools: StoreTools) => ({}) as EventActions
