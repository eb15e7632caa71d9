import { Refusal } from '../../bridge/refusal.ts'
import type { RequestName } from '../../bridge/requests/index.ts'
import { conversationAgent } from '../companions/conversation-agent.ts'
import type { Live } from '../live/live.ts'
import type { Services } from './services.ts'

const LOCKED = 'This companion is locked, so nothing about it can be changed. Its home says where it is opened.'

/** Whom a request is about, by its first argument. */
type CompanionOf = (live: Live, subject: unknown) => Promise<string | null>

const byAgent: CompanionOf = async (_live, agentId) => agentId as string
const byChat: CompanionOf = (live, chatId) => conversationAgent(live, chatId as string)
const byField: CompanionOf = async (_live, input) => (input as { agentId: string }).agentId

/** What changes a companion's data. Messages are refused on their own road, and deleting it is always allowed. */
const changes: Partial<Record<RequestName, CompanionOf>> = {
  updateAgent: byAgent,
  setToolset: byAgent,
  setDreamSettings: byAgent,
  setSecret: byAgent,
  removeSecret: byAgent,
  writeMemoryFile: byAgent,
  deleteMemoryFile: byAgent,
  applyMemorySave: byAgent,
  chooseHistoryImport: byAgent,
  installSkill: async (_live, input) => {
    const { target, agentId } = input as { target: string; agentId: string }
    return target === 'agent' ? agentId : null
  },
  removeSkill: byField,
  renameConversation: byChat,
  archiveConversation: byChat,
  restoreConversation: byChat,
  forkConversation: byChat,
  setConversationContextWindow: byChat,
}

type Handler = (...args: unknown[]) => unknown

/** A recovery copy can be opened only while it is exactly what was restored, so no request changes it before. */
export function sparingLocked<Served extends object>(
  handlers: Served,
  { live, fences }: Pick<Services, 'live' | 'fences'>,
): Served {
  const sparing = Object.entries(changes).map(([name, companionOf]) => {
    const handler = (handlers as Record<string, Handler>)[name]!
    async function unlessLocked(...args: unknown[]) {
      const agentId = await companionOf(live, args[0])
      if (agentId !== null && fences.isAgentRecoveryFenced(agentId)) throw new Refusal(LOCKED)
      return handler(...args)
    }
    return [name, unlessLocked]
  })
  return { ...handlers, ...Object.fromEntries(sparing) }
}
