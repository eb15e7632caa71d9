// The moves of chats from the request until they have landed, and what each keeps alive meanwhile: a poll, a lease.
import { describeError } from '../../../bridge/describe-error.ts'
import type { MoveState } from '../../../bridge/records/execution.ts'
import { every } from '../../system/every.ts'
import { accountCheck } from '../account.ts'
import type { ExecutionBase } from '../execution-base.ts'
import { CLOUD_PLACE_ID, placeDeviceId, THIS_PC_PLACE_ID } from '../places/place-ids.ts'
import { MoveFollower } from './move-follower.ts'
import { assumedLocation, moveInFlight, moveSettled } from './move-phases.ts'
import { type MoveChange, type MoveRecord, MoveRecords, moveKey } from './move-records.ts'

const MOVE_POLL_MS = 2000
const MOVE_RESUME_MAX_AGE_MS = 24 * 60 * 60_000
const OBSERVATION_FRESH_MS = 30_000

interface Room extends ExecutionBase {
  /** Takes over where a move has landed. */
  destinations: { adoptMoveDestination(move: MoveRecord): Promise<void>; endAll(reason: string): void }
}

interface Poll {
  /** One look, or the one that is under way. Never fails. */
  look(): Promise<void>
  stop(): void
}

export class Moves {
  readonly records: MoveRecords
  readonly #execution: Room
  /** By chat. */
  readonly #polls = new Map<string, Poll>()
  /** What ends the lease of a sandbox, by the move that went there. */
  readonly #leases = new Map<string, () => void>()

  constructor(execution: Room) {
    this.#execution = execution
    this.records = new MoveRecords(execution.live.settings, execution.live.clock)
  }

  /** The chat's move as the window is shown it. */
  current(chatId: string): MoveState | null {
    const record = this.records.getMoveRecord(chatId)
    if (!record) return null
    const { teleportId: moveId, placeId: id, placeName: name, phase, error, leftBehind } = record
    return {
      conversationId: chatId,
      moveId,
      place: { id, name },
      phase,
      location: this.#locationOf(record),
      ...(error && { error }),
      ...(leftBehind && { leftBehind }),
      revision: this.records.revision,
    }
  }

  /** With each phase Stop reaches something else. */
  publish(chatId: string): void {
    const state = this.current(chatId)
    if (state) this.#execution.live.emit({ type: 'conversation.move', state })
    this.#execution.announce(chatId)
  }

  /** The record of this very move as it stands now; null when another one has taken its place. */
  latestOf(move: MoveRecord): MoveRecord | null {
    const record = this.records.getMoveRecord(move.conversationId)
    return record && moveKey(record) === moveKey(move) ? record : null
  }

  /** Does nothing to a later move of the chat. */
  advance(move: MoveRecord, change: MoveChange): void {
    const { conversationId: chatId } = move
    if (change.phase === 'failed' || change.phase === 'unobserved') this.releaseLease(move)
    const before = this.latestOf(move)
    if (!before) return
    const record = this.records.advanceMove(before, change)
    if (record.phase === 'connecting' && moveInFlight(before.phase)) this.#recordConsent(record)
    if (moveSettled(record.phase)) this.#stopWatching(chatId)
    const turn = this.#execution.live.turns.get(chatId)
    if (turn && record.phase === 'failed') turn.nativeTeleportPending = false
    this.publish(chatId)
  }

  /** The chat goes on without its last move, whose troubles are then no news to the person any more. */
  leaveBehind(chatId: string): void {
    const record = this.records.getMoveRecord(chatId)
    if (!record || record.leftBehind || !moveSettled(record.phase)) return
    this.records.advanceMove(record, { phase: record.phase, leftBehind: true })
    this.#execution.live.emit({ type: 'conversation.move', state: this.current(chatId)! })
  }

  /** A reply of this application has begun under this connection. */
  replyBegan(chatId: string, connectionId: string | undefined): void {
    const record = this.records.getMoveRecord(chatId)
    const isFollowed = record?.phase === 'attached' && record.targetConnectionId === connectionId
    // A queued message may start the moment that a move has failed, before anybody has read why.
    if (record?.phase !== 'failed' && !isFollowed) this.leaveBehind(chatId)
  }

  holdLease(move: MoveRecord, release: () => void): void {
    this.#leases.set(moveKey(move), release)
  }

  releaseLease(move: MoveRecord): void {
    this.#leases.get(moveKey(move))?.()
    this.#leases.delete(moveKey(move))
  }

