import type { Handlers } from '../../bridge/request.ts'
import type { requestSchemas } from '../../bridge/requests/index.ts'
import type { ChatRuntime } from '../live/chat-runtime.ts'
import type { MutationGate } from '../recovery/mutation-gate.ts'
import type { LettaSignIn } from '../settings/letta-sign-in.ts'
import type { Settings } from '../settings/settings-store.ts'
import { applicationHandlers } from './application.ts'
import { connectionHandlers } from './connection.ts'
import { settingsHandlers } from './settings.ts'
import { signInHandlers } from './sign-in.ts'

/** What the handlers work with; start-up makes each once. */
export interface Services {
  settings: Settings
  lettaSignIn: LettaSignIn
  recovery: MutationGate
  live: ChatRuntime
  logPath: string
  /** These bring a stored setting into effect. */
  applyLoginItem(): void
  applyRuntimeDebugLog(): void
}

/**
 * What serves the window's requests: a line for each family, which is a table or a function of its services.
 * A request that nothing serves yet answers "Unknown request.".
 */
export function createHandlers(services: Services) {
  return {
    ...settingsHandlers(services),
    ...signInHandlers(services),
    ...connectionHandlers(services),
    ...applicationHandlers(services),
  } satisfies Partial<Handlers<typeof requestSchemas>>
}
