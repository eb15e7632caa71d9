// A reply from the last checks before the message leaves until its end, whatever that is.
import { LettaConnectionError, LettaTimeoutError, type MessageContent, neverLeft } from '#letta-client'
import { describeError } from '../../../bridge/describe-error.ts'
import { blockHandoffControls, isHandoffError, observeTurnExecution } from '../../execution/owner/handoff.ts'
import type { Live } from '../../live/live.ts'
import { runtimeScope } from '../../live/runtime-scope.ts'
import type { DesktopAcceptance } from '../../live/turn.ts'
import { settledWithin } from '../../system/settled-within.ts'
import type { MessageRoad } from '../message-road.ts'
import { type ReadReply, readReply } from './read-reply.ts'
import type { RunningTurn } from './running-turn.ts'
import type { Send, SendOrigin } from './send.ts'
import { watchSilence } from './silence-watch.ts'

/** How long the news of a dead runtime may take after its sockets have closed. */
const LOSS_NEWS_MS = 3000
const CONNECTION_LOST = 'The connection was lost before this reply ended. Check the chat before you send again.'
const NOT_SENT = 'The connection was lost before your message left. Nothing was sent.'
const UNCERTAIN =
  'Delivery acceptance is uncertain. Keep the original input ID held; inspect it in Letta before resending.'
const UNCERTAIN_HOLD = 'SDK delivery acceptance is uncertain; do not replay this input.'
const NO_RESULT =
  'The source stream ended without a terminal result. Native continuation or ownership is uncertain; queued messages and source controls are held.'
const MOVED_ON =
  'Letta reports that this conversation moved or has conflicting listeners. Continuation may still be running elsewhere; queued messages and source controls are held.'

/** Never fails: every outcome ends the turn or holds it. */
export async function runTurn(
  road: MessageRoad,
  turn: RunningTurn,
  message: MessageContent,
  send: Send,
): Promise<void> {
  const { live, execution } = road
  const reply: ReadReply = { hasResult: false }
  try {
    await sendAndRead(road, turn, message, send, reply)
  } catch (error) {
    reply.failure = turn.delivery === 'sent' ? describeError(error) : await sendFailure(road, turn, error)
  }
  if (turn.delivery === 'sent' && !reply.hasResult && !turn.isOver) {
    await runtimeLoss(road, turn)
    if (live.connection.cloudLink) blockHandoffControls(execution, turn, NO_RESULT)
    turn.mayGoOn = reply.failure === undefined && !live.connection.server
    reply.failure ??= CONNECTION_LOST
  }
  if (reply.failure && live.connection.cloudLink && isHandoffError(reply.failure)) {
    blockHandoffControls(execution, turn, MOVED_ON)
  } else if (reply.hasResult && !turn.nativeTeleportPending) {
    // What held it is settled, unless the companion has moved on by itself.
    turn.handoffBlocked = false
  }
  turn.finish(turn.lostBecause ?? reply.failure)
}

/** The road while all goes well. It ends early when the turn has ended before its message left. */
async function sendAndRead(
  road: MessageRoad,
  turn: RunningTurn,
  message: MessageContent,
  { origin, sentAt }: Send,
  reply: ReadReply,
): Promise<void> {
  const { live, execution, fences, followups } = road
  const { conversationId: chatId, session } = turn
  const agentId = live.agentIdFor(chatId)
  if (!agentId) throw new Error('Cannot verify recovery admission for this conversation.')
  fences.assertRecoveryAdmission(agentId)
  const manualOnly = fences.isManualOnlyRecovery(agentId)
  await checkPlace(road, turn)
  // An approval that an earlier session left unanswered would hold this message up.
  if (!manualOnly) await session.recoverPendingApprovals().catch(() => {})
  if (turn.isOver) return
  // When the person changes the mode, the replies that run are told; this one didn't yet.
  const mode = live.settings.getPermissionMode()
  if (!manualOnly && (mode === 'unrestricted' || mode !== turn.openedIn)) {
    await session.setPermissionMode(mode)
    if (turn.isOver) return
  }
  fences.assertRecoveryAdmission(agentId)
  const observe = origin === 'human' ? followups.markInput(agentId, chatId, turn.otid, sentAt) : null
  await checkPlace(road, turn)
  if (turn.isOver) return

  const acceptance = desktopAcceptance(road, turn, agentId)
  await deliver(turn, message, origin)
  turn.desktopAcceptance = acceptance
  // Stop may have come while the message was on its way, and the runtime then knew of nothing to stop.
  if (turn.stopped) session.abort().catch(() => {})
  recordPlace(road, turn)
  observeTurnExecution(execution, turn)
  observe?.(textOf(message))
  console.log(`[turn] ${chatId}: sent, waiting for the runtime`)

  const silence = watchSilence(road, turn)
  await readReply(road, turn, reply, silence.heard).finally(silence.end)
}

