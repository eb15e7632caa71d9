import type { SelectionActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const selectionActions = (_tools: StoreTools) => ({}) as SelectionActions
