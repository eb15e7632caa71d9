// A chat that has moved is followed at its destination, and a message that was handed over is followed where it is
// answered: so the replies, their approvals and Stop are still here.
import type { DeviceStatus, PermissionAnswer, PermissionCallback, RuntimeScope } from '#letta-client'
import { describeError } from '../../../bridge/describe-error.ts'
import { runtimeScope } from '../../live/runtime-scope.ts'
import type { DestinationWatch, Turn } from '../../live/turn.ts'
import { helperAwareWebSocket } from '../../runtime/helper-aware-socket.ts'
import { every } from '../../system/every.ts'
import { accountCheck, currentAccount } from '../account.ts'
import { executionClient } from '../computers/registry.ts'
import type { ExecutionBase } from '../execution-base.ts'
import type { MoveChange, MoveRecord } from '../moves/move-records.ts'
import type { Moves } from '../moves/moves.ts'
import {
  harnessConnection,
  harnessName,
  isReplying,
  isSandbox,
  type RuntimeStatusReply,
  soleStatus,
  waitsForPermission,
} from '../owner/owner-evidence.ts'
import { CLOUD_PLACE_ID } from '../places/place-ids.ts'
import { DestinationAttachment, type Target } from './attachment.ts'

const ACCOUNT_CHANGED =
  'The Letta account changed while Tallowmere was attaching, so it is not watching the destination.'
const MOVED_AGAIN = "This conversation's destination changed while Tallowmere was attaching, so it is not watching it."
const MOVED_ON = 'This conversation moved on to another computer.'
const STOPPED_WATCHING = 'Tallowmere stopped watching this conversation.'
const NOT_TAKEN_OVER = 'Tallowmere could not take over watching this conversation, so it did not answer for you.'

/** The next reply of a busy chat is heard by the same session. */
const LINGERS_MS = 2000

const deny = (message: string): PermissionAnswer => ({ behavior: 'deny', message, interrupt: true })

type Room = ExecutionBase & { moves: Moves; getConversationExecution(chatId: string): Promise<unknown> }

interface Place {
  connectionId: string
  name: string | undefined
  isSandbox: boolean
}

/** Where a chat is watched, and for whom. */
interface Destination extends Target {
  isSandbox: boolean
  /** For how long: until a message that was handed over has ended, or while a reply runs. A moved chat is watched for good. */
  lasts?: 'delivery' | 'reply'
  /** Whether the chat is still looked for there. */
  isWanted(): boolean
  /** How it goes with the watching. */
  tell(change: MoveChange): void
  /** The destination says under which connection it has the chat. */
  located(watch: DestinationWatch, connectionId: string): void
  left(): void
}

interface Watched {
  destination: Destination
  watch: DestinationWatch
  attachment: DestinationAttachment
}

export class Destinations {
  readonly #execution: Room
  /** By chat. */
  readonly #watched = new Map<string, Watched>()
  /** Those that wait for their destination's first answer. */
  readonly #attaching = new Set<DestinationAttachment>()
  /** Those to which a watch is on its way. */
  readonly #awaited = new Set<Destination>()

  constructor(execution: Room) {
    this.#execution = execution
  }

