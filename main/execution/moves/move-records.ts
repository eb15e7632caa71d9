// The latest move of each chat, kept in the settings for each revision of the connection.
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import type { RuntimeScope } from '#letta-client'
import { describeError } from '../../../bridge/describe-error.ts'
import type { Settings } from '../../settings/settings-store.ts'
import type { Clock } from '../../system/clock.ts'
import { computerPlaceId } from '../places/place-ids.ts'
import { nonBlank } from '../stored-states.ts'
import { assumedLocation, moveSettled, PHASES } from './move-phases.ts'
import { PHASE_FOR_STATUS, type TeleportReceipt } from './teleports.ts'

const moveRecord = z
  .object({
    conversationId: nonBlank,
    agentId: nonBlank,
    /** The chat as the service names it. */
    scopedConversationId: nonBlank,
    initiatedBy: z.enum(['tallowmere', 'agent']),
    /** Goes with every request for this move; empty for a companion's own. */
    idempotencyKey: z.string(),
    targetConnectionId: nonBlank,
    targetDeviceId: nonBlank,
    sourceConnectionId: nonBlank.nullable(),
    placeId: nonBlank,
    placeName: nonBlank,
    /** The receipt's id, once the service has answered. */
    teleportId: nonBlank.nullable(),
    phase: z.enum(PHASES),
    location: z.enum(['source', 'destination', 'unknown']),
    error: nonBlank.optional(),
    startedAt: z.number(),
    leftBehind: z.literal(true).optional().catch(undefined),
  })
  .refine(record => (record.initiatedBy === 'agent' ? record.teleportId : record.idempotencyKey.trim()))

export type MoveRecord = Readonly<z.output<typeof moveRecord>>

export type MoveChange = Pick<MoveRecord, 'phase'> &
  Partial<Pick<MoveRecord, 'teleportId' | 'sourceConnectionId' | 'placeName' | 'leftBehind'>> & {
    error?: string | null
  }

type NewMove = Pick<MoveRecord, 'placeId' | 'placeName' | 'targetConnectionId' | 'targetDeviceId'>

/** Tells a move from the earlier and later ones of its chat. */
export const moveKey = (record: MoveRecord) => record.idempotencyKey || record.teleportId!

export const scopeOfMove = (record: MoveRecord): RuntimeScope => ({
  agent_id: record.agentId,
  conversation_id: record.scopedConversationId,
})

/** A record is replaced, never changed: one that is held over a wait stays what it was. */
export class MoveRecords {
  readonly #settings: Settings
  readonly #clock: Clock
  #scope = ''
  #records: ReadonlyMap<string, MoveRecord> = new Map()
  #isUnreadable = false
  #revision = 0

  constructor(settings: Settings, clock: Clock) {
    this.#settings = settings
    this.#clock = clock
  }

  /** Rises with every change of any record. */
  get revision(): number {
    return this.#revision
  }

  getMoveRecord(chatId: string): MoveRecord | null {
    return this.#current().get(chatId) ?? null
  }

  listMoveRecords(): MoveRecord[] {
    return [...this.#current().values()]
  }

  /** The move to this place that is under way already; null when a new one may begin. Refuses anything else. */
  moveUnderWay(chatId: string, placeId: string): MoveRecord | null {
    const known = this.getMoveRecord(chatId)
    if (this.#isUnreadable) {
      throw new Error(
        "Tallowmere couldn't read its record of moves, so it won't start one: a move it can't remember could be started twice.",
      )
    }
    if (!known || moveSettled(known.phase)) return null
    if (known.placeId === placeId) return known
    throw new Error(
      `This conversation is already moving to ${known.placeName}. Wait for that to finish before moving it somewhere else.`,
    )
  }

  /** Saved before the service is asked. When that fails, nothing has changed. */
  beginMove(chatId: string, scope: RuntimeScope, move: NewMove): MoveRecord {
    const record: MoveRecord = {
      conversationId: chatId,
      agentId: scope.agent_id,
      scopedConversationId: scope.conversation_id,
      initiatedBy: 'tallowmere',
      idempotencyKey: randomUUID(),
      ...move,
      sourceConnectionId: null,
      teleportId: null,
      phase: 'requested',
      location: 'unknown',
      startedAt: this.#clock.now(),
    }
    const next = new Map(this.#current()).set(chatId, record)
    this.#settings.saveConversationMoves(this.#scope, Object.fromEntries(next))
    this.#records = next
    this.#revision += 1
    return record
  }

  /** A move that the companion made itself. One of the person's that is under way stands. */
  recordObservedMove(chatId: string, receipt: TeleportReceipt): MoveRecord {
    const known = this.getMoveRecord(chatId)
    if (known?.initiatedBy === 'tallowmere' && !moveSettled(known.phase)) return known
    const phase = receipt.status === 'completed' ? 'unobserved' : PHASE_FOR_STATUS[receipt.status]
    return this.#put({
      conversationId: chatId,
      agentId: receipt.agentId,
      scopedConversationId: receipt.conversationId,
      initiatedBy: 'agent',
      idempotencyKey: '',
      targetConnectionId: receipt.targetConnectionId,
      targetDeviceId: receipt.targetDeviceId,
      sourceConnectionId: receipt.sourceConnectionId,
      placeId: computerPlaceId(receipt.targetDeviceId),
      placeName: receipt.targetConnectionName,
      teleportId: receipt.id,
      phase,
      location: assumedLocation(phase),
      ...(receipt.error?.trim() && { error: receipt.error }),
      startedAt: known?.teleportId === receipt.id ? known.startedAt : this.#clock.now(),
    })
  }

  /** An earlier error stays through phases that bring none. */
  advanceMove(record: MoveRecord, { error, ...change }: MoveChange): MoveRecord {
    return this.#put({ ...record, ...change, location: assumedLocation(change.phase), ...(error?.trim() && { error }) })
  }

  /** What has happened stands, saved or not. Stored moves that couldn't be read aren't written over. */
  #put(record: MoveRecord): MoveRecord {
    this.#records = new Map(this.#current()).set(record.conversationId, record)
    this.#revision += 1
    try {
      if (!this.#isUnreadable) this.#settings.saveConversationMoves(this.#scope, Object.fromEntries(this.#records))
    } catch (error) {
      console.warn(`[teleport] a move update could not be saved: ${describeError(error)}`)
    }
    return record
  }

  /** The records of the connection as it is set now. */
  #current(): ReadonlyMap<string, MoveRecord> {
    const scope = this.#settings.getSettings().connectionRevision || 'initial'
    if (scope === this.#scope) return this.#records
    this.#scope = scope
    try {
      const stored = Object.entries(this.#settings.loadConversationMoves(scope))
      this.#records = new Map(stored.flatMap(([chatId, value]) => reopen(chatId, value)))
      this.#isUnreadable = false
    } catch {
      this.#records = new Map()
      this.#isUnreadable = true
    }
    return this.#records
  }
}

/** Nobody watches a destination that was watched before; an entry that isn't whole is left out. */
function reopen(chatId: string, stored: unknown): [string, MoveRecord][] {
  const record = moveRecord.safeParse(stored).data
  if (!record || chatId === '') return []
  const wasWatched = record.phase === 'attached' || record.phase === 'connecting'
  return [[chatId, wasWatched ? { ...record, phase: 'unobserved', location: 'destination' } : record]]
}
