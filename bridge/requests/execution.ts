/*
 * Covers where a chat's turns run: listing computers and places, reading or setting the target,
 * and moving a conversation. Setting takes a structured `target`, whereas moving takes just a
 * `placeId`, and its reply tells by `kind` which of two outcomes happened.
 */
import { z } from 'zod'
import type { ComputerStatus } from '../records/connection.ts'
import type { ExecutionTarget, ExecutionView, MoveState } from '../records/execution.ts'
import { read, request } from '../request.ts'
import { chatId, id, trimmed } from '../rules.ts'

/** A computer registered with the Ruror Oviva account. */
export interface ComputerSummary {
  deviceId: string
  name: string
  /** Only "online" can be used. */
  status: string
  workingDirectory?: string
}

export interface ExecutionPlace {
  id: string
  kind: 'follow' | 'app' | 'this-pc' | 'cloud' | 'computer'
  name: string
  online: boolean
  current: boolean
  selectedDestination?: true
  /** Why it can't be chosen now. */
  moveBlocked?: string
}

/**
 * Check `kind` before reading further: `execution` exists only on a destination reply and `move`
 * only on a moved one.
 */
export type MoveReply = { kind: 'destination'; execution: ExecutionView } | { kind: 'moved'; move: MoveState }

/**
 * The type parameter keeps the literal, so `place('cloud')` is typed with kind `'cloud'` and not
 * `string`, which the annotated union below needs.
 */
const place = <Kind extends string>(kind: Kind) => z.strictObject({ kind: z.literal(kind) })
const target: z.ZodType<ExecutionTarget, ExecutionTarget> = z.discriminatedUnion('kind', [
  place('follow-owner'),
  place('default'),
  place('desktop'),
  place('desktop-listener'),
  place('cloud'),
  z.strictObject({ kind: z.literal('computer'), deviceId: id, name: trimmed(1, 200) }),
])
const placeId = trimmed(1, 200)

export const executionRequests = {
  listExecutionComputers: request<ComputerSummary[]>().with(),
  /** Of this computer, as a place where Ruror Oviva may run turns. */
  getComputerStatus: read<ComputerStatus>().with(),
  getConversationExecution: request<ExecutionView>().with(chatId),
  setConversationExecution: request<ExecutionView>().with(chatId, target),
  listExecutionPlaces: request<ExecutionPlace[]>().with(chatId),
  moveConversation: request<MoveReply>().with(chatId, placeId),
}