  /** Never fails: what goes wrong is why the move is "unobserved". */
  adoptMoveDestination(move: MoveRecord): Promise<void> {
    const { moves } = this.#execution
    return this.#attach({
      ...move,
      isSandbox: move.placeId === CLOUD_PLACE_ID,
      isWanted: () => moves.latestOf(move) !== null,
      tell: change => moves.advance(move, change),
      located: (...seen) => this.#observe(move, ...seen),
      left: () => moves.releaseLease(move),
    })
  }

  /**
   * Takes in what the service has just said of a chat. Whoever hands a message over can allow and stop what comes of it, so
   * its destination is watched until the message has ended. A place that waits for a permission is watched, too, when no
   * reply of this application asks for it: whoever began that reply may be gone.
   */
  follow(chatId: string, reply: RuntimeStatusReply, scope: RuntimeScope): void {
    const pending = () => this.#execution.states.getExecutionState(chatId).pendingDelivery
    const messageId = pending()?.clientMessageId
    const entry = soleStatus(reply, scope)
    const connectionId = entry && harnessConnection(entry)
    if (!messageId) this.leaveDelivery(chatId)
    if (!entry || !connectionId) return
    const place = { connectionId, name: harnessName(entry), isSandbox: isSandbox(entry) }
    if (messageId) {
      this.#reach(chatId, scope, place, 'delivery', () => pending()?.clientMessageId === messageId)
    } else if (waitsForPermission(entry) || (isReplying(entry) && this.#wasSentTo(chatId, connectionId))) {
      // Also one that goes on there though its line was lost, or this application has ended since.
      this.#reachQuestion(chatId, scope, place)
    }
  }

  /** The chat's last message. */
  #wasSentTo(chatId: string, connectionId: string): boolean {
    const { provenance, selectedConnectionId } = this.#execution.states.getExecutionState(chatId)
    return provenance === 'selected' && selectedConnectionId === connectionId
  }

  /** For a reply of this application at another place that leaves a question open: it is put to the person again at once. */
  goOnWith({ conversationId: chatId, executionConnectionId: connectionId }: Turn): void {
    const { live, states } = this.#execution
    const agentId = live.agentIdFor(chatId)
    if (!agentId || !connectionId) return
    const { observed } = states.getExecutionState(chatId)
    const known = observed?.connectionId === connectionId ? observed : undefined
    const place = { connectionId, name: known?.name, isSandbox: known?.kind === 'cloud' }
    this.#reachQuestion(chatId, runtimeScope(chatId, agentId), place)
  }

  #reachQuestion(chatId: string, scope: RuntimeScope, place: Place): void {
    const { turns } = this.#execution.live
    const isAskedHere = () => turns.get(chatId)?.handoffBlocked === false
    if (!isAskedHere()) this.#reach(chatId, scope, place, 'reply', () => !isAskedHere())
  }

  #reach(
    chatId: string,
    scope: RuntimeScope,
    { connectionId, name = 'The destination', isSandbox }: Place,
    lasts: 'delivery' | 'reply',
    isWanted: () => boolean,
  ): void {
    const { live, moves } = this.#execution
    const isWatched = () => live.destinationWatch(chatId)?.connectionId === connectionId
    const isAwaited = [...this.#awaited].some(({ conversationId }) => conversationId === chatId)
    if (!connectionId.startsWith('conn-') || isWatched() || isAwaited) return
    void this.#attach({
      conversationId: chatId,
      agentId: scope.agent_id,
      scopedConversationId: scope.conversation_id,
      targetConnectionId: connectionId,
      placeName: name,
      isSandbox,
      lasts,
      isWanted: () => !isWatched() && isWanted(),
      tell: ({ phase }) => phase === 'attached' && moves.replyBegan(chatId, connectionId),
      located: () => {},
      left: () => {},
    })
  }

  /** The message that was handed over has ended. */
  leaveDelivery(chatId: string): void {
    const watched = this.#watched.get(chatId)
    if (watched?.destination.lasts === 'delivery') this.#release(watched, STOPPED_WATCHING)
  }

  /** What the chat does next is somebody's who asks for it, or is found again. */
  #leaveWhenIdle(watched: Watched): void {
    const { live } = this.#execution
    const { conversationId: chatId } = watched.destination
    const stop = every(live.clock, LINGERS_MS, () => {
      const isWatched = this.#watched.get(chatId) === watched
      if (isWatched && watched.watch.running) return
      stop()
      if (!isWatched) return
      this.#release(watched, STOPPED_WATCHING)
      // Its helpers are heard in another way from now on.
      this.#execution.getConversationExecution(chatId).catch(() => {})
    })
  }

  /** Never fails. */
  async #attach(destination: Destination): Promise<void> {
    const { live } = this.#execution
    const { conversationId: chatId } = destination
    const sameAccount = accountCheck(live)
    const { promise: registered, resolve: register } = Promise.withResolvers<DestinationWatch | null>()
    const onApproval: PermissionCallback = async (...asked) => {
      const watch = await registered
      if (!watch) return deny(NOT_TAKEN_OVER)
      return watch.ask(...asked).catch(() => deny('Tallowmere could not ask about this tool.'))
    }
    const assertWanted = () => {
      if (!sameAccount()) throw new Error(ACCOUNT_CHANGED)
      if (!destination.isWanted()) throw new Error(MOVED_AGAIN)
    }
    let attachment: DestinationAttachment | undefined
    this.#awaited.add(destination)
    try {
      attachment = new DestinationAttachment(
        await executionClient(live),
        helperAwareWebSocket(live.helpers),
        destination,
        onApproval,
      )
      this.#attaching.add(attachment)
      assertWanted()
      await attachment.ready()
      assertWanted()
      const watched = this.#register(destination, attachment)
      register(watched.watch)
      await this.#recoverApprovals(watched)
      if (destination.lasts === 'reply') this.#leaveWhenIdle(watched)
    } catch (error) {
      attachment?.close()
      register(null)
      const reason = sameAccount() ? describeError(error) : ACCOUNT_CHANGED
      console.warn(
        `[teleport] ${chatId}: ${destination.lasts ? 'runs elsewhere' : 'moved'}, but could not be attached to: ${reason}`,
      )
      // After a disconnect the next connection takes the move up, and may have done so already.
      if (!sameAccount()) return
      if (destination.isWanted()) this.leaveEarlier(destination)
      destination.tell({ phase: 'unobserved', error: reason })
    } finally {
      this.#awaited.delete(destination)
      if (attachment) this.#attaching.delete(attachment)
    }
  }

  /** The chat has arrived somewhere else: Stop would no longer reach it through the watch of an earlier place. */
  leaveEarlier({ conversationId, targetConnectionId }: Target): void {
    const earlier = this.#watched.get(conversationId)
    if (earlier && earlier.destination.targetConnectionId !== targetConnectionId) this.#release(earlier, MOVED_ON)
  }

  endAll(reason: string): void {
    for (const attachment of this.#attaching) attachment.close()
    for (const watched of [...this.#watched.values()]) this.#end(watched, reason)
  }

  #register(destination: Destination, attachment: DestinationAttachment): Watched {
    const { live } = this.#execution
    const { conversationId: chatId, placeName, targetConnectionId: connectionId } = destination
    const watch = live.higherRooms.watchDestination({
      conversationId: chatId,
      connectionId,
      account: currentAccount(live),
      isOurs() {
        const turn = live.turns.get(chatId)
        return turn?.executionConnectionId === connectionId && !turn.handoffBlocked
      },
      isForChannel: () => false,
      requestStop: () => attachment.requestStop(),
      abandonUnconfirmedStop: () =>
        this.#end(
          watched,
          `${placeName} did not confirm that it stopped, so Tallowmere is no longer watching it. The work may still be running there — stop it there, or in Letta.`,
        ),
    })
    const watched = { destination, watch, attachment }
    const earlier = this.#watched.get(chatId)
    if (earlier) this.#release(earlier, MOVED_ON)
    this.#watched.set(chatId, watched)
    live.destinationWatches.set(chatId, watch)
    // Its helpers are heard through this session from now on.
    live.stopRemoteHelperObserver(chatId)
    // A reply whose line was lost is found again.
    const lost = live.turns.get(chatId)
    const isLost = lost?.handoffBlocked && !lost.submissionUnknown
    if (isLost && this.#wasSentTo(chatId, connectionId)) this.#execution.letGo(lost)
    destination.tell({ phase: 'attached' })
    this.#execution.announce(chatId)
    void attachment.forward({
      onMessage: message => watch.take(message),
      onDeviceStatus: ({ current_connection_id: id }: DeviceStatus) => id && destination.located(watch, id),
      onEnded: reason => this.#end(watched, reason ?? 'Tallowmere stopped hearing from the destination.'),
    })
    return watched
  }

  async #recoverApprovals({ destination, watch, attachment }: Watched): Promise<void> {
    const { recovered, pendingApproval, unsupported, detail } = await attachment.recoverApprovals()
    if (recovered || pendingApproval) watch.beginTurn()
    if (!unsupported || destination.isSandbox) return
    const more = detail ? `: ${detail}` : ''
    console.warn(`[teleport] ${destination.conversationId}: the destination cannot replay a held approval${more}`)
  }

  #observe(move: MoveRecord, watch: DestinationWatch, connection_id: string): void {
    const { live, states, moves } = this.#execution
    const { conversationId: chatId, scopedConversationId: conversation_id } = move
    // It answers an observer also when the chat has long left it.
    const isThere = move.phase === 'connecting' || watch.running
    if (!isThere || !connection_id.startsWith('conn-') || live.destinationWatch(chatId) !== watch) return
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
    const { destination } = watched
    if (this.#watched.get(destination.conversationId) !== watched) return
    this.#release(watched, STOPPED_WATCHING, reason)
    destination.tell({ phase: 'unobserved', error: reason })
    this.#execution.announce(destination.conversationId)
  }

  /** The session is closed first: what waits for the person there stays open for whoever watches next. */
  #release({ destination, watch, attachment }: Watched, denial: string, error?: string): void {
    const { conversationId: chatId } = destination
    attachment.close()
    this.#watched.delete(chatId)
    this.#execution.live.destinationWatches.delete(chatId)
    destination.left()
    watch.release(denial, error)
  }
}
