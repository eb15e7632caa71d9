// One turn of a chat from the person's message to the end of the reply.

import { ModelFailure } from '../models/model.ts'
import type { Runtime } from '../runtime.ts'
import { NotFound, type StoredMessage, type UserMessage } from '../store/store.ts'
import { failureText } from '../system/failure-text.ts'
import { questionTool } from '../tools/question.ts'
import type { ChatLoop, Turn } from './chat-loop.ts'
import { CLOSED, closeOpenCalls, closeUnanswered, LATEST, leaveAtThat } from './closing-off.ts'
import { memoryMark } from './context/prompt.ts'
import { converse } from './converse.ts'
import { append, type Exchange } from './exchange.ts'
import type { Outcome } from './input.ts'
import { newExchange, windowOf } from './new-exchange.ts'
import { rightsOf } from './rights.ts'
import { NOT_AWAITED, NOT_WANTED, tellingOfQuestion } from './strangers-words.ts'
import { subagentTool } from './subagents.ts'

export async function runTurn(runtime: Runtime, loop: ChatLoop, turn: Turn, taken: () => void): Promise<Outcome> {
  const outcome = await answer(runtime, loop, turn, taken)
  const { guest, from } = turn.input
  // Nobody sent this message over a connection: it is a helper's report, which may answer what a guest had asked. How a
  // guest's own message ended is told by whoever took it.
  if (guest && !from) {
    const state = outcome.stopReason === 'end_turn' ? 'done' : 'unanswered'
    runtime.channelTool.tellOf({ agent_id: loop.scope.agent_id, origin: guest.origin, state })
  }
  return outcome
}

async function answer(runtime: Runtime, loop: ChatLoop, turn: Turn, taken: () => void): Promise<Outcome> {
  const { store } = runtime
  const { signal } = turn.stop
  /** Once the chat has the message. */
  let begun: Exchange | undefined
  try {
    const chat = loop.scope
    const agent = await store.retrieveAgent(chat.agent_id)
    if (!turn.input.limits) await runtime.mods.wake(agent.id)
    const conversation = await store.retrieveConversation(chat)
    // The rest of a longer chat is read once its model is known. The message is stored first.
    const messages = await store.activeMessages(chat, LATEST)
    const place = {
      chat,
      agent,
      conversation,
      messages,
      signal,
      stop: turn.stop,
      from: turn.input.from,
      ...rightsOf(turn.input),
      note: turn.note,
    }
    // A question stands in the person's own chat, and their answer repeats it as their message.
    const asking = turn.input.guest ? [] : [questionTool]
    const exchange = await newExchange(runtime, loop, place, [...asking, subagentTool(runtime, loop, place)])
    await append(exchange, closeOpenCalls(messages, store, 'The runtime was closed before this tool had finished.'))
    exchange.start = messages.length
    await append(exchange, [tellingOfQuestion(turn.input.message, messages)])
    taken()
    if (loop.isOvertaken(turn.input)) return { stopReason: 'end_turn' }
    begun = exchange
    await askForMods(runtime, loop, turn, exchange)
    await runtime.models.refresh()
    const about = { conversationId: chat.conversation_id }
    void runtime.mods.tell(agent.id, 'turn.start', about)
    await converse(exchange).finally(async () => {
      // When the runtime is closed, little time is left for the chat to be told that no answer came.
      if (signal.reason !== CLOSED) {
        const mark = memoryMark(store, agent, conversation, windowOf(runtime, agent, conversation))
        const known = mark.then(async mark => ((await exchange.knowsMemory()) ? mark : null))
        loop.seenMemory = await known.catch(() => null)
      }
      void runtime.mods.tell(agent.id, 'turn.end', about)
    })
    return { stopReason: 'end_turn', messages: exchange.messages }
  } catch (error) {
    const note = (ending: (messages: StoredMessage[]) => StoredMessage[]) =>
      begun &&
      append(begun, ending(begun.messages), true).catch(failure =>
        runtime.log(`That could not be noted in the chat: ${failureText(failure)}`),
      )
    const closeOff = (why: string) =>
      note(messages => [
        ...closeUnanswered(messages, store, why),
        ...(turn.input.scheduled === undefined ? [] : leaveAtThat(messages, store, NOT_AWAITED)),
      ])
    if (signal.aborted) {
      await (signal.reason === CLOSED
        ? closeOff(CLOSED.message)
        : note(messages => leaveAtThat(messages, store, NOT_WANTED)))
      return { stopReason: 'cancelled' }
    }
    const message = failureText(error)
    const detail = error instanceof ModelFailure ? error.detail : message
    runtime.log(`A turn of ${loop.scope.conversation_id} failed: ${message}`)
    if (!(error instanceof NotFound)) {
      // Those who listen now get the failure itself.
      if (error instanceof ModelFailure) await closeOff(message)
      loop.say({ message_type: 'error_message', message, error_detail: detail })
    }
    return { stopReason: 'error', error: message, detail }
  }
}

/** Only a person who has just written is there to be asked; all other work goes on without them. */
async function askForMods(runtime: Runtime, loop: ChatLoop, { input, stop }: Turn, { tools }: Exchange): Promise<void> {
  const { mods } = runtime
  const { agent_id } = loop.scope
  const code = await mods.unasked(agent_id)
  const isOfPerson = input.from && !input.guest && !input.limits && input.scheduled === undefined
  if (!code || !isOfPerson) return
  const isAllowed = async () => loop.modeOf(input.client) === 'unrestricted'
  const isSettled = async () => (await isAllowed()) || !(await mods.unasked(agent_id))
  const description = `${code.names}: this lies in the companion’s memory, which is written elsewhere, too. It would run on ${runtime.connection.name}, with all your rights there.`
  const question = {
    tool_name: 'code_in_the_memory',
    tool_call_id: '',
    input: { description, content: code.text },
    permission_suggestions: [],
  }
  const answer = (await isAllowed()) || (await loop.approvals.ask(question, input.from, stop.signal, isSettled))
  // One answer is for all chats that have asked.
  if (await mods.unasked(agent_id)) {
    mods.answered(agent_id, code, answer === true || answer.behavior === 'allow')
    runtime.permissions.onGrant(agent_id)
  }
  const known = new Set(tools.map(({ name }) => name))
  tools.push(...(await mods.tools(agent_id)).filter(({ name }) => !known.has(name)))
}

/** A message that nobody answers: of a stopped queue, or of a tool that outlived its turn. */
export async function storeNotice(
  runtime: Runtime,
  loop: ChatLoop,
  message: UserMessage,
  saysUnanswered = false,
): Promise<void> {
  const { store } = runtime
  const ending = saysUnanswered ? closeUnanswered([message], store, 'It was stopped before an answer began.') : []
  await store.appendMessages(loop.scope, [message, ...ending])
  for (const record of runtime.store.messageRecords(message)) loop.say(record)
}
