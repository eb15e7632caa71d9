import type { ClientTool } from '#letta-client'
import type { ChatRow } from '../../bridge/records/chat.ts'
import type { RuntimeEndpoint } from '../runtime/runtime-manager.ts'
import type { RuntimeBackend } from './cloud-link.ts'
import type { DestinationWatch, WatchedPlace } from './turn.ts'

/** As what this computer presents itself to the account. */
export interface ComputerIdentity {
  name: string
  deviceId: string | null
  /** The connection's revision. */
  account: string
}

/** What a Discord bot that keeps a chat for each server or channel needs of the chats. */
export interface ChatModeHelpers {
  /** Gives the id of a new chat. */
  createChat(agentId: string, title: string): Promise<string>
  renameChat(conversationId: string, title: string): Promise<void>
  /** False also when it can't be told. */
  idle(conversationId: string, agentId: string): Promise<boolean>
}

/**
 * What lower rooms need of those above them, which they can't import. Each front door gives its part as
 * `forLowerRooms`; the application doesn't compile while one is lacking.
 */
export interface HigherRooms {
  // When the connection changes. All but the last return at once.

  /** Another runtime answers now, so a command that may have run in the one before runs no more. */
  clearQuarantineForNewRuntime(runtimeIdentity: string): void
  releaseCommandSlots(): void
  forgetModImport(): void
  /** Where the channel gateway finds the runtime, and whether it starts at once. */
  setGatewayTarget(target: (RuntimeEndpoint & RuntimeBackend) | null, startNow: boolean): void
  /** Offers this computer to the account as a place for turns, or takes it back. */
  setComputerListener(backend: RuntimeBackend | null, on: boolean, identity: ComputerIdentity | null): void
  releaseAllMoveDestinations(reason: string): void
  /** Watches the moves again that were under way. */
  resumeMoveWatching(): Promise<void>

  // About chats.

  /** Marks the messages that the application sent by itself; never fails. */
  markAutomaticRows(chatId: string, rows: ChatRow[]): Promise<ChatRow[]>
  /** Whether a restore recorded the chat as read-only history; fails while that can't be told. */
  isRecordedHistoryVolume(chatId: string): boolean
  /** Shows the replies of a chat that has moved as the chat shows its own. */
  watchDestination(place: WatchedPlace): DestinationWatch
  /** What a companion may use where no reply of this application lends it tools. */
  toolsToLend(agentId: string, chatId: string, isUnattended: boolean): Promise<ClientTool[]>
  chatModeHelpers: ChatModeHelpers
}
