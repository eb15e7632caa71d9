/*
 * Checks chat states that come back from storage before they are used as typed records.
 * readStoredStates tests each entry against one schema built from the smaller ones, and
 * isExecutionTarget applies the target part alone.
 */
import { z } from 'zod'
import type { ExecutionState } from '../../bridge/records/execution.ts'
import { isRecord } from '../../ground/is-record.ts'

/**
 * Trims only for the test; the value keeps its spaces.
 */
export const nonBlank = z.string().refine(value => value.trim() !== '')
const finite = z.number()

const target = z.union([
  z.looseObject({ kind: z.enum(['follow-owner', 'default', 'desktop', 'desktop-listener', 'cloud']) }),
  z.looseObject({ kind: z.literal('computer'), deviceId: nonBlank, name: nonBlank }),
])

/**
 * Loose objects let unknown keys pass, so an entry with additional fields isn't dropped for them.
 */
const storedState = z.looseObject({
  selected: target,
  pendingDelivery: z
    .looseObject({
      agentId: nonBlank,
      conversationId: nonBlank,
      clientMessageId: nonBlank,
      superRunId: nonBlank.optional(),
      workflowId: nonBlank.optional(),
    })
    .optional(),
  provenance: z.enum(['desktop', 'owner', 'selected']).optional(),
  selectedConnectionId: nonBlank.optional(),
  desktopConnectionId: nonBlank.optional(),
  moveFrom: z.looseObject({ connectionId: nonBlank.nullable() }).optional(),
  status: z.enum(['unknown', 'confirmed', 'blocked']),
  revision: z.int(),
  observed: z.looseObject({ kind: z.enum(['desktop', 'cloud', 'computer']), observedAt: finite }).nullable(),
})

export const isExecutionTarget = (value: unknown) => target.safeParse(value).success

/** What was stored of each chat; an entry that isn't whole is left out. */
export function readStoredStates(stored: unknown): [string, ExecutionState][] {
  // Anything but a record gives an empty list.
  if (!isRecord(stored)) return []
  // One bad entry doesn't cost the others. The stored objects themselves are returned, not the
  // parsed results.
  return Object.entries(stored as Record<string, ExecutionState>).filter(
    ([chatId, state]) => chatId !== '' && storedState.safeParse(state).success,
  )
}
