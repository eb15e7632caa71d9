import type { HistoryActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const historyActions = (_tools: StoreTools) => ({}) as HistoryActions
