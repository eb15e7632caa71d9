// Requests about what is kept: agents, conversations, messages, secrets, and files on this computer.
import { hash } from 'node:crypto'
import { readFile, rm } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { fieldsOf } from '../../../ground/is-record.ts'
import { receivedFolder } from '../received-folder.ts'
import { type Handlers, text } from '../requests.ts'
import type { Runtime } from '../runtime.ts'
import { wordsOf } from '../store/memory/memory-files.ts'
import type {
  Agent,
  AgentUpdate,
  ConversationFields,
  ConversationQuery,
  MessageQuery,
  NewAgent,
} from '../store/store.ts'
import { listFolder } from '../system/list-folder.ts'
import { closeOpenCalls, LATEST } from '../turns/closing-off.ts'
import { contextWindow } from '../turns/context/context-window.ts'
import { compilePrompt } from '../turns/context/prompt.ts'
import { windowOf } from '../turns/new-exchange.ts'

/**
 * Answers requests by reading or changing the store, and a few by going to the disk or to the
 * runtime's skills. What is to be saved for an agent or conversation first passes
 * `withKnownModel`, so an unknown model throws before the store is changed. Agents go out through
 * `onTheWire`, which adds the size of their context window. Requests about one conversation
 * address it through `chatOf`, which leaves `agent_id` out unless it is a non-empty string.
 */
const chatOf = (frame: Record<string, unknown>, agentId: unknown) => ({
  conversation_id: text(frame, 'conversation_id'),
  ...(typeof agentId === 'string' && agentId !== '' && { agent_id: agentId }),
})

