// Slash commands. Some are done here and leave the chat idle; others have the companion answer, like a message would.

import { messageOf } from '../../../ground/message-of.ts'
import type { Connection } from '../audience.ts'
import { inWords } from '../mods/mods.ts'
import { type Handlers, scopeOf, text } from '../requests.ts'
import type { Runtime } from '../runtime.ts'
import type { ChatLoop } from '../turns/chat-loop.ts'
import { compact } from '../turns/context/compaction.ts'
import { contextWindow } from '../turns/context/context-window.ts'
import { compilePrompt } from '../turns/context/prompt.ts'
import { dreamNow } from '../turns/dream.ts'
import { chosenModel } from '../turns/new-exchange.ts'

/**
 * What each command is given. `args` is already trimmed and is '' when the person wrote none.
 */
interface Call {
  runtime: Runtime
  loop: ChatLoop
  from: Connection
  args: string
}

/** Done: its output. Otherwise what the companion is to answer. */
type Result = string | { prompt: string }

/**
 * Wraps a task in the tag that the default prompt describes as coming from the runtime. With args
 * "names" the lines "The person adds:" and "names" follow the task; with '' they are left out.
 */
const reminder = (task: string, args: string) =>
  `<system-reminder>\n${task}${args ? `\nThe person adds:\n${args}` : ''}\n</system-reminder>`

/**
 * The runtime's own commands by id. A string ends the command at once; an object with `prompt`
 * makes execute_command start a turn with that text. The keys also decide which ids mods can't
 * take.
 */
const COMMANDS: Record<string, (call: Call) => Promise<Result> | Result> = {
  doctor: ({ args }) => ({
    prompt: reminder(
      'The person ran /doctor. Look through your whole memory: files without use, contradictions, missing front matter or index lines, facts in the wrong place. Repair what is plainly wrong, then say shortly what you found and did.',
      args,
    ),
  }),
  init: ({ args }) => ({
    prompt: reminder(
      'The person ran /init. Get to know them and this place: look at the working folder and at what your memory says, write down what will matter later, then say shortly what you have learned and ask what is missing.',
      args,
    ),
  }),
  dream: dreamNow,
  compact: compactNow,
  // The steps build on each other: the commands are asked for after the load, so the count is that
  // of the new state. Problems don't make the command fail; they are added to its output, as in "1
  // mod loaded, 3 commands. 2 problems: …".
  async reload({ runtime, loop }) {
    runtime.mods.forgetRefusal(loop.scope.agent_id)
    const { mods, problems } = await runtime.mods.load()
    const commands = await runtime.mods.commands(loop.scope.agent_id)
    const loaded = `${mods} ${mods === 1 ? 'mod' : 'mods'} loaded, ${commands.length} ${commands.length === 1 ? 'command' : 'commands'}.`
    return problems === 0
      ? loaded
      : `${loaded} ${problems} ${problems === 1 ? 'problem' : 'problems'}: see the mods’ diagnostics.`
  },
}

/**
 * Derived from the table, so a command added there is listed here too.
 */
export const SUPPORTED_COMMANDS = Object.keys(COMMANDS)

/**
 * Everything from the first read to the new prompt happens inside `loop.exclusively`, so the
 * messages that are summarised and the state written afterwards belong to the same stretch of
 * work.
 */
async function compactNow({ runtime, loop }: Call): Promise<string> {
  const { store } = runtime
  const { scope } = loop
  return await loop.exclusively(async () => {
    const agent = await store.retrieveAgent(scope.agent_id)
    const conversation = await store.retrieveConversation(scope)
    // Awaited before the model is chosen, because the choice and the context window after it rest
    // on the refreshed models.
    await runtime.models.refresh()
    const model = chosenModel(runtime, agent, conversation)
    const window = contextWindow(agent, conversation, model)
    const messages = await store.activeMessages(scope)
    const wish = {
      trigger: 'command',
      contextWindow: window,
      signal: loop.closing.signal,
    } as const
    const summary = await compact(store, scope, model, messages, wish)
    // Returns before the chat is marked as summarised and before anything is told or compiled, so
    // an empty result leaves those untouched.
    if (!summary) return 'There is nothing to summarise yet.'
    loop.wasSummarised = true
    for (const record of store.messageRecords(summary)) loop.say(record)
    // The conversation is read again rather than reused: the one from above dates from before the
    // compaction.
    await compilePrompt(store, scope, agent, await store.retrieveConversation(scope), window)
    return 'The earlier part of this chat is now a summary. Nothing of it is lost.'
  })
}

/** What mods add; a mod can't replace a command of the runtime. */
export const commandsFor = async (runtime: Runtime, agentId: string) =>
  (await runtime.mods.commands(agentId)).filter(({ id }) => !Object.hasOwn(COMMANDS, id))

/**
 * Own commands come first. `Object.hasOwn` keeps an id like "constructor" from finding something
 * inherited from Object. Mod commands are looked up at each call, so a reload takes effect with
 * the next one.
 */
async function run(id: string, call: Call): Promise<Result> {
  if (Object.hasOwn(COMMANDS, id)) return await COMMANDS[id]!(call)
  const { agent_id, conversation_id } = call.loop.scope
  const command = (await commandsFor(call.runtime, agent_id)).find(command => command.id === id)
  if (!command) throw new Error(`There is no command /${id}.`)
  const output = await command.run({ args: call.args, agentId: agent_id, conversationId: conversation_id })
  // null is also of type "object", so `output` is tested first; `in` would throw on it. Whatever a
  // mod gives as `prompt` is made a string.
  if (output && typeof output === 'object' && 'prompt' in output) return { prompt: String(output.prompt) }
  return inWords(output) ?? ''
}

export const commandRequests: Handlers = {
  async execute_command(call) {
    const { runtime, chats, connection, frame } = call
    const loop = chats.loop(scopeOf(call))
    const id = text(frame, 'command_id')
    const args = typeof frame.args === 'string' ? frame.args.trim() : ''
    // Tells the chat how the command ended, on success and failure alike. Id "roll" with args "6"
    // gives the input "/roll 6", without args just "/roll".
    const ended = (output: string, success: boolean) =>
      loop.say({
        message_type: 'slash_command_end',
        command_id: id,
        input: args ? `/${id} ${args}` : `/${id}`,
        output,
        success,
      })
    // From here on a failure doesn't reject the request: it becomes a reply with `success: false`
    // and the same text in the end message. A bad scope or a missing id is found before this and
    // leaves no end message.
    try {
      const result = await run(id, { runtime, loop, from: connection, args })
      if (typeof result === 'string') {
        ended(result, true)
        return { output: result }
      }
      // Asked only now, since just the result shows whether a turn is needed; commands that end
      // with a string don't come this far. The error is caught below and told as the command's
      // output.
      if (loop.busy) throw new Error('The chat is busy. Try again when the reply has finished.')
      // The chat is busy from here on, before the command's end is told.
      const message = {
        id: runtime.store.newMessageId(),
        role: 'user',
        content: result.prompt,
        timestamp: Date.now(),
      } as const
      await loop.take({ message, from: connection, client: connection.client })
      const output = `Running /${id}...`
      ended(output, true)
      return { output }
    } catch (error) {
      // An abort, such as when the loop closes during a compaction, is told as a stop and not with
      // the error's own words.
      const wasStopped = error instanceof Error && error.name === 'AbortError'
      const output = wasStopped ? `/${id} was stopped.` : messageOf(error)
      ended(output, false)
      return { success: false, output }
    }
  },
}
