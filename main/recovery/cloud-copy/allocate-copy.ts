// The one attempt to make a recovery copy on Ruror Oviva. Its failure says what may exist there.
import type { RecoveryMapping } from '../../../bridge/records/recovery.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { agentOfFile } from '../../backup/cloud/agent-file.ts'
import { AgentFileImportError, importAgentFile } from '../../backup/cloud/agent-file-import.ts'
import { inThreadWhenLarge } from '../../backup/cloud/agent-file-thread.ts'
import { cloudAgents } from '../../backup/cloud/cloud-rest.ts'
import { beforeAllocation, CopyFailure, type NewCopy } from '../restore/destination.ts'
import type { CloudService } from './cloud-service.ts'

/** Only where the backup lacks the companion's own record. */
const WITHOUT_RECORD = 'Inactive recovery copy. Imported transcripts are archival data. No work has resumed.'

interface Attempt {
  service: CloudService
  input: NewCopy
  /** Finds the copy when the answer is lost. */
  operationTag: string
  fence(id: string): void
}

/**
 * A plain error without an `allocation` mark, since neither "none" nor "allocated" is known. The
 * tag in its text is also among the tags of a plain copy, by which that copy can be found.
 */
const outcomeUnknown = (operationTag: string, cause: unknown) =>
  new Error(
    `Cloud allocation outcome unknown; inspect agents before trying again. No automatic retry. Operation tag: ${operationTag}`,
    { cause },
  )

/**
 * A plain copy comes back without `mappings`. The caller takes their absence to mean that the
 * chats are archived and not active.
 */
export async function allocateCopy(attempt: Attempt): Promise<{ id: string; mappings?: RecoveryMapping[] }> {
  const { agentFile } = attempt.input
  return agentFile ? importCopy(attempt, agentFile) : { id: await createPlainCopy(attempt) }
}

async function createPlainCopy({ service, input, operationTag }: Attempt): Promise<string> {
  // The default stands in for undefined alone. A null prompt stays null and is then left out of
  // the request.
  const { name, description, model, systemPrompt = WITHOUT_RECORD } = input
  try {
    return await service.createAgent({
      name,
      ...(description !== undefined && { description }),
      ...(model !== undefined && { model }),
      ...(systemPrompt !== null && { systemPrompt }),
      memfs: true,
      ...{ memory: [], baseTools: [], tools: [], skills: [], skillSources: [] },
      tags: ['tallowmere-recovery', 'recovery-inactive', operationTag],
    })
  } catch (error) {
    // Nothing was made if the request never went out or the service did not know the model. Any
    // other failure, a 429 or a lost reply alike, leaves the outcome open.
    const isRefused = !service.hasAskedForAgent || (error as Error).message.includes(`unknown model: ${model}`)
    throw isRefused ? new CopyFailure(error, { allocation: 'none' }) : outcomeUnknown(operationTag, error)
  }
}

async function importCopy({ service, input, operationTag, fence }: Attempt, agentFile: Uint8Array) {
  const { sourceAgentId } = input.provenance
  // A file that cannot be read fails here, before the import is asked for, and so counts as
  // nothing allocated.
  const { agentId: fileAgentId } = await beforeAllocation(() =>
    inThreadWhenLarge('agentOfFile', agentOfFile, agentFile),
  )
  // An answer may name the source, which must never be fenced.
  const isNew = (id: unknown): id is string =>
    typeof id === 'string' && /^agent-[A-Za-z0-9-]+$/.test(id) && id !== sourceAgentId && id !== fileAgentId
  const agents = cloudAgents(service.rest)
  const fenced: string[] = []
  let hasLeft = false
  // Stands in for the client's own import so that new companions are fenced as soon as the answer
  // arrives, before `importAgentFile` goes on with it.
  async function importFile(json: string, name: string): Promise<unknown> {
    // Set before the request, because a lost answer may still have made a copy.
    hasLeft = true
    const answer = await agents.importFile(json, name)
    // An answer of another shape fences nothing and is passed on as it is.
    if (isRecord(answer) && Array.isArray(answer.agent_ids)) fenced.push(...answer.agent_ids.filter(isNew))
    // Ids from an earlier call come round again, which the destination's fence ignores.
    for (const id of fenced) fence(id)
    return answer
  }

  try {
    const options = { sourceAgentId, operationId: operationTag, name: input.name }
    const { agentId, agentIdMap, messageIdMap } = await importAgentFile({ ...agents, importFile }, agentFile, options)
    return { id: agentId, mappings: [...mappingsOf('agent', agentIdMap), ...mappingsOf('message', messageIdMap)] }
  } catch (error) {
    // The order matters: first the case where nothing was sent, then errors that say nothing about
    // ids, and last the import's own error, which names them.
    if (!hasLeft) throw new CopyFailure(error, { allocation: 'none' })
    if (!(error instanceof AgentFileImportError)) throw outcomeUnknown(operationTag, error)
    // Fenced ids come first and duplicates fall away. The import error may add ids that `isNew`
    // would refuse, so the single one below is picked with its own check.
    const destinationAgentIds = [...new Set([...fenced, ...error.agentIds])]
    const destinationAgentId = destinationAgentIds.find(id => id !== sourceAgentId && id !== fileAgentId)
    const ids = { destinationAgentIds, ...(destinationAgentId && { destinationAgentId }) }
    // An id was fenced, so a companion does exist even though the import error calls the
    // allocation unknown.
    throw fenced.length > 0 && error.allocation === 'unknown'
      ? new CopyFailure('Allocated agent could not pass the recovery fence; do not retry', {
          allocation: 'allocated',
          ...ids,
        })
      : new CopyFailure(error, { allocation: error.allocation, ...ids })
  }
}

/**
 * For `{ a: 'b' }` and the kind `agent` it gives one entry from `a` to `b`.
 */
const mappingsOf = (kind: 'agent' | 'message', newIds: Record<string, string>): RecoveryMapping[] =>
  Object.entries(newIds).map(([originalId, destinationId]) => ({ kind, originalId, destinationId }))
