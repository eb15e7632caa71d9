import type { MemoryActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const memoryActions = (_tools: StoreTools) => ({}) as MemoryActions
