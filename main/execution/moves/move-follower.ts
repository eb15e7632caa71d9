// Finds out how far one move has come: by its receipt, and where there is none to be read, by who has the conversation.
import type { CloudLink } from '../../live/cloud-link.ts'
import type { Clock } from '../../system/clock.ts'
import { FRESH_SNAPSHOT_MS, harnessConnection, isFreshSnapshot, isQuiet, soleStatus } from '../owner/owner-evidence.ts'
import { readRuntimeStatus } from '../owner/ownership.ts'
import { type MoveChange, type MoveRecord, scopeOfMove } from './move-records.ts'
import { PHASE_FOR_STATUS, readNativeTeleportStatus } from './teleports.ts'

const STATUS_EVERY_MS = 30_000
const IDLE_APART_MS = 120_000

export class MoveFollower {
  readonly #link: CloudLink
  readonly #clock: Clock
  /** When a receipt was last read, or the status last asked for. */
  #heardAt: number
  /** Since when the conversation is seen idle, and not at the target. */
  #idleSince: number | null = null

  constructor(link: CloudLink, clock: Clock) {
    this.#link = link
    this.#clock = clock
    this.#heardAt = clock.now()
  }

  /** Null when nothing was learned. Only reads: a move is never asked for again by itself. */
  async look(record: MoveRecord): Promise<MoveChange | null> {
    const receipt = await this.#readReceipt(record)
    if (!receipt && this.#clock.now() - this.#heardAt < STATUS_EVERY_MS) return null
    this.#heardAt = this.#clock.now()
    if (!receipt) return this.#judgeByStatus(record)
    this.#idleSince = null
    return { phase: PHASE_FOR_STATUS[receipt.status], error: receipt.error }
  }

  async #readReceipt(record: MoveRecord) {
    const { teleportId: id, agentId, sourceConnectionId, targetConnectionId, targetDeviceId } = record
    if (!id || !sourceConnectionId) return null
    return readNativeTeleportStatus(this.#link, {
      id,
      agentId,
      conversationId: record.scopedConversationId,
      sourceConnectionId,
      targetConnectionId,
      targetDeviceId,
      targetConnectionName: record.placeName,
    })
  }

  async #judgeByStatus(record: MoveRecord): Promise<MoveChange | null> {
    const scope = scopeOfMove(record)
    const reply = await readRuntimeStatus(this.#link, scope)
    const now = this.#clock.now()
    const entry = isFreshSnapshot(reply, now, FRESH_SNAPSHOT_MS) ? soleStatus(reply, scope) : null
    if (entry && harnessConnection(entry) === record.targetConnectionId) return { phase: 'connecting' }
    this.#idleSince = entry && isQuiet(entry) ? (this.#idleSince ?? now) : null
    const isOver = this.#idleSince !== null && now - this.#idleSince >= IDLE_APART_MS
    return isOver ? { phase: 'failed', error: 'Letta never confirmed this move.' } : null
  }
}
