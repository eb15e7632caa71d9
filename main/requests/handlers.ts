import type { Handlers } from '../../bridge/request.ts'
import type { requestSchemas } from '../../bridge/requests/index.ts'

/** What the handlers work with, made at start-up. A family names the services that it needs. */
// biome-ignore lint/suspicious/noEmptyInterface: each room adds its line
export interface Services {}

/** What serves the window's requests: a line for each family. The others answer "Unknown request.". */
export function createHandlers(_services: Services) {
  return {} satisfies Partial<Handlers<typeof requestSchemas>>
}
