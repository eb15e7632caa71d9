// From a reserved chat to a reply that runs: everything that has to be so before the message may leave, in its order.
import type { SessionOptions } from '#letta-client'
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import type { SendMessageInput } from '../../../bridge/requests/chat.ts'
import { effectiveContextWindow } from '../../companions/agent-record.ts'
import { startsFresh } from '../../companions/starts-fresh.ts'
import { waitWhileBusyElsewhere } from '../../execution/owner/busy-elsewhere.ts'
import { throwIfStopped } from '../../execution/stop-reason.ts'
import { mainChatAgent } from '../../live/chat-ids.ts'
import type { ChatRuntime } from '../../live/chat-runtime.ts'
import type { AgentTool } from '../../tools/agent-tool.ts'
import { mainChatSummary, toConversationSummary } from '../conversation-summary.ts'
import type { MessageRoad } from '../message-road.ts'
import { HISTORY_READ_ONLY } from '../writable.ts'
import { admitHere, sourceCheck } from './admission.ts'
import { chatTitle } from './chat-title.ts'
import { messageContent } from './message-content.ts'
import { resolvePdfs } from './pdf-text.ts'
import { runTurn } from './run-turn.ts'
import { RunningTurn } from './running-turn.ts'
import { permissionCallback } from './turn-approvals.ts'
import { connectorTools, turnTools } from './turn-tools.ts'

/** Who sends: the person, or the application by itself. */
export type SendOrigin = 'human' | 'controller'

/** One message on its way. */
export interface Send {
  input: SendMessageInput
  origin: SendOrigin
  /** Ends when the person stops the send or the connection ends. */
  signal: AbortSignal
  /** Takes the chat for this send; fails when something else has it. */
  reserve(chatId: string): void
  /** Told of a chat that was made for this message. */
  madeChat(chatId: string): void
  /** From here on the message may have left. */
  submissionPossible(): void
}

/** Completes once the reply has started. */
export async function prepareTurn(road: MessageRoad, send: Send): Promise<ConversationSummary> {
  const { live, execution, fences } = road
  const { input, signal } = send
  const checkSource = sourceCheck(live, signal)
  await live.connection.ensureClient()
  const text = input.text.trim()
  const attachments = await resolvePdfs(input.attachments ?? [])
  throwIfStopped(signal)
  if (text === '' && attachments.length === 0) throw new Error('Message is empty.')

  const known = await findConversation(road, send, chatTitle(text, input.attachments ?? []))
  throwIfStopped(signal)
  send.reserve(known.id)
  const isNewChat = input.conversationId === null
  if (isNewChat) execution.states.recordDesktopExecution(known.id)
  await waitWhileBusyElsewhere(execution, known, signal)
  fences.assertRecoveryAdmission(known.agentId)
  const checkOwner = await admitHere(execution, known.id, isNewChat, signal)
  checkSource()

  // What the application sends by itself changes none of the person's choices.
  if (send.origin === 'human') {
    live.settings.rememberCwd(known.id, input.cwd)
    live.settings.setAgentId(known.agentId)
  }
  const conversation = asSent(live, known, send)
  await waitWhileBusyElsewhere(execution, conversation, signal)
  const gathered = await connectorTools(road, conversation.agentId, signal)
  checkSource()
  await checkOwner()
  checkSource()

  const turn = new RunningTurn(road, conversation, input.otid, async reported => {
    checkSource()
    await checkOwner(reported)
    checkSource()
  })
  const options = () => sessionOptions(road, turn, conversation.agentId, input, gathered)
  await openSession(road, turn, options, signal, checkSource)
  startTurn(road, turn, conversation)
  send.submissionPossible()
  void runTurn(road, turn, messageContent(text, attachments))
  return conversation
}

