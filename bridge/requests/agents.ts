/*
 * Describes the requests that list, create, read, change and delete companions. An entry pairs
 * rules, which its `parse` runs over the arguments by position, with an answer type that only the
 * compiler sees. The input types are derived from the two object rules, so a changed rule changes
 * them too.
 */
import { z } from 'zod'
import type { AgentDetails, AgentSummary } from '../records/agents.ts'
import { read, request } from '../request.ts'
import { agentId, chatId, listOf, text, whole } from '../rules.ts'

/**
 * An unlisted key fails the request. A memory path is a bare file name: "MEMORY.md" and "notes.md"
 * pass, "Notes.md" and "a/b.md" don't.
 */
const newAgent = z.strictObject({
  name: text(200),
  model: text(300).optional(),
  systemPrompt: text(60_000).optional(),
  coreMemory: listOf(
    z.strictObject({
      label: z.string().regex(/^[a-z][a-z0-9_-]{0,63}$/),
      value: text(60_000),
      description: text(2000).optional(),
    }),
    20,
  ).optional(),
  memory: listOf(
    z.strictObject({ path: z.string().regex(/^(?:MEMORY|[a-z][a-z0-9-]{0,40})\.md$/), content: text(60_000) }),
    8,
  ).optional(),
})

/**
 * Any subset of the fields passes, even an empty object.
 */
const agentUpdate = z
  .strictObject({
    name: text(200),
    description: text(2000),
    model: text(300),
    system: text(200_000),
    contextWindowLimit: whole(4000, 10_000_000),
  })
  .partial()

export type NewAgent = z.output<typeof newAgent>
export type AgentUpdate = z.output<typeof agentUpdate>

/** The notice tells of a chosen model that it couldn't have. */
export type CreatedAgent = AgentSummary & { notice?: string }

const expectedSystem = text(200_000)
const expectedReplacement = text(200_000)
/**
 * Only a literal true passes; false or a left-out argument fails in `parse`.
 */
const confirmed = z.literal(true)

export const agentRequests = {
  listAgents: read<AgentSummary[]>().with(),
  createAgent: request<CreatedAgent>().with(newAgent),
  getAgent: read<AgentDetails>().with(agentId),
  updateAgent: request<AgentSummary>().with(agentId, agentUpdate),
  /** The notice names files that couldn't be removed. */
  deleteAgent: request<{ notice: string } | undefined>().with(agentId),
  getConversationAgent: request<string | null>().with(chatId),
  restoreCompanionPrompt: request<{ backupPath: string; mode: 'companion-custom' }>().with(
    agentId,
    expectedSystem,
    expectedReplacement,
    confirmed,
  ),
}
