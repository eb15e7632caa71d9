import type { Live } from '../live/live.ts'

/** Whose chat it is; null when nobody can say. */
export async function conversationAgent(live: Live, chatId: string): Promise<string | null> {
  const known = live.agentIdFor(chatId)
  if (known !== null) return known
  try {
    const client = await live.connection.ensureClient()
    return (await client.conversations.retrieve(chatId)).agent_id || null
  } catch {
    return null
  }
}
