// A chat that has moved is followed at its destination, so that its replies, its approvals and Stop are still here.
import type { DeviceStatus, PermissionAnswer, PermissionCallback } from '#letta-client'
import { describeError } from '../../../bridge/describe-error.ts'
import type { DestinationWatch } from '../../live/turn.ts'
import { helperAwareWebSocket } from '../../runtime/helper-aware-socket.ts'
import { accountCheck, currentAccount } from '../account.ts'
import { executionClient } from '../computers/registry.ts'
import type { ExecutionBase } from '../execution-base.ts'
import { type MoveRecord, moveKey } from '../moves/move-records.ts'
import type { Moves } from '../moves/moves.ts'
import { CLOUD_PLACE_ID } from '../places/place-ids.ts'
import { DestinationAttachment } from './attachment.ts'

const ACCOUNT_CHANGED =
  'The Letta account changed while Tallowmere was attaching, so it is not watching the destination.'
const MOVED_AGAIN = "This conversation's destination changed while Tallowmere was attaching, so it is not watching it."
const MOVED_ON = 'This conversation moved on to another computer.'
const NOT_TAKEN_OVER = 'Tallowmere could not take over watching this conversation, so it did not answer for you.'

const deny = (message: string): PermissionAnswer => ({ behavior: 'deny', message, interrupt: true })

type Room = ExecutionBase & { moves: Moves }

interface Watched {
  move: MoveRecord
  watch: DestinationWatch
  attachment: DestinationAttachment
}

export class Destinations {
  readonly #execution: Room
  /** By chat. */
  readonly #watched = new Map<string, Watched>()
  /** Those that wait for their destination's first answer. */
  readonly #attaching = new Set<DestinationAttachment>()

  constructor(execution: Room) {
    this.#execution = execution
  }

  /** Never fails: what goes wrong is why the move is "unobserved". */
  async adoptMoveDestination(move: MoveRecord): Promise<void> {
    const { live, moves } = this.#execution
    const { conversationId: chatId } = move
    const sameAccount = accountCheck(live)
    const { promise: registered, resolve: register } = Promise.withResolvers<DestinationWatch | null>()
    const onApproval: PermissionCallback = async (...asked) => {
      const watch = await registered
      if (!watch) return deny(NOT_TAKEN_OVER)
      return watch.ask(...asked).catch(() => deny('Tallowmere could not ask about this tool.'))
    }
    const assertWanted = () => {
      if (!sameAccount()) throw new Error(ACCOUNT_CHANGED)
      if (!moves.latestOf(move)) throw new Error(MOVED_AGAIN)
    }
    let attachment: DestinationAttachment | undefined
    try {
      attachment = new DestinationAttachment(
        await executionClient(live),
        helperAwareWebSocket(live.helpers),
        move,
        onApproval,
      )
      this.#attaching.add(attachment)
      assertWanted()
      await attachment.ready()
      assertWanted()
      const watched = this.#register(move, attachment)
      register(watched.watch)
      await this.#recoverApprovals(watched)
    } catch (error) {
      attachment?.close()
      register(null)
      const reason = sameAccount() ? describeError(error) : ACCOUNT_CHANGED
      console.warn(`[teleport] ${chatId}: moved, but could not be attached to: ${reason}`)
      // After a disconnect the next connection takes the move up, and may have done so already.
      if (!sameAccount()) return
      if (moves.latestOf(move)) this.leaveEarlier(move)
      moves.advance(move, { phase: 'unobserved', error: reason })
    } finally {
      if (attachment) this.#attaching.delete(attachment)
    }
  }

  /** The chat has arrived somewhere else: Stop would no longer reach it through the watch of an earlier move. */
  leaveEarlier(move: MoveRecord): void {
    const earlier = this.#watched.get(move.conversationId)
    if (earlier && moveKey(earlier.move) !== moveKey(move)) this.#release(earlier, MOVED_ON)
  }