  /** Follows the move until it has failed, or has landed and is attached to. */
  watchMove(move: MoveRecord): void {
    const { live, destinations } = this.#execution
    const { conversationId: chatId } = move
    const link = live.connection.cloudLink
    if (!link) return
    this.#stopWatching(chatId)
    const sameAccount = accountCheck(live)
    const follower = new MoveFollower(link, live.clock)
    const isWanted = () => this.#polls.get(chatId) === poll

    const step = async () => {
      const before = sameAccount() ? this.latestOf(move) : null
      const change = before && moveInFlight(before.phase) ? await follower.look(before) : null
      if (!isWanted()) return
      if (!sameAccount() || !this.latestOf(move)) {
        this.#stopWatching(chatId)
        this.releaseLease(move)
        return
      }
      if (change && before === this.latestOf(move) && isNews(before, change)) this.advance(move, change)
      const record = this.latestOf(move)
      if (record?.phase !== 'connecting') return
      this.#stopWatching(chatId)
      await destinations.adoptMoveDestination(record)
    }
    let looking: Promise<void> | null = null
    const look = () =>
      (looking ??= step()
        .catch(() => {})
        .finally(() => {
          looking = null
        }))
    const poll: Poll = { look, stop: every(live.clock, MOVE_POLL_MS, look) }
    this.#polls.set(chatId, poll)
  }

  /** Before a message leaves: a move that has landed since the last look decides where it goes. */
  async catchUp(chatId: string): Promise<void> {
    await this.#polls.get(chatId)?.look()
  }

  /** After a connect. */
  async resumeMoveWatching(): Promise<void> {
    const { live, destinations } = this.#execution
    if (!live.connection.cloudLink) return
    const sameAccount = accountCheck(live)
    const records = this.records.listMoveRecords()
    for (const record of records) if (!moveSettled(record.phase)) this.watchMove(record)
    for (const record of records) {
      if (!sameAccount()) return
      const isRecent = live.clock.now() - record.startedAt <= MOVE_RESUME_MAX_AGE_MS
      const isUnwatched = this.latestOf(record)?.phase === 'unobserved' && !live.destinationWatch(record.conversationId)
      if (isRecent && isUnwatched) await destinations.adoptMoveDestination(record)
    }
  }

  /** At a disconnect. */
  releaseAllMoveDestinations(reason: string): void {
    for (const chatId of [...this.#polls.keys()]) this.#stopWatching(chatId)
    for (const release of this.#leases.values()) release()
    this.#leases.clear()
    this.#execution.destinations.endAll(reason)
  }

  #stopWatching(chatId: string): void {
    this.#polls.get(chatId)?.stop()
    this.#polls.delete(chatId)
  }

  /** The person who moved a chat wants its next replies there too. */
  #recordConsent({
    conversationId: chatId,
    initiatedBy,
    placeId,
    placeName: name,
    targetConnectionId,
  }: MoveRecord): void {
    const { states } = this.#execution
    if (initiatedBy !== 'tallowmere' || placeId === THIS_PC_PLACE_ID) return
    try {
      if (states.getExecutionState(chatId).pendingDelivery) return
      const isCloud = placeId === CLOUD_PLACE_ID
      states.selectExecution(
        chatId,
        isCloud ? { kind: 'cloud' } : { kind: 'computer', deviceId: placeDeviceId(placeId), name },
      )
      states.acknowledgeExecutionMove(chatId, targetConnectionId)
    } catch (error) {
      console.warn(`[teleport] ${chatId}: its new place could not be saved: ${describeError(error)}`)
    }
  }

  /** What was seen a moment ago counts for more than what the phase suggests. */
  #locationOf(record: MoveRecord): MoveState['location'] {
    const { live, states } = this.#execution
    const { observed } = states.getExecutionState(record.conversationId)
    if (observed && live.clock.now() - observed.observedAt <= OBSERVATION_FRESH_MS) {
      if (observed.connectionId === record.targetConnectionId) return 'destination'
      if (observed.connectionId === record.sourceConnectionId) return 'source'
    }
    return assumedLocation(record.phase)
  }
}

/** The same receipt is read many times; the settings aren't written, nor the menu reloaded, for each. */
const isNews = (record: MoveRecord | null, { phase, error }: MoveChange) =>
  phase !== record?.phase || (Boolean(error) && error !== record.error)
