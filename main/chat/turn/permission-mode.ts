import type { Turn } from '../../live/turn.ts'
import type { MessageRoad } from '../message-road.ts'

/** Brings the person's permission mode to the replies that run, to all other chats, and to the bots. */
export function applyPermissionMode({ live, execution, fences, applyChannelPermissionMode }: MessageRoad): void {
  const mode = live.settings.getPermissionMode()
  const apply = async ({ conversationId, handoffBlocked, session }: Turn) => {
    const agentId = live.agentIdFor(conversationId)
    if (!agentId || handoffBlocked || fences.isManualOnlyRecovery(agentId)) return
    await session.setPermissionMode(mode)
  }
  live.running.applyPermissionMode()
  // A turn whose session is kept for its helpers has ended, but they still work at another place.
  for (const turn of [...live.turns.values(), ...live.remoteHelperSessions]) apply(turn).catch(() => {})
  void execution.permissions.applyMode()
  void applyChannelPermissionMode()
}
