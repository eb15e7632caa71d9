// What is alive in the application now: its connection, and its chats with their turns (live-chats.ts).
//
// `createLive` makes the one `Live`, which goes to each room that works with companions or chats. Once
// all are made, the start-up begins the first connect.
//
// A room asks for the agents' client each time it needs it, `await live.connection.ensureClient()`, and never keeps it
// or closes it. `live.control` asks the runtime one thing at a time, `live.emit` tells the window. After every await the
// connection may be another one: what was noted before (a `Turn`, the `cloudLink`, a revision) is compared again.
//
// A test gets one with a real runtime from `liveFixture()` in live.fixture.ts.

import type { AppEvent } from '../../bridge/events.ts'
import type { TurnUsage } from '../../bridge/records/chat.ts'
import type { ExecutionState } from '../../bridge/records/execution.ts'
import { ControlConnection } from '../runtime/control-connection.ts'
import type { Settings } from '../settings/settings-store.ts'
import { type Clock, systemClock } from '../system/clock.ts'
import { BackendConnection, type ConnectionServices } from './backend-connection.ts'
import type { SignInTokens } from './cloud-link.ts'
import type { HelperFeed } from './helper-feed.ts'
import type { HigherRooms } from './higher-rooms.ts'
import { LiveChats } from './live-chats.ts'
import { RunningChats } from './running-chats.ts'
import type { DestinationWatch } from './turn.ts'

/** `quiet`: no notification, since the person ended the reply or a disconnect did. */
export type Emit = (event: AppEvent, options?: { quiet?: boolean }) => void

export interface LiveOptions extends Omit<ConnectionServices, 'control' | 'clock'> {
  emit: Emit
  control?: ControlConnection
  clock?: Clock
}

export class Live extends LiveChats {
  readonly settings: Settings
  readonly lettaSignIn: SignInTokens
  readonly emit: Emit
  readonly clock: Clock
  readonly control: ControlConnection
  readonly helpers: HelperFeed
  readonly connection: BackendConnection
  readonly running: RunningChats
  readonly #higherRooms: () => HigherRooms

  constructor(options: LiveOptions) {
    super()
    this.settings = options.settings
    this.lettaSignIn = options.lettaSignIn
    this.emit = options.emit
    this.clock = options.clock ?? systemClock
    this.control = options.control ?? new ControlConnection()
    this.helpers = options.helpers
    this.#higherRooms = options.higherRooms
    this.connection = new BackendConnection(this, { ...options, control: this.control, clock: this.clock })
    this.running = new RunningChats(this)
  }

  get higherRooms(): HigherRooms {
    return this.#higherRooms()
  }

  /** The watch of a chat that has moved; one of another account doesn't count. */
  destinationWatch(chatId: string): DestinationWatch | undefined {
    const watch = this.destinationWatches.get(chatId)
    return watch && watch.account === this.settings.getSettings().connectionRevision ? watch : undefined
  }

  /**
   * What shows replies that weren't begun here: at the chat's place, and on this application's runtime, where its schedules
   * run also when it has moved.
   */
  watchesOf(chatId: string): DestinationWatch[] {
    return [this.destinationWatch(chatId), this.running.followedReply(chatId)].filter(watch => watch !== undefined)
  }

  override agentIdFor(chatId: string): string | null {
    return super.agentIdFor(chatId) ?? this.running.agentOf(chatId)
  }

  /** Lays new figures over the chat's reading; a chat without one stays without. */
  publishUsage(conversationId: string, patch: Partial<TurnUsage>): void {
    const known = this.usageByConversation.get(conversationId)
    if (!known) return
    const usage = { ...known, ...patch }
    this.usageByConversation.set(conversationId, usage)
    this.emit({ type: 'turn.usage', conversationId, usage })
  }

  /** An observer is kept while this stays the same. */
  helperObservationIntent(state: ExecutionState): string {
    const { selected, moveFrom, desktopConnectionId, provenance, status, pendingDelivery } = state
    return JSON.stringify({
      selected,
      moveFrom,
      desktopConnectionId,
      desktop: provenance === 'desktop',
      unresolvedOwnership: status === 'blocked' && !pendingDelivery,
    })
  }
}

/** Adds what the runtime reports of a step; only figures that can be true count. */
export function applyUsage(
  usage: TurnUsage,
  event: Partial<Record<'context_tokens' | 'context_window' | 'prompt_tokens' | 'completion_tokens', unknown>>,
): TurnUsage {
  const count = (value: unknown) => (Number.isFinite(value) && (value as number) >= 0 ? (value as number) : null)
  return {
    ...usage,
    contextTokens: count(event.context_tokens) ?? usage.contextTokens,
    contextWindow: count(event.context_window) || usage.contextWindow,
    promptTokens: usage.promptTokens + (count(event.prompt_tokens) ?? 0),
    completionTokens: usage.completionTokens + (count(event.completion_tokens) ?? 0),
  }
}
