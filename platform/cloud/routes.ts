import type { Account } from './account.ts'
import type { Call } from './http/router.ts'

/** "GET /v1/agents/:agent" → what answers it, for the account whose token the call carries. */
export type Routes = Record<string, (call: Call, account: Account) => unknown>
