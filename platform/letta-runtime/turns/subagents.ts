// Subagents: the companion hands a task to a helper with a context of its own, which works beside the chat and reports.
// A helper's conversation is kept, hidden, with the agent that sent it.
import { randomUUID } from 'node:crypto'
import { messageOf } from '../../../ground/message-of.ts'
import { ModelFailure, plainText } from '../models/model.ts'
import type { Subagent } from '../protocol/pushed-frames.ts'
import type { Runtime } from '../runtime.ts'
import { HEARD_STRANGERS } from '../stranger-mark.ts'
import { failureText } from '../system/failure-text.ts'
import { flag, optional, record, string, type Tool, text } from '../tools/tool.ts'
import type { ChatLoop } from './chat-loop.ts'
import type { ChatState, Helper } from './chat-state.ts'
import { notification } from './client-tools.ts'
import { CLOSED } from './closing-off.ts'
import { converse } from './converse.ts'
import { append } from './exchange.ts'
import { newExchange, type Place } from './new-exchange.ts'
import type { OpenTurn } from './open-turns.ts'
import { rightsOf } from './rights.ts'

/** Whoever sent it only hears why it ended, and would else send another for all of it. */
const MAY_BE_DONE = 'A part of its task may be done already: look before you have that done again.'

/** Ended helpers that the chat's state still lists. */
const MAX_LISTED = 40

/**
 * In the foreground the call waits for `sendHelper` and gives the helper's last words as its
 * result. In the background it returns a fixed sentence at once, and the outcome comes later
 * through `tell`.
 */
export const subagentTool = (runtime: Runtime, loop: ChatLoop, place: Place): Tool => ({
  name: 'Task',
  description:
    'Hands a task to a helper agent with an empty context of its own. It has your memory and tools, sees nothing of this conversation, and gives back its last words.',
  parameters: record(
    {
      description: string('The task in three to five words'),
      prompt: string('Everything the helper has to know'),
      subagent_type: string('What kind of helper it is, such as "general" or "research"'),
      run_in_background: { type: 'boolean', description: 'True: go on at once; the report comes later as a message' },
    },
    ['description', 'prompt'],
  ),
  kind: 'look',
  asksModel: true,
  async run(input, { signal, heardStrangers }) {
    const background = flag(input, 'run_in_background')
    const task = {
      type: optional(input, 'subagent_type') ?? 'general',
      description: text(input, 'description'),
      prompt: text(input, 'prompt'),
      background,
    }
    // A background helper gets a signal that nothing aborts, so it outlives a stop of this turn
    // and ends only through its own `stop`. One in the foreground ends with the turn.
    // `heardStrangers` comes from this call and overrides what `place` says.
    const work = sendHelper(
      runtime,
      loop,
      { ...place, heardStrangers, signal: background ? new AbortController().signal : signal },
      task,
    )
    if (!background)
      return await work.catch(error => {
        throw new Error(`${failureText(error)} ${MAY_BE_DONE}`)
      })
    // Its title may be a stranger's words.
    const remark = heardStrangers ? `\n\n${HEARD_STRANGERS}` : ''
    // Takes the reason as a full sentence, since the warning about work half done follows it
    // directly. The remark on strangers goes last.
    const failed = (why: string) =>
      notification(`Helper “${task.description}” failed`, `${why} ${MAY_BE_DONE}${remark}`, true)
    // Handed over before the outcome is known: these are the words for the case that the runtime
    // ends first.
    const tell = loop.expectReport(failed('It was cut off: the runtime was closed before it had finished.'))
    void work.then(
      report => tell(notification(`Helper “${task.description}” finished`, report, false), place),
      error => {
        // `sendHelper` passes on the abort's reason as the cause. When the runtime is closing,
        // nothing is told here, so the words given to `expectReport` stand.
        if (error.cause === CLOSED) return
        // Whoever stopped it wants no answer to that.
        tell(failed(error.message), error instanceof Stopped ? undefined : place)
      },
    )
    return 'The helper works in the background. Its report will come as a message.'
  },
})

const CANT_KEEP = 'can’t use tools, so nothing was kept in the memory. Choose another model for that.'

/**
 * Thrown in place of whatever error an abort brought about, so that the background branch can tell
 * a stop from a failure.
 */
class Stopped extends Error {}

/**
 * Only `prompt` reaches the helper as a message; `type` and `description` serve the listing and
 * the titles. `background` makes the exchange unhurried, but whether to wait for the report is up
 * to the caller.
 */
export interface Task {
  type: string
  description: string
  prompt: string
  background: boolean
}

