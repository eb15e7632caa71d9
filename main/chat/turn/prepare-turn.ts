// From a reserved chat to a reply that runs: everything that has to be so before the message may leave, in its order.
import { homedir } from 'node:os'
import type { AgentClient, MessageContent, SessionOptions } from '#letta-client'
import { mainChatAgent } from '../../../bridge/chat/main-chat.ts'
import type { ModelSummary } from '../../../bridge/records/agents.ts'
import type { ConversationSummary, MissingTools } from '../../../bridge/records/chat.ts'
import type { SendMessageInput } from '../../../bridge/requests/chat.ts'
import { effectiveContextWindow, modelOf } from '../../companions/agent-record.ts'
import { startsFresh } from '../../companions/starts-fresh.ts'
import { closeClient } from '../../execution/computers/registry.ts'
import { awaitMove } from '../../execution/moves/await-move.ts'
import { waitWhileBusyElsewhere } from '../../execution/owner/busy-elsewhere.ts'
import { throwIfStopped } from '../../execution/stop-reason.ts'
import type { Live } from '../../live/live.ts'
import type { AgentTool } from '../../tools/agent-tool.ts'
import { mainChatSummary, toConversationSummary } from '../conversation-summary.ts'
import type { MessageRoad } from '../message-road.ts'
import { type Admission, admit, assertMayWriteTo, sourceCheck } from './admission.ts'
import { chatTitle } from './chat-title.ts'
import { sendToCurrentDestination } from './elsewhere/destination-send.ts'
import { followsOwner, sendToOwner } from './elsewhere/follow-owner.ts'
import { messageContent } from './message-content.ts'
import { resolvePdfs } from './pdf-text.ts'
import { runTurn } from './run-turn.ts'
import { RunningTurn } from './running-turn.ts'
import type { Send } from './send.ts'
import { permissionCallback } from './turn-approvals.ts'
import { connectorTools, followupTools, turnTools } from './turn-tools.ts'

/** Completes once the reply has started, or the message was handed to whoever has the chat. */
export async function prepareTurn(road: MessageRoad, send: Send): Promise<ConversationSummary> {
  const { live, execution, fences } = road
  const { input, signal } = send
  const checkSource = sourceCheck(live, signal)
  if (input.conversationId !== null) {
    await awaitMove(execution, input.conversationId, signal)
    checkSource()
    const state = execution.states.getExecutionState(input.conversationId)
    if (followsOwner(state)) return sendToOwner(road, input.conversationId, send)
  }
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
  const justRead = await waitWhileBusyElsewhere(execution, known, signal)
  fences.assertRecoveryAdmission(known.agentId)
  // The chat may have been busy with a reply that moved to another computer when it ended.
  await execution.moves.catchUp(known.id)
  const content = messageContent(text, attachments)
  const admission = await admit(execution, known.id, isNewChat, signal, justRead)
  if (admission === 'follow') {
    checkSource()
    return sendToCurrentDestination(road, known, content, send)
  }
  return beginReply(road, send, known, content, admission, checkSource).catch(failure => {
    closeClient(admission.runner?.client)
    throw failure
  })
}

/**
 * `runner` is the other computer that runs the reply; null when it runs here. Another computer gets no folder and no tools
 * of this one, except the one with which the companion asks the person something.
 */
async function beginReply(
  road: MessageRoad,
  send: Send,
  known: ConversationSummary,
  content: MessageContent,
  { runner, validate }: Admission,
  checkSource: () => void,
): Promise<ConversationSummary> {
  const { live, execution } = road
  const { signal } = send
  // The window knows only the folders of the selected companion's chats: what waited in another's names none.
  const cwd = send.input.cwd || (live.settings.getConversationCwd(known.id) ?? homedir())
  const input = { ...send.input, cwd }
  checkSource()
  // The application's own messages change none of the person's choices, nor does what waited until they were elsewhere.
  const isHuman = send.origin === 'human'
  const isChoice = isHuman && send.input.cwd !== ''
  const isHere = !runner && !live.settings.isOnOwnServer()
  if (isChoice) live.settings.setAgentId(known.agentId)
  if (isChoice && isHere && live.settings.rememberCwd(known.id, cwd)) {
    // The next new chat begins there.
    live.emit({ type: 'settings.updated', settings: live.settings.getSettings() })
  }
  const ownFolder = isHuman && isHere ? cwd : known.cwd
  const conversation = asSent(live, { ...known, cwd: runner ? (runner.cwd ?? '') : ownFolder }, input)
  // Making another place ready took time, in which a reply may have begun there; or a schedule has one written here.
  if (runner) await waitWhileBusyElsewhere(execution, conversation, signal, true)
  const missing: MissingTools[] = []
  const lent: AgentTool[] | Promise<AgentTool[]> = runner
    ? []
    : connectorTools(road, conversation.agentId, !isHuman, signal, one => missing.push(one))
  const [gathered] = await Promise.all([lent, validate()])
  checkSource()
  if (!runner) gathered.unshift(...(await followupTools(road, conversation, send)))

  const client = runner?.client ?? (await live.connection.ensureClient())
  checkSource()
  const turn = new RunningTurn(road, conversation.id, input.otid, validate)
  turn.unasked = !isHuman
  turn.executionClient = runner?.client
  turn.executionConnectionId = runner?.connectionId
  // The turn's own session tells of the helpers there.
  if (runner) live.stopRemoteHelperObserver(conversation.id)
  const options = sessionOptions(road, turn, conversation.agentId, input, gathered)
  turn.session = client.resumeSession(mainChatAgent(conversation.id) ?? conversation.id, options)
  await awaitSession(turn, signal, checkSource)
  startTurn(road, turn, conversation, client, missing)
  send.submissionPossible()
  void runTurn(road, turn, content, send)
  return conversation
}

