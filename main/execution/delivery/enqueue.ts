// A message is handed to Ruror Oviva, for whoever has its conversation. "No" and "no answer" are told apart.
import { z } from 'zod'
import type { MessageContent } from '#letta-client'
import { describeError } from '../../../bridge/describe-error.ts'
import type { PendingDelivery } from '../../../bridge/records/execution.ts'
import type { CloudLink } from '../../live/cloud-link.ts'
import { callService, servicePath, statusOf } from '../account.ts'

export const DELIVERY_LIMIT_MS = 15_000
const REFUSED_STATUSES = [400, 401, 403, 404, 405, 413, 415, 422]
const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']

export type CloudDeliveryReceipt = Required<PendingDelivery>

/** The message was certainly not accepted. */
export class CloudConversationRefusedError extends Error {
  override name = 'CloudConversationRefusedError'
}

/** The message may have been accepted, so it is never sent again. */
class CloudConversationAcceptanceUnknownError extends Error {
  override name = 'CloudConversationAcceptanceUnknownError'

  constructor(cause: unknown) {
    super('Cloud acceptance is unknown; inspect this delivery before resending.', { cause })
  }
}

export const deliveryId = z.string().regex(/^[^\s\p{Cc}]{1,1024}$/u)

const identity = z.object({
  agentId: deliveryId.regex(/^agent-[A-Za-z0-9-]+$/),
  conversationId: deliveryId.regex(/^(default|conv-[A-Za-z0-9-]+)$/),
  clientMessageId: deliveryId,
})

/** Whatever a record of the service says of whose it is has to be true of this delivery. */
export const belongingTo = ({ agentId, conversationId, clientMessageId }: PendingDelivery) =>
  z.looseObject({
    agent_id: z.literal(agentId).optional(),
    conversation_id: z.literal(conversationId).optional(),
    client_message_id: z.literal(clientMessageId).optional(),
  })

export function assertDeliverable(link: CloudLink, delivery: PendingDelivery): void {
  if (!identity.safeParse(delivery).success) throw new Error('Invalid Cloud delivery identity')
  if (!/^https?:$/.test(URL.parse(link.baseUrl)?.protocol ?? '')) throw new Error('Invalid Cloud API URL')
}

/** The content as the list of parts that the service takes. */
export function currentDestinationContent(content: MessageContent): Exclude<MessageContent, string> {
  const parts = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content
  const isSupported = parts.every(
    part => part.type === 'text' || (IMAGE_TYPES.includes(part.source.media_type) && part.source.data.trim() !== ''),
  )
  if (isSupported && parts.some(part => part.type === 'image' || part.text.trim() !== '')) return parts
  throw new Error('Cloud input must contain supported text or image content; nothing was sent')
}

/** Fails as refused, or as perhaps accepted, and in no other way. */
export async function enqueueCurrentDestination(
  link: CloudLink,
  delivery: PendingDelivery,
  content: MessageContent,
  signal: AbortSignal,
): Promise<CloudDeliveryReceipt> {
  const { agentId, conversationId, clientMessageId: client_message_id } = delivery
  const messages = refusingInvalid(() => {
    assertDeliverable(link, delivery)
    return [{ role: 'user', content: currentDestinationContent(content), client_message_id }]
  })
  const accepted = belongingTo(delivery).extend({
    client_message_id: z.literal(client_message_id),
    workflow_id: deliveryId,
    super_run_id: deliveryId,
  })
  try {
    const path = servicePath`/v1/conversations/${conversationId}/messages/enqueue`
    const body = { agent_id: agentId, client_message_id, messages }
    const reply = accepted.parse(await callService(link, 'POST', path, { body, signal, timeoutMs: DELIVERY_LIMIT_MS }))
    return { ...delivery, workflowId: reply.workflow_id, superRunId: reply.super_run_id }
  } catch (cause) {
    const status = statusOf(cause) ?? 0
    if (!REFUSED_STATUSES.includes(status)) throw new CloudConversationAcceptanceUnknownError(cause)
    throw new CloudConversationRefusedError(`Letta refused this message (HTTP ${status}). Nothing was sent.`, { cause })
  }
}

function refusingInvalid<Result>(make: () => Result): Result {
  try {
    return make()
  } catch (cause) {
    throw new CloudConversationRefusedError(describeError(cause), { cause })
  }
}