export const storeRequests: Handlers = {
  agent_list: async ({ runtime, frame }) => {
    const agents = await runtime.store.listAgents(fieldsOf(frame.query))
    return { agents: agents.map(agent => onTheWire(runtime, agent)) }
  },
  agent_retrieve: async ({ runtime, frame }) => {
    const agent = await runtime.store.retrieveAgent(text(frame, 'agent_id'))
    return { agent: onTheWire(runtime, agent), in_context_message_ids: agent.message_ids }
  },
  agent_create: async ({ runtime, frame }) => {
    const body = fieldsOf(frame.body) as unknown as NewAgent
    // A name of spaces alone counts as none, but a good one is passed on untrimmed.
    if (typeof body.name !== 'string' || body.name.trim() === '') throw new Error('An agent needs a name.')
    const agent = await runtime.store.createAgent(await withKnownModel(runtime, body))
    return { agent: onTheWire(runtime, agent) }
  },
  agent_update: async ({ runtime, frame }) => {
    const update = await withKnownModel(runtime, fieldsOf(frame.body) as AgentUpdate)
    return { agent: onTheWire(runtime, await runtime.store.updateAgent(text(frame, 'agent_id'), update)) }
  },
  async agent_delete({ runtime, chats, frame }) {
    const id = text(frame, 'agent_id')
    // Each loop is stopped and forgotten before the agent goes, so that no running turn still
    // works for an agent that is no longer there.
    for (const loop of chats.of(id)) {
      await loop.abort()
      chats.forget(loop.scope)
    }
    await runtime.store.deleteAgent(id)
    // Comes last, so the received files stay if deleting the agent fails. With `force`, a folder
    // that never existed is no error.
    await rm(receivedFolder(runtime.stateFolder, id), { recursive: true, force: true })
    return {}
  },

  async conversation_list({ runtime, frame }) {
    const { agent_id, ...query } = fieldsOf(frame.query)
    return { conversations: await runtime.store.listConversations(String(agent_id), query as ConversationQuery) }
  },
  conversation_retrieve: async ({ runtime, frame }) => ({
    conversation: await runtime.store.retrieveConversation(chatOf(frame, frame.agent_id)),
  }),
  async conversation_create({ runtime, frame }) {
    const { agent_id, ...fields } = fieldsOf(frame.body)
    const known = await withKnownModel(runtime, fields as ConversationFields)
    return { conversation: await runtime.store.createConversation(String(agent_id), known) }
  },
  async conversation_update({ runtime, frame }) {
    // The agent helps to address the chat and isn't a field to change, so it is split from the
    // rest.
    const { agent_id, ...fields } = fieldsOf(frame.body)
    const update = await withKnownModel(runtime, fields as ConversationFields)
    return { conversation: await runtime.store.updateConversation(chatOf(frame, agent_id), update) }
  },
  async conversation_fork({ runtime: { store, openTurns }, frame }) {
    const { agent_id, id } = await store.forkConversation(chatOf(frame, fieldsOf(frame.body).agent_id))
    const copy = { agent_id, conversation_id: id }
    // A reply that ran in the original doesn't run in the copy.
    const note = openTurns.open(copy)
    // Read from the copy, since the results that are missing have to be added there and not in the
    // original.
    const messages = await store.activeMessages(copy, LATEST)
    const results = closeOpenCalls(messages, store, 'The chat was copied before this tool had finished.')
    // Each call left open gets a result that says why it has none; a chat without open calls is
    // not written to.
    if (results.length > 0) await store.appendMessages(copy, results)
    // Closed only after the results are stored, so the note covers both the reading and the
    // appending.
    note.close()
    // Read anew, because the results were appended after the fork.
    return { conversation: await store.retrieveConversation(copy) }
  },
  async conversation_messages_list({ runtime, frame }) {
    const { agent_id, ...query } = fieldsOf(frame.query)
    const page = await runtime.store.listMessages(chatOf(frame, agent_id), query as unknown as MessageQuery)
    // `next_before` is there only when there are older or further messages to ask for.
    return { messages: page.messages, has_more: page.has_more, ...(page.has_more && { next_before: page.next_before }) }
  },
  async conversation_recompile({ runtime, frame }) {
    const chat = chatOf(frame, fieldsOf(frame.body).agent_id)
    const conversation = await runtime.store.retrieveConversation(chat)
    // The agent comes from the conversation's record, as the frame may not name one.
    const agent = await runtime.store.retrieveAgent(conversation.agent_id)
    const { content } = await compilePrompt(
      runtime.store,
      chat,
      agent,
      conversation,
      windowOf(runtime, agent, conversation),
    )
    // The prompt itself isn't sent. Equal prompts give equal hashes, so comparing two hashes shows
    // whether it has changed.
    return { system_hash: hash('sha256', content) }
  },

  // Only the names go out, never the values.
  secret_list: async ({ runtime, frame }) => ({
    secrets: (await runtime.store.secretNames(text(frame, 'agent_id'))).map(key => ({ key })),
  }),
  async secret_apply({ runtime, frame }) {
    // In `AgentSecrets.apply` a name that is both set and unset keeps its new value: setting A to
    // "1" while unsetting A and B leaves A as "1" and drops B.
    const set = fieldsOf(frame.set) as Record<string, string>
    const unset = Array.isArray(frame.unset) ? (frame.unset as string[]) : []
    await runtime.store.applySecrets(text(frame, 'agent_id'), set, unset)
    return {}
  },

  async list_in_directory({ frame }) {
    const path = text(frame, 'path')
    if (!isAbsolute(path)) throw new Error('The path must be absolute.')
    const entries = await listFolder(path)
    // A missing limit, zero or something that is no number becomes 500.
    const limit = Number(frame.limit) || 500
    const names = (folders: boolean) => entries.filter(({ isFolder }) => isFolder === folders).map(({ name }) => name)
    // Folders take their places first and files get what is left: with a limit of 500 and 480
    // folders, at most 20 files are listed, and with 500 folders none.
    const folders = names(true).slice(0, limit)
    return { folders, files: frame.include_files === true ? names(false).slice(0, limit - folders.length) : [] }
  },
  async read_file({ frame }) {
    const path = text(frame, 'path')
    // A relative path would be resolved against the folder the process runs in, which the client
    // doesn't know.
    if (!isAbsolute(path)) throw new Error('The path must be absolute.')
    // Read as raw bytes so that `wordsOf` can judge them. Where it gives nothing they are decoded
    // as UTF-8 all the same, and invalid bytes turn into replacement characters.
    const bytes = await readFile(path)
    // Of what is no text, the application says so.
    return { content: wordsOf(bytes) ?? bytes.toString() }
  },
  skill_enable({ runtime, frame }) {
    runtime.skills.enable(text(frame, 'skill_path'))
    return {}
  },
  skill_disable({ runtime, frame }) {
    // Disabling goes by the skill's name, enabling by its path.
    runtime.skills.disable(text(frame, 'name'))
    return {}
  },
}

/** An agent may be given a handle or the id of a listed model; what is stored is the handle, and the effort with it. */
async function withKnownModel<T extends { model?: string | null; model_settings?: object | null }>(
  runtime: Runtime,
  fields: T,
): Promise<T> {
  // No model, or null to clear it, needs no lookup, and the settings pass through untouched.
  if (typeof fields.model !== 'string') return fields
  await runtime.models.refresh()
  const model = runtime.models.find(fields.model)
  if (!model) throw new Error(`unknown model: ${fields.model}`)
  // Asked by the name as given, not by the handle, because the id of a listed model can stand for
  // an effort too.
  const effort = runtime.models.effortOf(fields.model)
  // The caller's settings are spread last and win: a model that brings "high" is stored with "low"
  // if `reasoning` says so. The merge is shallow, so a given `reasoning` replaces the whole
  // object, while other keys stand beside the model's effort.
  const settings = effort && { model_settings: { reasoning: { reasoning_effort: effort }, ...fields.model_settings } }
  return { ...fields, model: model.handle, ...settings }
}

function onTheWire(runtime: Runtime, agent: Agent) {
  const model = agent.model ? runtime.models.find(agent.model) : undefined
  // The agent's own limit comes first, then the size worked out from its model. It is null when
  // the agent has no model or the model isn't listed now.
  const size = agent.context_window_limit ?? (model ? contextWindow(agent, null, model) : null)
  return { llm_config: { handle: agent.model, context_window: size }, ...agent }
}
