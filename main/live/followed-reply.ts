import { setTimeout as wait } from 'node:timers/promises'
import type { AgentClient, Session } from '#letta-client'
import { mainChatAgent } from '../../bridge/chat/main-chat.ts'
import type { Settings } from '../settings/settings-store.ts'
import { systemClock } from '../system/clock.ts'
import { every } from '../system/every.ts'
import type { HigherRooms } from './higher-rooms.ts'
import type { DestinationWatch, Timer } from './turn.ts'

/** The next reply of a busy chat is heard by the same session. */
const LINGERS_MS = 2000
const LOSS_NEWS_MS = 3000

export interface FollowedNeeds {
  settings: Settings
  higherRooms: HigherRooms
}

interface Follower {
  /** Whether the chat's reply is one that this application began. */
  isOurs(): boolean
  isForChannel(): boolean
  /** Whether the chat has become idle. */
  mayEnd(): boolean
  ended(): void
}

/** Replies that somebody else began on this application's runtime, heard through a session that changes nothing. */
export class FollowedReply {
  readonly watch: DestinationWatch
  readonly #session: Session
  readonly #follower: Follower
  #stopLooking: Timer = () => {}
  #isClosed = false

  constructor(live: FollowedNeeds, client: AgentClient, chatId: string, follower: Follower) {
    this.#follower = follower
    this.#session = client.resumeSession(mainChatAgent(chatId) ?? chatId, {
      canUseTool: (...asked) => this.watch.ask(...asked),
    })
    this.watch = live.higherRooms.watchDestination({
      conversationId: chatId,
      connectionId: null,
      account: live.settings.getSettings().connectionRevision,
      isOurs: () => follower.isOurs(),
      isForChannel: () => follower.isForChannel(),
      requestStop: () => void this.#session.abort().catch(() => {}),
      abandonUnconfirmedStop: () => this.close("The runtime didn't confirm that it stopped. It may still be working."),
    })
    void this.#follow()
  }

  close(reason?: string): void {
    if (this.#isClosed) return
    this.#isClosed = true
    this.#stopLooking()
    // First: what waits for the person there stays open for whoever follows next.
    this.#session.close().catch(() => {})
    this.watch.release('Tallowmere stopped watching this conversation.', reason)
    this.#follower.ended()
  }

  async #follow(): Promise<void> {
    try {
      await this.#session.ready()
      // Permissions that the reply asked for before this session was opened.
      this.#session.recoverPendingApprovals().catch(() => {})
      this.#endWhenIdle()
      for await (const message of this.#session.stream()) {
        if (this.#isClosed) return
        this.watch.take(message)
      }
    } catch {
      // The connection is gone. A reply that goes on is found again.
    }
    // The news of a dead runtime comes a little later, and closes this with the reason.
    if (!this.#isClosed) await wait(LOSS_NEWS_MS, undefined, { ref: false })
    this.close()
  }

  #endWhenIdle(): void {
    this.#stopLooking = every(systemClock, LINGERS_MS, () => {
      if (!this.watch.running && this.#follower.mayEnd()) this.close()
    })
  }
}
