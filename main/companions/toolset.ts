// Which family of the runtime's own tools a companion has.
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import type { ToolsetView } from '../../bridge/requests/agent-settings.ts'
import { runtimeScope } from '../live/runtime-scope.ts'
import type { ControlConnection } from '../runtime/control-connection.ts'
import { deviceStatus } from '../runtime/control-probes.ts'

/**
 * Reads the main chat's status alone; a chat that missed a change isn't noticed here. The status
 * is untyped, so values of the wrong type fall back to 'auto', null or an empty list.
 */
export async function getToolset(control: ControlConnection, agentId: string): Promise<ToolsetView> {
  const status: Record<string, unknown> = await deviceStatus(control, runtimeScope(mainChatId(agentId), agentId))
  const { current_toolset_preference: preference, current_toolset: current, available_toolsets: available } = status
  const options = (Array.isArray(available) ? available : []) as Record<string, unknown>[]
  return {
    preference: typeof preference === 'string' ? preference : 'auto',
    current: typeof current === 'string' ? current : null,
    options: options.map(({ id, display_name: name, description }) => ({
      id: String(id),
      name: String(name ?? id),
      description: String(description ?? ''),
    })),
  }
}

/** The runtime keeps it for each chat, so every chat of the companion is told, its main chat first. */
export async function setToolset(
  control: ControlConnection,
  agentId: string,
  preference: string,
  listConversations: (agentId: string) => Promise<{ id: string }[]>,
): Promise<ToolsetView> {
  // When the listing fails, the main chat is still told, and the failure isn't reported.
  const chats = await listConversations(agentId).catch(() => [])
  // A Set keeps the order of insertion and drops repeats, so the main chat comes first and once,
  // even if the listing holds it too.
  for (const chatId of new Set([mainChatId(agentId), ...chats.map(({ id }) => id)])) {
    const runtime = runtimeScope(chatId, agentId)
    // One request at a time: a rejection ends the loop, and the chats before it keep the new
    // preference.
    await control.request('update_toolset', { runtime, toolset_preference: preference })
  }
  return getToolset(control, agentId)
}
