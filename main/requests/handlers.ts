import type { Handlers } from '../../bridge/request.ts'
import type { requestSchemas } from '../../bridge/requests/index.ts'

/** What the handlers work with; start-up makes each once. */
// biome-ignore lint/suspicious/noEmptyInterface: every room adds its line
export interface Services {}

/**
 * What serves the window's requests: a line for each family, which is a table or a function of its services:
 * `...settingsHandlers(services.settings)`. A request that nothing serves yet answers "Unknown request.".
 */
export function createHandlers(_services: Services) {
  return {} satisfies Partial<Handlers<typeof requestSchemas>>
}
