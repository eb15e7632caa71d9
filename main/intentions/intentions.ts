// What is alive of follow-ups: the store once it has opened, the controller with its pass every minute, and one status.
import { LettaConnectionError } from '#letta-client'
import type { FollowupCapture, FollowupScope } from '../../bridge/records/followups.ts'
import { Refusal } from '../../bridge/refusal.ts'
import { type Clock, pause } from '../system/clock.ts'
import { every } from '../system/every.ts'
import { STALE_TICK } from './controller/background-pass.ts'
import { IntentionsController } from './controller/controller.ts'
import type { IntentionsControllerHooks } from './controller/hooks.ts'
import { captureHook, captureStatus } from './noticing/capture-hook.ts'
import type { ClassifierTransport } from './noticing/classifier.ts'
import { type IntentionsStore, openIntentions } from './store/intentions-store.ts'
import { describeStorageFailure, IntentionsStorageError } from './store/storage-error.ts'

const TICK_MS = 60_000
const KNOWN_AFTER_MS = 500
const DESKTOP_OWNER = 'desktop-owner'

/** How follow-ups reach the backend. */
export interface IntentionsRuntimeHooks extends Omit<IntentionsControllerHooks, 'assertScope' | 'capture'> {
  isConnected(): boolean
  validateConversation(agentId: string, conversationId: string): Promise<void>
  capture?: ClassifierTransport
}

export class Intentions {
  /** One for the whole application; it stays until another takes its place. */
  lastStatus =
    "Beta · Runs only while the desktop app is open. Nothing is noticed or sent while Tallowmere is closed, including for Cloud companions. Only this desktop's own private chats are read; Telegram and Discord are never observed."
  readonly clock: Clock
  readonly intentionsConnectionId: () => string
  readonly #path: string
  #hooks: IntentionsRuntimeHooks | undefined
  #store: IntentionsStore | undefined
  #controller: IntentionsController | undefined
  #stopTicking: (() => void) | undefined

  constructor(path: string, clock: Clock, connectionId: () => string) {
    this.#path = path
    this.clock = clock
    this.intentionsConnectionId = connectionId
  }

  get isConfigured(): boolean {
    return this.#hooks !== undefined
  }

  /** One that doesn't open is tried again at the next use. */
  intentionsStore(): IntentionsStore {
    return (this.#store ??= openIntentions(this.#path, () => this.clock.now()))
  }

  existingIntentionsStore(): IntentionsStore | undefined {
    return this.#store
  }

  /** Whether the chat really is private is for `assertFollowupScope` to say. */
  followupScope(agentId: string, conversationId: string): FollowupScope {
    const connectionId = this.intentionsConnectionId()
    return { connectionId, agentId, conversationId, recipientId: DESKTOP_OWNER, audience: 'private' }
  }

  isCurrent(scope: FollowupScope): boolean {
    return scope.connectionId === this.intentionsConnectionId()
  }

  async assertFollowupScope(scope: FollowupScope): Promise<void> {
    if (!this.#hooks || !this.isCurrent(scope) || scope.audience !== 'private' || scope.recipientId !== DESKTOP_OWNER) {
      throw new Error('Intentions destination changed or is unavailable.')
    }
    await this.#hooks.validateConversation(scope.agentId, scope.conversationId)
    if (!this.isCurrent(scope)) throw new Error('Intentions account changed while checking the destination.')
  }

  async resolveScope(agentId: string, conversationId: string): Promise<FollowupScope> {
    const scope = this.followupScope(agentId, conversationId)
    await this.assertFollowupScope(scope).catch(failure => {
      if (!(failure instanceof LettaConnectionError)) throw failure
      throw new Refusal('Nothing was saved, since the connection to Letta was lost. Try again.', { cause: failure })
    })
    return scope
  }

  configureIntentions(hooks: IntentionsRuntimeHooks): void {
    this.#hooks = hooks
    this.#controller = undefined
    try {
      this.intentionsStore()
    } catch (failure) {
      const error = describeStorageFailure(failure, 'open database')
      const detail = error instanceof IntentionsStorageError ? error.message : 'Intentions storage could not be opened.'
      this.lastStatus = `${detail} Background follow-ups are paused; other chat features remain available.`
    }
    this.stopIntentions()
    this.#stopTicking = every(this.clock, TICK_MS, () => void this.tickIntentions())
  }

  /** A pass that is under way goes on. */
  stopIntentions(): void {
    this.#stopTicking?.()
    this.#stopTicking = undefined
  }

  /** Never fails, and never opens the database. Without a connection it would only find that nothing can be checked. */
  async tickIntentions(): Promise<void> {
    if (!this.#hooks?.isConnected() || !this.#store) return
    try {
      const scopes = this.#store.scopes().filter(scope => this.isCurrent(scope))
      const { errors, dispatched } = await this.activeController().tick(scopes)
      if (errors.some(({ error }) => error !== STALE_TICK)) {
        // That the runtime has ended is known a moment later than what failed for it. When nothing was sent before, the next
        // pass simply begins anew.
        if (dispatched === 0) await pause(this.clock, KNOWN_AFTER_MS)
        if (dispatched === 0 && !this.#hooks.isConnected()) return
        this.lastStatus =
          'A background pass could not verify its source or delivery. Uncertain sends are not retried. Inspect dispatch states before continuing.'
      }
    } catch (failure) {
      describeStorageFailure(failure, 'run background intentions pass')
      this.lastStatus =
        'The intentions background pass stopped safely. Open this panel to verify the store and current connection.'
    }
  }

  activeController(): IntentionsController {
    if (!this.#hooks) throw new Error('Intentions runtime is not ready.')
    if (this.#controller) return this.#controller
    const { capture: transport, validateConversation: _, isConnected: __, ...shared } = this.#hooks
    const store = this.intentionsStore()
    const setStatus = (status: string) => {
      this.lastStatus = status
    }
    const hooks = {
      ...shared,
      assertScope: (scope: FollowupScope) => this.assertFollowupScope(scope),
      ...(transport && { capture: captureHook(store, transport, this.clock, setStatus) }),
    }
    return (this.#controller = new IntentionsController(store, hooks, () => this.clock.now()))
  }

  /** `refusal`: why the scope check didn't pass. */
  captureView(scope: FollowupScope, refusal?: string): FollowupCapture {
    const store = this.intentionsStore()
    const { available, reason } =
      refusal === undefined ? captureStatus(store, scope, this.#hooks?.capture) : { available: false, reason: refusal }
    const note = available && this.#controller?.captureStatus()
    return {
      available,
      reason: note ? `${reason} Last time: ${note}` : reason,
      model: store.getPolicy(scope).semanticModel ?? null,
      ...store.classifierUsage(scope),
    }
  }

  /** For a companion that was deleted. Never fails: it is gone all the same. */
  forgetCompanion(agentId: string): void {
    try {
      this.intentionsStore().forgetCompanion(this.intentionsConnectionId(), agentId)
    } catch (failure) {
      describeStorageFailure(failure, 'forget a deleted companion')
      console.warn(`[intentions] The follow-ups of the deleted companion ${agentId} could not be removed.`)
    }
  }
}
