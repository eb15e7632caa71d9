// A command goes out only when the chat and the runtime are idle, and are still the ones that the person addressed.
import type { AppServerClient, RuntimeScope } from '#letta-client'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import type { MessageRoad } from '../chat/message-road.ts'
import { assertConversationDesktopAccess } from '../execution/desktop-access.ts'
import { isFreshSnapshot, isIdle, statusesOf } from '../execution/owner/owner-evidence.ts'
import { readRuntimeStatus } from '../execution/owner/ownership.ts'
import type { CloudLink } from '../live/cloud-link.ts'
import { observeRuntimeIdle } from '../runtime/control-probes.ts'

const FRESH_STATUS_MS = 30_000

export type CommandRoad = Pick<MessageRoad, 'live' | 'execution' | 'fences'>

/** The account on which a chat's prompt is to be built anew. */
export interface CloudAccount {
  link: CloudLink
  /** The connection's revision. */
  account: string
}

/** For what a command was admitted. */
export interface CommandLease {
  chatId: string
  scope: RuntimeScope
  client: AppServerClient
  /** The runtime's identity. */
  identity: string
  /** The control connection's generation. */
  epoch: number
  /** Only when Ruror Oviva builds a prompt anew: it has to confirm that nobody is at work in the chat. */
  cloudRecompile: CloudAccount | null
}

export async function assertCommandAdmission(road: CommandRoad, lease: CommandLease): Promise<void> {
  assertCommandStillOurs(road, lease)
  const idle = await observeRuntimeIdle(lease.client, lease.scope)
  assertCommandStillOurs(road, lease)
  if (!idle) {
    throw new Error(
      "The runtime is busy with this chat, or couldn't say that it isn't. Try again when the reply has finished.",
    )
  }
  const { cloudRecompile, scope } = lease
  if (!cloudRecompile) return
  const reply = await readRuntimeStatus(cloudRecompile.link, scope)
  assertCommandStillOurs(road, lease)
  const [entry, ...others] = statusesOf(reply, scope.conversation_id)
  const isConfirmed =
    reply?.agent_id === scope.agent_id &&
    entry !== undefined &&
    others.length === 0 &&
    isIdle(entry) &&
    (entry.has_conflicting_listeners ?? false) === false &&
    isFreshSnapshot(reply, road.live.clock.now(), FRESH_STATUS_MS)
  if (!isConfirmed) {
    throw new Error('Letta has not confirmed this exact Cloud conversation is idle. Recompilation was not sent.')
  }
}

/** The last check before a command leaves; it takes no time. */
function assertCommandStillOurs({ live, execution, fences }: CommandRoad, lease: CommandLease): void {
  const { chatId, scope, cloudRecompile } = lease
  if (live.control.controlGeneration() !== lease.epoch) {
    throw new Error('Tallowmere reconnected, so nothing was sent. Try the command again.')
  }
  if (live.connection.runtimeIdentity() !== lease.identity) {
    throw new Error('Tallowmere is connected to a different runtime now, so nothing was sent. Try the command again.')
  }
  if (cloudRecompile) {
    if (!isSameAccount({ live }, cloudRecompile)) {
      throw new Error('The Cloud account changed before recompilation. Nothing was sent.')
    }
    const { status, pendingDelivery } = execution.states.getExecutionState(chatId)
    if (status === 'blocked' || pendingDelivery || live.destinationTurns.has(chatId)) {
      throw new Error('This conversation has unresolved execution or delivery. Recompilation was not sent.')
    }
  } else {
    assertConversationDesktopAccess(execution, chatId)
  }
  if (live.turns.has(chatId) || live.turns.has(mainChatId(scope.agent_id)) || live.preparingTurns.has(chatId)) {
    throw new Error('This chat is still working. Wait for it to finish first.')
  }
  fences.assertRecoveryAdmission(scope.agent_id)
}

function isSameAccount({ live }: Pick<CommandRoad, 'live'>, { link, account }: CloudAccount): boolean {
  const { backend } = live.settings.getConnectionConfig()
  const { connectionRevision } = live.settings.getSettings()
  return backend === 'cloud' && live.connection.cloudLink === link && connectionRevision === account
}