/** The chat of the message, made or named when need be. */
async function findConversation(
  road: MessageRoad,
  { input, madeChat }: Send,
  title: string,
): Promise<ConversationSummary> {
  const { live, forgetListings } = road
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
  assertMayWriteTo(road, conversation, agentId)
  const { archived } = conversation
  if (conversation.title !== '' && !archived) return conversation
  // Whoever writes in an archived chat, which a search leads to, wants to find it again.
  const change = { ...(conversation.title === '' && { summary: title }), ...(archived && { archived: false }) }
  const changed = await client.conversations.update(chatId, change)
  forgetListings()
  return toConversationSummary(live, changed)
}

/** The chat as this message makes it. */
function asSent(live: Live, known: ConversationSummary, input: SendMessageInput): ConversationSummary {
  const { id, agentId, contextWindowLimit = null } = known
  const { model = known.model, reasoningEffort = known.effort } = input
  if (model !== known.model) {
    live.reviseContext(id)
    live.agentContextWindow.delete(agentId)
    live.publishUsage(id, { contextTokens: null, contextWindow: contextWindowLimit })
  }
  const conversation = { ...known, updatedAt: live.clock.now(), model, effort: reasoningEffort }
  live.conversations.set(id, conversation)
  return conversation
}

/** A server that can't be reached is noticed here, where the message can still go back to the person. */
async function awaitSession(turn: RunningTurn, signal: AbortSignal, checkSource: () => void): Promise<void> {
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
  const manualOnly = road.fences.isManualOnlyRecovery(agentId)
  const { executionClient: isElsewhere, executionConnectionId: connectionId, openedIn: mode } = turn
  return {
    ...(isElsewhere ? connectionId && { computer: { connectionId } } : !road.live.settings.isOnOwnServer() && { cwd }),
    // In "unrestricted" the client itself would approve everything; the runtime alone is switched to it.
    ...(mode !== 'unrestricted' && { permissionMode: mode }),
    ...(model && { model }),
    ...(reasoningEffort && { reasoningEffort }),
    ...(manualOnly ? { allowedTools: [] } : { tools: turnTools(road, turn, agentId, gathered) }),
    canUseTool: permissionCallback(road, turn, manualOnly),
  }
}

/** The chat is the turn's from here on. */
function startTurn(
  road: MessageRoad,
  turn: RunningTurn,
  conversation: ConversationSummary,
  client: AgentClient,
  missing: MissingTools[],
): void {
  const { live, execution } = road
  const { id: conversationId } = conversation
  live.reviseContext(conversationId)
  live.turns.set(conversationId, turn)
  const before = live.usageByConversation.get(conversationId)
  live.usageByConversation.set(conversationId, {
    contextTokens: before?.contextTokens ?? null,
    contextWindow: conversation.contextWindowLimit ?? before?.contextWindow ?? live.inheritedWindow(conversation),
    promptTokens: 0,
    completionTokens: 0,
  })
  live.lastReplies.delete(conversationId)
  live.emit({ type: 'turn.started', conversationId, ...(missing.length > 0 && { missingTools: missing }) })
  execution.announce(conversationId)
  if (conversation.contextWindowLimit == null) readContextWindow(road, client, conversation).catch(() => {})
}

/** A chat without a limit of its own has its companion's, unless it has another model. */
async function readContextWindow(
  { live, listModels }: MessageRoad,
  client: AgentClient,
  { id, agentId, model }: ConversationSummary,
): Promise<void> {
  const revisions = () => [live.contextRevision(id), live.contextRevision(agentId)].join()
  const before = revisions()
  const agent = await client.agents.retrieve(agentId)
  const isOther = mainChatAgent(id) === null && model !== null && model !== modelOf(agent)
  // Replies tell the size of their model more exactly than the list.
  if (isOther && live.usageByConversation.get(id)?.contextWindow) return
  const contextWindow = isOther ? listedWindow(await listModels(), model) : effectiveContextWindow(agent)
  const chat = live.conversations.get(id)
  if (!chat || revisions() !== before || chat.contextWindowLimit != null) return
  if (!isOther) live.agentContextWindow.set(agentId, contextWindow)
  live.publishUsage(id, { contextWindow })
}

/** `wanted`: a handle, or the id of a model with one of its efforts. */
const listedWindow = (models: ModelSummary[], wanted: string) =>
  models.find(({ id, handle, reasoning }) => [id, handle, ...reasoning.map(tier => tier.id)].includes(wanted))
    ?.contextWindow ?? null
