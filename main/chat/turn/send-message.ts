// The road of a message begins here: at most one send, reply or handed-over message has a chat at any time.
// It goes on in `prepare-turn.ts` (the chat, its place, the session) and `run-turn.ts` (the message leaves, the reply is
// read), and ends in `RunningTurn.finish`. A message for whoever has the chat turns off into `elsewhere/`.
import { randomUUID } from 'node:crypto'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { describeError } from '../../../bridge/describe-error.ts'
import type { ConversationSummary, NotSubmittedReply } from '../../../bridge/records/chat.ts'
import { Refusal } from '../../../bridge/refusal.ts'
import type { SendMessageInput } from '../../../bridge/requests/chat.ts'
import { adoptConnectedModels } from '../../companions/local-models.ts'
import { throwIfStopped } from '../../execution/stop-reason.ts'
import type { MessageRoad } from '../message-road.ts'
import { NeverSent, notSubmitted, stillWorking } from './not-submitted.ts'
import { prepareTurn } from './prepare-turn.ts'
import type { Send, SendOrigin } from './send.ts'

/** Serves the window. A message that surely never left is told as such; of any other failure nobody knows. */
export async function sendMessageForIpc(
  road: MessageRoad,
  input: SendMessageInput,
): Promise<ConversationSummary | NotSubmittedReply> {
  const { live, execution } = road
  const { conversationId: chatId, otid } = input
  const admittedBefore = chatId === null ? undefined : live.admittedInputs.get(chatId)
  let mayHaveLeft = false
  try {
    return await sendMessage(road, input, 'human', () => {
      mayHaveLeft = true
    })
  } catch (failure) {
    const sentence = describeError(failure)
    // Handed in twice, it is taken all the same: the first request tells how that ends.
    if (otid === admittedBefore) throw new Refusal(sentence, { outcome: 'done' })
    const held = chatId === null ? undefined : execution.states.getExecutionState(chatId).pendingDelivery
    const isUnsettled = otid === held?.clientMessageId
    if (isUnsettled || (mayHaveLeft && !(failure instanceof NeverSent))) {
      throw new Refusal(sentence, { outcome: 'unknown', cause: failure })
    }
    // The chip and "Send now" go on naming the former place until the window knows who has the chat.
    const needsPlace = failure instanceof Refusal && failure.reason === 'destination-required'
    if (needsPlace && chatId !== null) execution.getConversationExecution(chatId).catch(() => {})
    return notSubmitted(live, input, failure)
  }
}

/** Reserves the chat before anything is waited for, and gives it back when the reply has it or the send failed. */
export async function sendMessage(
  road: MessageRoad,
  input: SendMessageInput,
  origin: SendOrigin = 'human',
  submissionPossible = () => {},
): Promise<ConversationSummary> {
  const { live, execution, fences } = road
  const { preparingTurns, admittedInputs } = live
  const { agentId, conversationId, otid } = input
  fences.assertRecoveryAdmission(agentId)
  const sentAt = new Date(live.clock.now()).toISOString()
  const preparation = new AbortController()
  /** Under which the chat is reserved: its id, or a stand-in until it has one. */
  let key = conversationId ?? `new:${randomUUID()}`

  const reserve = (chatKey: string) => {
    if (live.isHeld(chatKey)) throw stillWorking()
    preparingTurns.set(chatKey, preparation)
    key = chatKey
    if (chatKey.startsWith('new:')) return
    admittedInputs.set(chatKey, otid)
    execution.publishOwnControls(chatKey)
  }
  const release = () => {
    if (preparingTurns.get(key) === preparation) preparingTurns.delete(key)
  }

  reserve(key)
  try {
    noteLocalModel(road, input)
    await giveWaitingModels(road, agentId, preparation.signal)
    return await prepareOrArchive(road, {
      input,
      origin,
      sentAt,
      signal: preparation.signal,
      submissionPossible,
      reserve(chatId) {
        if (chatId === key) return
        release()
        reserve(chatId)
      },
    })
  } catch (failure) {
    // The window was told that a reply begins. Who sent the message itself learns of the failure by its own request; of
    // the application's own messages nobody else would tell that the reply has ended.
    if (failure instanceof NeverSent && origin !== 'human') {
      live.emit({ type: 'turn.finished', conversationId: key, error: failure.message, unasked: true })
    }
    throw failure
  } finally {
    release()
    if (!key.startsWith('new:')) {
      const isTaken = live.turns.has(key) || live.destinationTurns.has(key)
      if (admittedInputs.get(key) === otid && !isTaken) admittedInputs.delete(key)
      execution.publishOwnControls(key)
    }
  }
}

/** A chat that was made for a message that then couldn't leave is put away again. */
async function prepareOrArchive(road: MessageRoad, send: Omit<Send, 'madeChat'>): Promise<ConversationSummary> {
  const { live, execution, forgetListings } = road
  let made: string | undefined
  let mayHaveLeft = false
  try {
    return await prepareTurn(road, {
      ...send,
      madeChat: chatId => {
        made = chatId
      },
      submissionPossible: () => {
        mayHaveLeft = true
        send.submissionPossible()
      },
    })
  } catch (failure) {
    const isUsed = (chatId: string) =>
      live.turns.has(chatId) ||
      live.destinationTurns.has(chatId) ||
      execution.states.getExecutionState(chatId).pendingDelivery !== undefined
    if (made !== undefined && !mayHaveLeft && !isUsed(made)) {
      const chatId = made
      live.conversations.delete(chatId)
      live.settings.forgetConversation(chatId)
      const archived = live.connection
        .ensureClient()
        .then(client => client.conversations.update(chatId, { archived: true }))
      await archived.catch(() => {})
      forgetListings()
    }
    throw failure
  }
}

/** The next companion of this computer begins with the model that is in use. */
function noteLocalModel({ live }: MessageRoad, { agentId, conversationId, model }: SendMessageInput): void {
  const { conversations, settings } = live
  if (settings.getConnectionConfig().backend !== 'local' || settings.agentsAwaitingModel().includes(agentId)) return
  const known = [conversationId ?? '', mainChatId(agentId)].map(chatId => conversations.get(chatId)?.model)
  const used = model ?? known.find(handle => handle)
  if (used) settings.noteLocalModel(used)
}

async function giveWaitingModels(
  { live, listModels }: MessageRoad,
  agentId: string,
  signal: AbortSignal,
): Promise<void> {
  if (!live.settings.agentsAwaitingModel().includes(agentId)) return
  await live.connection.ensureClient()
  const isAsked = (id: string) => id === agentId
  await adoptConnectedModels(live, await listModels().catch(() => []), isAsked).catch(() => {})
  throwIfStopped(signal)
}
