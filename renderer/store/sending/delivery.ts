// What goes out for a message, and what the main process's reply proves about it.
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { messageText } from '../../../bridge/chat/message-markup.ts'
import type { ConversationSummary, NotSubmittedReply } from '../../../bridge/records/chat.ts'
import type { PendingDelivery } from '../../../bridge/records/execution.ts'
import { Refusal } from '../../../bridge/refusal.ts'
import type { SendMessageInput } from '../../../bridge/requests/chat.ts'
import { folderOf, newChatKey } from '../composer/composer.ts'
import { optimisticUserRow } from '../rows/row-merging.ts'
import type { ShownUserRow, UnsentMessage } from '../rows/rows.ts'
import type { AppState, QueuedMessage } from '../state.ts'

/** Where a message goes: into a chat, or with null into a new one of the companion. */
export interface Address {
  agentId: string
  conversationId: string | null
}

/** Whether the chat's turns run at the place that has the chat now, with that place's folder and model. */
export const followsOwner = ({ chats }: AppState, conversationId: string | null) =>
  conversationId !== null && chats[conversationId]?.execution?.followsOwner === true

export function sendInput(
  state: AppState,
  { agentId, conversationId }: Address,
  message: QueuedMessage,
): SendMessageInput {
  const follows = followsOwner(state, conversationId)
  const listed = state.conversations.find(({ id }) => id === conversationId)
  const { id: otid, text, attachments, cwd, model, reasoningEffort } = message
  const newModel = !follows && model !== undefined && model !== listed?.model
  // Its companion may not be the selected one any more; the main process knows the folder.
  const isUnlisted = conversationId !== null && !listed
  const newEffort = !follows && reasoningEffort !== undefined && (newModel || reasoningEffort !== listed?.effort)
  return {
    agentId,
    conversationId,
    text,
    otid,
    cwd: follows ? '' : (cwd ?? (isUnlisted ? '' : folderOf(state, conversationId ?? newChatKey(agentId)))),
    ...(newModel && { model }),
    ...(newEffort && { reasoningEffort }),
    ...(attachments.length > 0 && { attachments }),
  }
}

/** The message as the transcript shows it until it is told of the real one. */
export function shownMessage(message: QueuedMessage, now: number): ShownUserRow {
  const { id, text, attachments, cwd, model, reasoningEffort } = message
  const images = attachments.filter(attachment => attachment.kind === 'image')
  return {
    ...optimisticUserRow(messageText(text, attachments), id, now),
    // What was picked for it goes back into the composer with it, if nobody gets it.
    message: { text, attachments, cwd, model, reasoningEffort } satisfies Record<keyof UnsentMessage, unknown>,
    ...(images.length > 0 && { images: images.map(({ name, mediaType, data }) => ({ name, mediaType, data })) }),
  }
}

/** The chat that took the message; fails otherwise. */
export function readReply(reply: unknown, conversationId: string | null, messageId: string): ConversationSummary {
  const fields = (reply ?? {}) as Partial<ConversationSummary & NotSubmittedReply>
  if (fields.kind === undefined && typeof fields.id === 'string' && typeof fields.agentId === 'string') {
    return fields as ConversationSummary
  }
  const isReceipt =
    fields.kind === 'not-submitted' &&
    fields.clientMessageId === messageId &&
    fields.conversationId === conversationId &&
    typeof fields.error === 'string'
  if (isReceipt) throw new Refusal(fields.error ?? '', { reason: fields.reason })
  throw new Error('Delivery response could not be verified.')
}

/** Whether the chat's unsettled delivery is this very message. */
export const isPending = (pending: PendingDelivery | undefined, { agentId, conversationId }: Address, id: string) =>
  pending?.clientMessageId === id &&
  pending.agentId === agentId &&
  pending.conversationId === (conversationId === mainChatId(agentId) ? 'default' : conversationId)