  endAll(reason: string): void {
    for (const attachment of this.#attaching) attachment.close()
    for (const watched of [...this.#watched.values()]) this.#end(watched, reason)
  }

  #register(move: MoveRecord, attachment: DestinationAttachment): Watched {
    const { live, moves } = this.#execution
    const { conversationId: chatId, placeName } = move
    const watch = live.higherRooms.watchDestination({
      conversationId: chatId,
      connectionId: move.targetConnectionId,
      account: currentAccount(live),
      isOurs() {
        const turn = live.turns.get(chatId)
        return turn?.executionConnectionId === move.targetConnectionId && !turn.handoffBlocked
      },
      isForChannel: () => false,
      requestStop: () => attachment.requestStop(),
      abandonUnconfirmedStop: () =>
        this.#end(
          watched,
          `${placeName} did not confirm that it stopped, so Tallowmere is no longer watching it. The work may still be running there — stop it there, or in Letta.`,
        ),
    })
    const watched = { move, watch, attachment }
    const earlier = this.#watched.get(chatId)
    if (earlier) this.#release(earlier, MOVED_ON)
    this.#watched.set(chatId, watched)
    live.destinationWatches.set(chatId, watch)
    // Its helpers are heard through this session from now on.
    live.stopRemoteHelperObserver(chatId)
    moves.advance(move, { phase: 'attached' })
    void attachment.forward({
      onMessage: message => watch.take(message),
      onDeviceStatus: status => this.#observe(watched, status),
      onEnded: reason => this.#end(watched, reason ?? 'Tallowmere stopped hearing from the destination.'),
    })
    return watched
  }

  async #recoverApprovals({ move, watch, attachment }: Watched): Promise<void> {
    const { recovered, pendingApproval, unsupported, detail } = await attachment.recoverApprovals()
    if (recovered || pendingApproval) watch.beginTurn()
    if (!unsupported || move.placeId === CLOUD_PLACE_ID) return
    const more = detail ? `: ${detail}` : ''
    console.warn(`[teleport] ${move.conversationId}: the destination cannot replay a held approval${more}`)
  }

  /** The destination says under which connection it has the chat. */
  #observe({ move, watch }: Watched, { current_connection_id: connection_id }: DeviceStatus): void {
    const { live, states, moves } = this.#execution
    const { conversationId: chatId, scopedConversationId: conversation_id } = move
    // It answers an observer also when the chat has long left it.
    const isThere = move.phase === 'connecting' || watch.running
    if (!isThere || !connection_id?.startsWith('conn-') || live.destinationWatch(chatId) !== watch) return
    const active_harness = {
      connection_id,
      managed_sandbox: move.placeId === CLOUD_PLACE_ID,
      device_id: move.targetDeviceId,
      connection_name: move.placeName,
    }
    try {
      const statuses = [{ conversation_id, last_activity_at: live.clock.now(), active_harness }]
      states.observeExecution(chatId, { statuses }, conversation_id)
      moves.publish(chatId)
    } catch (error) {
      console.warn(`[teleport] ${chatId}: its new place could not be saved: ${describeError(error)}`)
    }
  }

  #end(watched: Watched, reason: string): void {
    const { move, watch } = watched
    if (this.#watched.get(move.conversationId) !== watched) return
    this.#release(watched, 'Tallowmere stopped watching this conversation.', reason)
    this.#execution.moves.advance(move, { phase: 'unobserved', error: reason })
    this.#execution.announce(watch.conversationId)
  }

  /** The session is closed first: what waits for the person there stays open for whoever watches next. */
  #release({ move, watch, attachment }: Watched, denial: string, error?: string): void {
    const { live, moves } = this.#execution
    attachment.close()
    this.#watched.delete(move.conversationId)
    live.destinationWatches.delete(move.conversationId)
    moves.releaseLease(move)
    watch.release(denial, error)
  }
}
