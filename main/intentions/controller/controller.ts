// The engine between private chats and the store. Its operations may run side by side: the store's revisions, claims and
// capture log keep them consistent.
import type { FollowupScope, ScanResult } from '../../../bridge/records/followups.ts'
import type { IntentionsStore } from '../store/intentions-store.ts'
import { BackgroundPass, emptyTick, type TickResult } from './background-pass.ts'
import type { ControllerParts, IntentionsControllerHooks, ObservedMessage } from './hooks.ts'
import { Observer } from './observer.ts'
import { scan } from './scan.ts'

export class IntentionsController {
  readonly #parts: ControllerParts
  readonly #observer: Observer
  #ticking = false

  constructor(store: IntentionsStore, hooks: IntentionsControllerHooks, now: () => number = Date.now) {
    this.#parts = { store, hooks, now }
    this.#observer = new Observer(this.#parts)
  }

  captureStatus(): string | null {
    return this.#observer.captureNote
  }

  observe(scope: FollowupScope, message: ObservedMessage): Promise<boolean> {
    return this.#observer.observe(scope, message)
  }

  scan(scope: FollowupScope): Promise<ScanResult> {
    return scan(this.#parts, this.#observer, scope)
  }

  /** Never fails; does nothing while another pass runs. */
  async tick(scopes: FollowupScope[]): Promise<TickResult> {
    if (this.#ticking) return emptyTick()
    this.#ticking = true
    try {
      return await new BackgroundPass(this.#parts, scope => this.scan(scope)).run(scopes)
    } finally {
      this.#ticking = false
    }
  }
}
