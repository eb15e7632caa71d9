// Makes a new, inactive companion on Ruror Oviva from a stored Agent File, and proves that its context came across.
import { newAgentTags } from '#letta-client'
import { canonical } from '../digests.ts'
import { withoutFields } from '../values.ts'
import { type AgentFile, sanitizeAgentFile, validateAgentFile } from './agent-file.ts'
import { exportedText } from './agent-file-export.ts'
import { inThreadWhenLarge } from './agent-file-thread.ts'
import type { AgentFileClient } from './cloud-rest.ts'

/** A companion may have been made all the same, so nobody may simply try again. */
export class AgentFileImportError extends Error {
  /**
   * `unknown` when the import call failed or its answer didn't name exactly one new companion;
   * `allocated` when the id is known and only the proof failed.
   */
  readonly allocation: 'unknown' | 'allocated'
  /**
   * Empty when the call failed, the ids that the answer listed when they were unclear, or the one
   * new id.
   */
  readonly agentIds: string[]
  readonly retrySafe = false

  constructor(message: string, allocation: 'unknown' | 'allocated', agentIds: string[], options?: ErrorOptions) {
    super(message, options)
    this.allocation = allocation
    this.agentIds = agentIds
  }
}

interface ImportOptions {
  sourceAgentId: string
  operationId: string
  name: string
}

/**
 * Errors thrown before importFile is called are plain ones, as nothing has been sent yet; those
 * from the import on are AgentFileImportErrors that tell how far it got. The new companion is
 * exported again and compared with the JSON that was sent, not with the stored bytes.
 */
export async function importAgentFile(client: AgentFileClient, stored: Uint8Array, options: ImportOptions) {
  const { sourceAgentId, operationId, name } = options
  if (!sourceAgentId || !operationId) throw new Error('Source agent and operation ID required')
  const { json, oldAgentId, quarantined } = await inThreadWhenLarge('fileToImport', fileToImport, stored, operationId)

  const answer = await client.importFile(json, name).catch(cause => {
    throw new AgentFileImportError('Agent file import outcome unknown; do not retry automatically', 'unknown', [], {
      cause,
    })
  })
  // Outside the try, because its own error says `unknown`; the catch below would wrap it as
  // `allocated`.
  const agentId = newAgentIdOf(answer, [sourceAgentId, oldAgentId])
  try {
    const readback = await client.exportFile(agentId, undefined, { unparsed: true })
    return {
      agentId,
      messageIdMap: await inThreadWhenLarge('importedMessageIds', importedMessageIds, json, readback),
      agentIdMap: { [sourceAgentId]: agentId },
      selectedActiveContextRestored: true,
      historyCoverage: 'unproven',
      otherConversations: 'archived-only',
      quarantined,
    } as const
  } catch (cause) {
    const message = 'New agent allocated but readback verification failed; leave inactive and reconcile, do not retry'
    throw new AgentFileImportError(message, 'allocated', [agentId], { cause })
  }
}

export function fileToImport(stored: Uint8Array, operationId: string) {
  const { bytes, quarantined } = sanitizeAgentFile(stored)
  const file = validateAgentFile(bytes)
  // Replaces the tags that the file had. The operation id in one of them ties the new companion to
  // this restore.
  file.agents[0].tags = newAgentTags([`tallowmere-restore:${operationId}`, 'tallowmere-recovery-inactive'])
  return { json: JSON.stringify(file), oldAgentId: file.agents[0].id, quarantined }
}

/** Fails unless the new companion's export has all that was sent, and nothing that acts. */
export function importedMessageIds(sent: string, exported: unknown): Record<string, string> {
  const readback = validateAgentFile(exportedText(exported))
  assertInactive(readback)
  return verifyAgentFileContext(validateAgentFile(sent), readback)
}

/**
 * The id asked for and the one in the file are both refused, so an answer that names the source
 * isn't taken for a new companion. With two ids listed, neither is picked: both go into the error.
 */
function newAgentIdOf(answer: unknown, oldIds: string[]): string {
  const listed = (answer as { agent_ids?: unknown } | null | undefined)?.agent_ids
  const ids: unknown[] = Array.isArray(listed) ? listed : []
  const [id] = ids
  if (ids.length === 1 && typeof id === 'string' && /^agent-[\w-]+$/.test(id) && !oldIds.includes(id)) return id
  const named = ids.filter(other => typeof other === 'string')
  throw new AgentFileImportError(
    'Import did not identify exactly one new agent; reconciliation required',
    'unknown',
    named,
  )
}

/**
 * Looks at the file's own lists and at the agent's fields. A list that is missing or empty passes;
 * a single item in one of them fails.
 */
function assertInactive({ agents: [agent], tools, groups, mcp_servers, sources }: AgentFile): void {
  const isFilled = (list: unknown) => Array.isArray(list) && list.length > 0
  if ([tools, groups, mcp_servers, sources].some(isFilled)) throw new Error('Unexpected capability attached on import')
  if (['tools', 'tool_ids', 'tool_rules', 'group_ids', 'source_ids'].some(field => isFilled(agent[field]))) {
    throw new Error('Unexpected agent capability on import')
  }
  if (agent.enable_sleeptime === true) throw new Error('Automatic capability enabled on import')
}

/** Gives each message's new id by its old one. An import makes new ids, so messages are told by what they hold. */
export function verifyAgentFileContext(before: AgentFile, after: AgentFile): Record<string, string> {
  const [[old], [imported]] = [before.agents, after.agents]
  for (const field of ['system', 'compaction_settings', 'message_buffer_autoclear']) {
    if (canonical(old[field]) !== canonical(imported[field])) throw new Error(`Context configuration changed: ${field}`)
  }
  // Ids are left out and the texts sorted, so neither new ids nor another order counts as a
  // change. Two equal blocks still have to be two.
  const memoryOf = ({ blocks }: AgentFile) =>
    canonical(blocks.map(block => canonical(withoutFields(block, ['id']))).sort())
  if (memoryOf(before) !== memoryOf(after)) throw new Error('Core memory payload changed')
  if (old.messages.length !== imported.messages.length) throw new Error('Exported message coverage changed')

  const payloadOf = (message: object) => canonical(withoutFields(message, ['id', 'agent_id', 'approval_request_id']))
  const byPayload = Map.groupBy(imported.messages, payloadOf)
  const pairs = old.messages.map(message => {
    const payload = payloadOf(message)
    const found = byPayload.get(payload)
    // Two imported messages with the same payload can't be told apart, so they fail just as a lost
    // one does. Deleting the match afterwards keeps a second equal old message from claiming the
    // same copy.
    if (found?.length !== 1) throw new Error('Message payload changed or identity mapping is ambiguous')
    byPayload.delete(payload)
    return [message, found[0]!] as const
  })
  const newIds = new Map(pairs.map(([message, copy]) => [message.id, copy.id]))
  // payloadOf leaves this reference out, so it's checked here, once newIds is complete. A
  // reference to a message outside the export gives undefined, which equals neither an id nor
  // null, and fails.
  for (const [{ approval_request_id: asked }, copy] of pairs) {
    if ((asked == null ? null : newIds.get(asked)) !== (copy.approval_request_id ?? null)) {
      throw new Error('Approval message reference changed')
    }
  }
  // Order counts here: if m1 and m3 were in context and became n1 and n3, the import has to list
  // n1, then n3.
  if (canonical(old.in_context_message_ids.map(id => newIds.get(id))) !== canonical(imported.in_context_message_ids)) {
    throw new Error('Selected context order changed')
  }
  return Object.fromEntries(newIds)
}
