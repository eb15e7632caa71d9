// Which chat and which message of the copy stands for which of the source.
import type { RecoveryMapping } from '../../../bridge/recovery-records.ts'
import { linesOf } from '../../backup/lines.ts'
import {
  conversationPrefix,
  fileBytes,
  type NativeArchive,
  type NativeFile,
} from '../../backup/native/native-archive.ts'
import { breathe } from '../../system/breathe.ts'
import type { NativeRestorePlan } from '../native/restore-plan.ts'

export function conversationMappings(source: NativeArchive, plan: NativeRestorePlan): RecoveryMapping[] {
  const chatId = (id: string, agentId: string) => (id === 'default' ? `main:${agentId}` : id)
  return [...plan.conversationIds].map(([from, to]) => ({
    kind: 'conversation',
    originalId: chatId(from, source.sourceAgentId),
    destinationId: chatId(to, plan.destinationAgentId),
  }))
}

/** A list for each chat, with a pair for each entry of its transcript. */
export async function* messageMappings(source: NativeArchive, plan: NativeRestorePlan) {
  const [original, rebuilt] = [transcriptsOf(source), transcriptsOf(plan.archive)]
  for (const [from, to] of plan.conversationIds) {
    const newIds = await messageIdsIn(rebuilt(to))
    const oldIds = await messageIdsIn(original(from))
    yield oldIds.map((originalId, at): RecoveryMapping => ({ kind: 'message', originalId, destinationId: newIds[at]! }))
  }
}

function transcriptsOf({ files, sourceAgentId }: NativeArchive) {
  const byPath = new Map(files.map(file => [file.path, file]))
  return (conversationId: string) => byPath.get(`${conversationPrefix(sourceAgentId, conversationId)}/messages.jsonl`)
}

async function messageIdsIn(transcript: NativeFile | undefined): Promise<string[]> {
  const ids: string[] = []
  for (const line of transcript ? linesOf(await fileBytes(transcript)) : []) {
    await breathe()
    if (line.trim() !== '') ids.push(JSON.parse(line).message?.id)
  }
  // The first line is the header.
  return ids.slice(1)
}
