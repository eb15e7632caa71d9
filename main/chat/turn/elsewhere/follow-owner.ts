// The road of a message in a chat that the person lets go on wherever it runs. This application's runtime has no part in it.
import type { ConversationRecord } from '#letta-client'
import { mainChatAgent } from '../../../../bridge/chat/main-chat.ts'
import type { ConversationSummary } from '../../../../bridge/records/chat.ts'
import type { ExecutionState } from '../../../../bridge/records/execution.ts'
import { accountCheck, callService, servicePath } from '../../../execution/account.ts'
import { currentDestinationContent } from '../../../execution/delivery/enqueue.ts'
import { isApplication } from '../../../execution/owner/owner-evidence.ts'
import { admissionOwnerForSend } from '../../../execution/owner/ownership.ts'
import type { CloudLink } from '../../../live/cloud-link.ts'
import type { Live } from '../../../live/live.ts'
import { MAIN_TITLE, toConversationSummary } from '../../conversation-summary.ts'
import type { MessageRoad } from '../../message-road.ts'
import { assertMayWriteTo, sourceCheck } from '../admission.ts'
import { messageContent } from '../message-content.ts'
import { destinationRequired } from '../not-submitted.ts'
import { resolvePdfs } from '../pdf-text.ts'
import type { Send } from '../send.ts'
import { CLOUD_UNAVAILABLE, sendToCurrentDestination } from './destination-send.ts'

/**
 * Both fields have to agree: a selection of follow-owner whose provenance is anything but 'owner'
 * does not count. The send asks this again after its awaits, with a fresh state.
 */
export const followsOwner = ({ selected, provenance }: ExecutionState) =>
  selected.kind === 'follow-owner' && provenance === 'owner'

/**
 * Every refusal here is thrown before sendToCurrentDestination is called, which is why the
 * messages can say that nothing was sent. A new check belongs above that call, and one on changing
 * state belongs after the last await.
 */
export async function sendToOwner(road: MessageRoad, chatId: string, send: Send): Promise<ConversationSummary> {
  const { live, execution } = road
  const { input, signal } = send
  // A function rather than a value: the PDFs, the conversation and the owner are awaited further
  // down, and the state may be another one by then.
  const stateNow = () => execution.states.getExecutionState(chatId)
  const { status, detail } = stateNow()
  if (status === 'blocked') throw new Error(detail ?? 'Delivery is unresolved; nothing was sent.')
  const link = live.connection.cloudLink
  if (!link) throw new Error(CLOUD_UNAVAILABLE)
  const checkSource = sourceCheck(live, signal)
  const sameAccount = accountCheck(live)
  const content = currentDestinationContent(
    messageContent(input.text.trim(), await resolvePdfs(input.attachments ?? [])),
  )
  if (input.model || input.reasoningEffort) {
    throw new Error(
      'The current destination owns its model and reasoning configuration. Remove the override before sending; nothing was sent.',
    )
  }
  // A chat that is already known costs no request. On that way, and for a main chat, nothing has
  // looked at the source since the PDFs were awaited, so it is checked below before the right to
  // write is judged.
  const conversation = live.conversations.get(chatId) ?? (await readConversation(live, link, chatId, checkSource))
  checkSource()
  assertMayWriteTo(road, conversation, input.agentId)

  const owner = await admissionOwnerForSend(live, chatId, signal)
  // The window reads the chat's place at any time; only a new choice or a hold is a change.
  if (!sameAccount() || !followsOwner(stateNow()) || stateNow().status === 'blocked') {
    throw new Error('Execution intent or account changed before delivery; nothing was sent.')
  }
  // This comes after the check for a changed choice, so that a person who has just chosen another
  // place is told of the change and not asked to choose again.
  if (!owner || isApplication(owner)) {
    throw destinationRequired(
      'No verified current destination; nothing was enqueued. Choose where this chat runs and it will send there.',
    )
  }
  return sendToCurrentDestination(road, conversation, content, send)
}

/**
 * The id of a main chat already yields its agent, so its summary is put together without a
 * request. Any other id is read from the service, and the source is checked again once the answer
 * is there.
 */
async function readConversation(
  live: Live,
  link: CloudLink,
  id: string,
  checkSource: () => void,
): Promise<ConversationSummary> {
  const agentId = mainChatAgent(id)
  if (agentId) {
    return {
      id,
      agentId,
      title: MAIN_TITLE,
      updatedAt: live.clock.now(),
      model: null,
      effort: null,
      cwd: '',
      main: true,
    }
  }
  const record = await callService<ConversationRecord>(link, 'GET', servicePath`/v1/conversations/${id}`)
  checkSource()
  // The summary decides whose chat is written to, so a record with another id must not get that
  // far.
  if (record.id !== id) throw new Error('Letta returned a different conversation.')
  return toConversationSummary(live, record)
}
