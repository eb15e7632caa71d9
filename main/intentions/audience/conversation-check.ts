/*
 * Settles, at the moment of asking, whether a conversation may be used for a companion's
 * intentions. It first confirms with the server that the chat belongs to the companion and can be
 * written to, then asks intentionsAudience who can read it. The connection is compared at both
 * ends, because all the answers hold only for the one they came from.
 */
import { mainChatAgent } from '../../../bridge/chat/main-chat.ts'
import { historyVolumeOf } from '../../chat/conversation-summary.ts'
import { HISTORY_READ_ONLY } from '../../chat/writable.ts'
import type { Live } from '../../live/live.ts'
import { type AudienceChannels, audienceRefusal, intentionsAudience, SharedChat } from './audience.ts'

const ANOTHER_AGENT = 'The conversation belongs to another agent.'

/** Fails unless it is a private chat of this companion that can be written to. Nothing of the answer is remembered. */
export async function validateConversation(
  { connection, higherRooms }: Live,
  channels: AudienceChannels,
  connectionId: () => string,
  agentId: string,
  conversationId: string,
): Promise<void> {
  // Taken before the first await, so that a switch during any of the requests is noticed at the
  // end.
  const before = connectionId()
  const isReady = () => connection.getConnection().status === 'ready'
  if (!isReady()) throw new Error('Connect before using intentions.')
  const client = await connection.ensureClient()

  const mainAgent = mainChatAgent(conversationId)
  // A main chat has no conversation record of its own to fetch here; its id already names the
  // agent.
  if (mainAgent === null) {
    const record = await client.conversations.retrieve(conversationId)
    if (record.agent_id !== agentId) throw new Error(ANOTHER_AGENT)
    if (historyVolumeOf(record) || higherRooms.isRecordedHistoryVolume(conversationId))
      throw new Error(HISTORY_READ_ONLY)
  } else {
    if (mainAgent !== agentId) throw new Error(ANOTHER_AGENT)
    // The result is not used: the request fails if the agent cannot be retrieved, and that failure
    // is passed on.
    await client.agents.retrieve(agentId)
  }

  const decision = await intentionsAudience(channels, agentId, conversationId)
  // A class of its own lets callers tell a chat that a bot reaches from one that could not be
  // checked.
  if (decision.audience === 'shared') throw new SharedChat(audienceRefusal(decision))
  if (decision.audience !== 'private') throw new Error(audienceRefusal(decision))
  // A connection that dropped and came back under another id is refused too, though it is ready
  // again.
  if (connectionId() !== before || !isReady()) throw new Error('Connection changed while checking intentions.')
}