/** The chat of the message, made or named when need be. */
async function findConversation(
  road: MessageRoad,
  { input, madeChat }: Send,
  title: string,
): Promise<ConversationSummary> {
  const { live, fences, forgetListings } = road
  const { agentId, conversationId: chatId } = input
  const client = await live.connection.ensureClient()
  if (chatId === null) {
    const record = await client.conversations.create(agentId, { summary: title })
    madeChat(record.id)
    startsFresh(live, record.id)
    forgetListings()
    return toConversationSummary(live, { ...record, agent_id: record.agent_id ?? agentId })
  }
  const mainAgent = mainChatAgent(chatId)
  const cached = live.conversations.get(chatId)
  const conversation =
    cached ??
    (mainAgent === null
      ? toConversationSummary(live, await client.conversations.retrieve(chatId))
      : await mainChatSummary(live, mainAgent, await client.agents.retrieve(mainAgent)))
  if (conversation.agentId !== agentId) {
    throw new Error('This chat belongs to another companion. Nothing was sent.')
  }
  if (conversation.history) throw new Error(HISTORY_READ_ONLY)
  fences.assertRecoveryAdmission(agentId)
  if (conversation.title !== '') return conversation
  const named = await client.conversations.update(chatId, { summary: title })
  forgetListings()
  return toConversationSummary(live, named)
}

/** The chat as this message makes it. */
function asSent(live: ChatRuntime, known: ConversationSummary, { input, origin }: Send): ConversationSummary {
  const { id, agentId, contextWindowLimit = null } = known
  const { model = known.model, reasoningEffort = known.effort } = input
  const cwd = origin === 'human' ? input.cwd : known.cwd
  if (model !== known.model) {
    live.reviseContext(id)
    live.agentContextWindow.delete(agentId)
    live.publishUsage(id, { contextTokens: null, contextWindow: contextWindowLimit })
  }
  const conversation = { ...known, cwd, updatedAt: live.clock.now(), model, effort: reasoningEffort }
  live.conversations.set(id, conversation)
  return conversation
}

/** A server that can't be reached is noticed here, where the message can still go back to the person. */
async function openSession(
  road: MessageRoad,
  turn: RunningTurn,
  options: () => SessionOptions,
  signal: AbortSignal,
  checkSource: () => void,
): Promise<void> {
  const id = turn.conversationId
  const client = await road.live.connection.ensureClient()
  checkSource()
  turn.session = client.resumeSession(mainChatAgent(id) ?? id, options())
  const close = () => turn.closeSession()
  signal.addEventListener('abort', close)
  try {
    await turn.session.ready()
    checkSource()
  } catch (failure) {
    close()
    throwIfStopped(signal)
    throw failure
  } finally {
    signal.removeEventListener('abort', close)
  }
}

function sessionOptions(
  road: MessageRoad,
  turn: RunningTurn,
  agentId: string,
  { cwd, model, reasoningEffort }: SendMessageInput,
  gathered: AgentTool[],
): SessionOptions {
  const { live, fences } = road
  const manualOnly = fences.isManualOnlyRecovery(agentId)
  const mode = live.settings.getPermissionMode()
  return {
    cwd,
    // In "unrestricted" the client itself would approve everything; the runtime alone is switched to it.
    ...(mode !== 'unrestricted' && { permissionMode: mode }),
    ...(model && { model }),
    ...(reasoningEffort && { reasoningEffort }),
    ...(manualOnly ? { allowedTools: [] } : { tools: turnTools(road, turn, agentId, gathered) }),
    canUseTool: permissionCallback(road, turn, manualOnly),
  }
}

/** The chat is the turn's from here on. */
function startTurn({ live, execution }: MessageRoad, turn: RunningTurn, conversation: ConversationSummary): void {
  const { id: conversationId } = conversation
  live.reviseContext(conversationId)
  live.turns.set(conversationId, turn)
  live.usageByConversation.set(conversationId, turn.usage)
  live.lastReplies.delete(conversationId)
  live.emit({ type: 'turn.started', conversationId })
  execution.announce(conversationId)
  if (conversation.contextWindowLimit == null) readContextWindow(live, conversation).catch(() => {})
}

/** A chat without a limit of its own has its companion's. */
async function readContextWindow(live: ChatRuntime, { id, agentId }: ConversationSummary): Promise<void> {
  const revisions = () => [live.contextRevision(id), live.contextRevision(agentId)].join()
  const before = revisions()
  const client = await live.connection.ensureClient()
  const contextWindow = effectiveContextWindow(await client.agents.retrieve(agentId))
  const chat = live.conversations.get(id)
  if (!chat || revisions() !== before || chat.contextWindowLimit != null) return
  live.agentContextWindow.set(agentId, contextWindow)
  live.publishUsage(id, { contextWindow })
}