/** Gives the last words of the helper. */
export async function sendHelper(
  runtime: Runtime,
  loop: ChatLoop,
  place: Omit<Place, 'chat' | 'messages' | 'stop' | 'note'>,
  task: Task,
): Promise<string> {
  // Ends this helper alone. It is kept in the listed record, so whoever has that record can stop
  // it without stopping the turn.
  const stop = new AbortController()
  const subagent: Helper = {
    subagent_id: `subagent-${randomUUID()}`,
    subagent_type: task.type,
    description: task.description,
    prompt: task.prompt,
    status: 'pending',
    model: place.conversation.model ?? place.agent.model ?? '',
    is_background: task.background,
    start_time: Date.now(),
    duration_ms: 0,
    tool_calls: 0,
    total_tokens: 0,
    error: null,
    conversation_id: null,
    stop,
    guest: place.guest,
  }
  // Room is made before the new one is added; the other way round the list could stand at 41.
  makeRoom(loop.state.subagents)
  loop.state.subagents.set(subagent.subagent_id, subagent)
  loop.state.subagentsChanged()
  const signal = AbortSignal.any([place.signal, stop.signal])
  // Changes the listed record in place and then announces it. The fields go in first because
  // `isAtWork` has to see the new status: only an ended helper gets its duration.
  const change = (fields: Partial<Subagent>) => {
    Object.assign(subagent, fields)
    // While it works, nobody would keep it up to date.
    if (!isAtWork(subagent)) subagent.duration_ms = Date.now() - subagent.start_time
    loop.state.subagentsChanged()
  }
  try {
    return await loop.helpers.run(() => work(runtime, loop, place, subagent, change, signal), signal)
  } catch (error) {
    // The signal decides, not the error: once it is aborted, whatever was thrown counts as a stop.
    const stopped = signal.aborted
    change({ status: stopped ? 'cancelled' : 'failed', error: stopped ? 'Stopped.' : messageOf(error) })
    throw stopped ? new Stopped('The helper was stopped.', { cause: signal.reason }) : error
  }
}

const isAtWork = ({ status }: Subagent) => status === 'running' || status === 'pending'

/**
 * A Map is walked in the order of insertion, so the ones listed longest go first. With 40 listed,
 * one ended helper is dropped, 39 remain and the new one makes 40. Those at work are never
 * dropped, so with more than that working the list grows past the limit.
 */
function makeRoom(subagents: ChatState['subagents']): void {
  for (const [id, subagent] of subagents) {
    if (subagents.size < MAX_LISTED) return
    if (!isAtWork(subagent)) subagents.delete(id)
  }
}

async function work(
  runtime: Runtime,
  loop: ChatLoop,
  place: Omit<Place, 'chat' | 'messages' | 'stop' | 'note'>,
  subagent: Helper,
  change: (fields: Partial<Subagent>) => void,
  signal: AbortSignal,
): Promise<string> {
  const { store } = runtime
  let note: OpenTurn | undefined
  // Set anew, so that time spent waiting for its turn among the helpers doesn't count as work.
  subagent.start_time = Date.now()
  try {
    const { agent } = place
    const conversation = await store.createConversation(agent.id, {
      summary: subagent.description,
      hidden: true,
      is_subagent: true,
      ...(place.conversation.model && { model: place.conversation.model }),
    })
    const chat = { agent_id: agent.id, conversation_id: conversation.id }
    change({ status: 'running', conversation_id: conversation.id })
    note = runtime.openTurns.open(chat)
    const exchange = await newExchange(runtime, loop, {
      agent,
      from: place.from,
      ...rightsOf(place),
      unseen: place.unseen,
      isUnhurried: subagent.is_background,
      heardStrangers: place.heardStrangers,
      toolset: place.toolset,
      chat,
      conversation,
      messages: [],
      signal,
      stop: subagent.stop,
      subagentId: subagent.subagent_id,
      note,
      ...(place.commitPrefix && { commitPrefix: place.commitPrefix }),
    })
    const say = exchange.say
    // After a retry they are told again.
    const calls = new Set<unknown>()
    // Tokens add up over the model's answers: 100 and 20, then 150 and 10, make 280. Calls are
    // counted by distinct id, so one that is told twice still counts once. Every delta is passed
    // on unchanged.
    exchange.say = delta => {
      if (delta.message_type === 'usage_statistics') {
        const { prompt_tokens, completion_tokens } = delta as unknown as Record<string, number>
        change({ total_tokens: subagent.total_tokens + prompt_tokens! + completion_tokens! })
      } else if (delta.message_type === 'tool_call_message') change({ tool_calls: calls.add(delta.id).size })
      say(delta)
    }
    // One that gets certain tools is sent for what they do, and without them it would only claim to have done it.
    const refuseIdle = () => {
      const { title, limits } = exchange.model
      if (place.toolset && limits?.takesTools === false) throw new ModelFailure(`${title} ${CANT_KEEP}`)
    }
    // Asked before the prompt is stored, so a model known to take no tools isn't even tried.
    refuseIdle()
    await append(exchange, [
      { id: store.newMessageId(), role: 'user', content: subagent.prompt, timestamp: Date.now() },
    ])
    await converse(exchange)
    // That the model takes no tools may have turned out only with its answer.
    refuseIdle()
    // Comes after the second refusal, which would otherwise hit a helper already listed as
    // completed.
    change({ status: 'completed' })
    const last = exchange.messages.findLast(message => message.role === 'assistant')
    const report = (last && plainText(last)) || 'The helper ended without a word.'
    // Asked at the end, because the helper may have met strangers' words during its own work. The
    // mark travels with the report into the chat that sent it.
    return exchange.heardStrangers() ? `${report}\n\n${HEARD_STRANGERS}` : report
  } finally {
    // Runs on success, failure and stop alike; the note is undefined if creating the conversation
    // had already failed.
    note?.close()
  }
}
