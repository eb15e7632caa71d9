import { mainChatAgent, mainChatId } from '../../bridge/chat/main-chat.ts'
import type { ConversationSummary, TurnUsage } from '../../bridge/records/chat.ts'
import type { CommandRunHandle, DestinationTurn, DestinationWatch, RemoteHelperObserver, Timer, Turn } from './turn.ts'

/**
 * What runs in the chats now, and what is known of them. Every map is keyed by chat id (`main:<agentId>` for a main
 * chat) unless it says otherwise.
 */
export class LiveChats {
  // What holds a chat. At most one of these three has it, and whoever reserves it does so before the first await.

  /** Sends that are being prepared; `new:<random UUID>` until the new chat exists. Written by the road of a message. */
  readonly preparingTurns = new Map<string, AbortController>()
  /** The replies in progress. Written by the road of a message. */
  readonly turns = new Map<string, Turn>()
  /** Messages that run at the chat's place on Ruror Oviva. Written by the road of a message. */
  readonly destinationTurns = new Map<string, DestinationTurn>()

  /** Of chats that have moved; read through `destinationWatch`. Written by execution/. */
  readonly destinationWatches = new Map<string, DestinationWatch>()
  /** Those preparations that a follow-up began. Written by follow-ups. */
  readonly intentionPreparations = new Set<AbortController>()
  /** The `otid` last admitted to the chat, so that a repeated request is known. Written by the road of a message. */
  readonly admittedInputs = new Map<string, string>()
  /** What the chat shows while its send waits. Written by execution/. */
  readonly preparingActivity = new Map<string, string>()
  /** Written by commands. */
  readonly commandRuns = new Map<string, CommandRunHandle>()
  /** How many command requests are under way; no entry for none. Written by commands. */
  readonly commandsRunning = new Map<string, number>()

  // What is known of chats and companions.

  /** The latest summary of each chat. Written by whoever builds one. */
  readonly conversations = new Map<string, ConversationSummary>()
  /** Every name that a companion has shown, by agent id. Written by companions/. */
  readonly agentNames = new Map<string, string>()
  /** As last read, by agent id. */
  readonly agentTags = new Map<string, string[]>()
  /** The companion's own context window, by agent id; null when it has none. Written by companions/ and the road of a message. */
  readonly agentContextWindow = new Map<string, number | null>()
  /** The latest reading. Begun anew with each reply by the road of a message, and changed through `publishUsage`. */
  readonly usageByConversation = new Map<string, TurnUsage>()
  /** The text of the last reply, for notifications. Written by the road of a message. */
  readonly lastReplies = new Map<string, string>()
  /** When the last reply that ran here ended, in milliseconds. Written by the road of a message. */
  readonly turnEndedAt = new Map<string, number>()

  // Helpers that go on after their turn.

  /** Written by execution/. */
  readonly helperWatches = new Map<string, Timer>()
  /** Finished turns of other places whose sessions stay open for their helpers. Written by the road of a message. */
  readonly remoteHelperSessions = new Set<Turn>()
  /** Written by execution/. */
  readonly remoteHelperObservers = new Map<string, RemoteHelperObserver>()
  /** Who was seen to run a chat's helpers. Written by execution/. */
  readonly remoteHelperEvidence = new Map<string, { scope: string; revision: number }>()

  readonly #contextRevisions = new Map<string, number>()
  /** Counted over all, so that a forgotten chat never gets an earlier revision again. */
  #lastRevision = 0
  #connectionAborts = new Map<number, AbortController>()

  /** Whether a send, a reply or a handed-over message has the chat. */
  isHeld(chatId: string): boolean {
    return this.turns.has(chatId) || this.destinationTurns.has(chatId) || this.preparingTurns.has(chatId)
  }

  /** Whether a message is on its way from here, or its reply runs here. */
  isSending(chatId: string): boolean {
    const isOnlyHeld = this.turns.get(chatId)?.handoffBlocked || this.destinationTurns.get(chatId)?.acceptanceUnknown
    return this.isHeld(chatId) && !isOnlyHeld
  }

  cancelPreparingTurns(): void {
    for (const preparation of this.preparingTurns.values()) preparation.abort()
    this.preparingTurns.clear()
    // Left behind, it would have Stop take the chat's next reply for a send that still waits.
    this.preparingActivity.clear()
  }

  agentIdFor(chatId: string): string | null {
    return mainChatAgent(chatId) ?? this.conversations.get(chatId)?.agentId ?? null
  }

  agentNameFor(chatId: string): string | null {
    return this.agentNames.get(this.agentIdFor(chatId) ?? '') ?? null
  }

  /** What a chat without a limit of its own has from its companion: nothing when its model is another one. */
  inheritedWindow({ agentId, model }: ConversationSummary): number | null {
    const isOther = model !== null && model !== this.conversations.get(mainChatId(agentId))?.model
    return isOther ? null : (this.agentContextWindow.get(agentId) ?? null)
  }

  lastReplyFor(chatId: string): string | null {
    return this.lastReplies.get(chatId) ?? null
  }

  /**
   * Rises when something changes what the context of a companion or a chat reads. Whoever reads it slowly notes this
   * before, and drops the result when it's another one.
   */
  contextRevision(id: string): number {
    return this.#contextRevisions.get(id) ?? 0
  }

  reviseContext(id: string): void {
    this.#contextRevisions.set(id, ++this.#lastRevision)
  }

  forgetReadings(chatId: string): void {
    this.usageByConversation.delete(chatId)
    this.lastReplies.delete(chatId)
    this.#contextRevisions.delete(chatId)
  }

  /** Ends when the control connection of this generation does. */
  connectionLifetime(generation: number): AbortController {
    const known = this.#connectionAborts.get(generation)
    if (known) return known
    const lifetime = new AbortController()
    this.#connectionAborts.set(generation, lifetime)
    return lifetime
  }

  endConnectionLifetimes(): void {
    const ending = this.#connectionAborts
    this.#connectionAborts = new Map()
    for (const lifetime of ending.values()) lifetime.abort()
  }

  stopRemoteHelperObserver(chatId: string): void {
    const observer = this.remoteHelperObservers.get(chatId)
    if (!observer) return
    observer.retired = true
    observer.close()
    this.remoteHelperObservers.delete(chatId)
  }
}
