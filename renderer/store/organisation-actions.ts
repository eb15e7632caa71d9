import type { OrganisationActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const organisationActions = (_tools: StoreTools) => ({}) as OrganisationActions
