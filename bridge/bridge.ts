import type { AppEvent } from './events.ts'
import type { Calls } from './request.ts'
import type { requestSchemas } from './requests/index.ts'

/** What the page has of the main process, as the global `bridge`. */
export interface Bridge extends Calls<typeof requestSchemas> {
  /** Returns what ends this subscription. */
  onEvent(listener: (event: AppEvent) => void): () => void
  /** The operating system: "darwin", "win32", "linux" and so on. */
  platform: string
}