const textOf = (message: MessageContent) =>
  typeof message === 'string' ? message : message.flatMap(part => (part.type === 'text' ? part.text : [])).join('\n')

async function deliver(turn: RunningTurn, message: MessageContent, origin: SendOrigin): Promise<void> {
  turn.delivery = 'leaving'
  try {
    await turn.session.send(message, { otid: turn.otid, ...(origin === 'controller' && { unasked: true }) })
    turn.delivery = 'sent'
  } catch (error) {
    turn.delivery = neverLeft(error) ? 'waiting' : 'uncertain'
    throw error
  }
}

/** Why the message hasn't left, or that nobody knows whether it has. */
async function sendFailure(road: MessageRoad, turn: RunningTurn, error: unknown): Promise<string> {
  if (turn.delivery === 'uncertain' && road.live.connection.cloudLink) holdUncertain(road, turn)
  if (!isLostLine(error)) return describeError(error)
  await runtimeLoss(road, turn)
  return turn.delivery === 'uncertain' ? CONNECTION_LOST : NOT_SENT
}

/** Whether the connection has failed, and not the request itself. */
function isLostLine(error: unknown): boolean {
  if (neverLeft(error)) return !(error as Error).cause || isLostLine((error as Error).cause)
  return error instanceof LettaConnectionError || error instanceof LettaTimeoutError
}

/** Learns under which connection the runtime takes the turn, and makes sure that the chat may still run there. */
async function checkPlace({ live }: MessageRoad, turn: RunningTurn): Promise<void> {
  if (!turn.executionConnectionId) {
    const status = await turn.session.deviceStatus().catch(() => null)
    const reported = status?.current_connection_id
    if (live.settings.isOnOwnServer()) noteServersFolder(live, turn.conversationId, status?.current_working_directory)
    // Another place is never this application's own runtime, whatever it calls itself.
    if (reported && !(turn.executionClient && /^app-server(-|$)/.test(reported))) turn.executionConnectionId = reported
    if (reported && !turn.executionClient && live.connection.cloudLink) live.settings.noteOwnRuntime(reported)
  }
  await turn.validateExecutionSource(turn.executionConnectionId)
}

function noteServersFolder(live: Live, chatId: string, cwd: unknown): void {
  const known = live.conversations.get(chatId)
  if (!known || typeof cwd !== 'string' || known.cwd === cwd) return
  const conversation = { ...known, cwd }
  live.conversations.set(chatId, conversation)
  live.emit({ type: 'conversation.updated', conversation })
}

function desktopAcceptance({ live }: MessageRoad, turn: RunningTurn, agentId: string): DesktopAcceptance | undefined {
  const { server, cloudLink: link } = live.connection
  const { executionConnectionId: connectionId } = turn
  if (turn.executionClient || !server || !link || !connectionId) return undefined
  const account = live.settings.getSettings().connectionRevision
  return { account, agentId, link, server, generation: live.control.controlGeneration(), connectionId }
}

/** The message has left: that its place can't be noted doesn't end the reply. */
function recordPlace({ live, execution }: MessageRoad, turn: RunningTurn): void {
  const { conversationId, executionConnectionId } = turn
  try {
    if (turn.executionClient) execution.states.recordSelectedExecution(conversationId, executionConnectionId)
    else execution.states.recordDesktopExecution(conversationId, executionConnectionId)
    execution.moves.replyBegan(conversationId, executionConnectionId)
    if (live.connection.cloudLink) execution.publish(conversationId)
  } catch (error) {
    console.warn(`[turn] ${conversationId}: where it runs could not be saved: ${describeError(error)}`)
  }
}

/** The message may have arrived. It isn't sent again, and nothing else is until that is settled. */
function holdUncertain({ live, execution }: MessageRoad, turn: RunningTurn): void {
  const { conversationId, otid } = turn
  turn.submissionUnknown = true
  blockHandoffControls(execution, turn, UNCERTAIN)
  const agentId = live.agentIdFor(conversationId)
  if (!agentId) return
  const { conversation_id } = runtimeScope(conversationId, agentId)
  const delivery = { agentId, conversationId: conversation_id, clientMessageId: otid }
  try {
    execution.publish(conversationId, execution.states.blockExecution(conversationId, UNCERTAIN_HOLD, delivery))
    execution.held.follow(conversationId)
  } catch (error) {
    console.warn(`[turn] ${conversationId}: the uncertain delivery could not be saved: ${describeError(error)}`)
  }
}

/** A runtime of this application that died ends the turn itself, and says so. */
async function runtimeLoss({ live }: MessageRoad, turn: RunningTurn): Promise<void> {
  if (!live.connection.server || turn.executionClient || turn.isOver || turn.handoffBlocked || turn.lostBecause) return
  await settledWithin(live.clock, turn.ended, LOSS_NEWS_MS)
}
