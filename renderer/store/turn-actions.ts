import type { TurnActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const turnActions = (_tools: StoreTools): TurnActions => ({
  stop: async () => {},
  respondApproval: async () => {},
})
