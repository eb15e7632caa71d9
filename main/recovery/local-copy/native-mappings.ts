// Which chat and which message of the copy stands for which of the source.
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import type { RecoveryMapping } from '../../../bridge/records/recovery.ts'
import type { NativeArchive } from '../../backup/native/native-archive.ts'
import type { NativeRestorePlan } from '../native/restore-plan.ts'

export function conversationMappings(source: NativeArchive, plan: NativeRestorePlan): RecoveryMapping[] {
  const chatId = (id: string, agentId: string) => (id === 'default' ? mainChatId(agentId) : id)
  return [...plan.conversationIds].map(([from, to]) => ({
    kind: 'conversation',
    originalId: chatId(from, source.sourceAgentId),
    destinationId: chatId(to, plan.destinationAgentId),
  }))
}

/** A list for each chat. */
export function* messageMappings({ messageIds }: NativeRestorePlan): Generator<RecoveryMapping[]> {
  for (const pairs of messageIds) {
    yield pairs.map(([originalId, destinationId]) => ({ kind: 'message', originalId, destinationId }))
  }
}
