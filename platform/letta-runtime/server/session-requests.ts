// Requests about what happens in a chat now: sessions, input, approvals, stop.
import { fieldsOf } from '../../../ground/is-record.ts'
import { commandsFor, SUPPORTED_COMMANDS } from '../commands/commands.ts'
import type { Scope } from '../protocol/frames.ts'
import type { ApprovalDecision, ExternalTool, ExternalToolResult, InputContent } from '../protocol/requests.ts'
import { type Call, type Handlers, scopeOf, text } from '../requests.ts'
import type { Runtime } from '../runtime.ts'
import type { AgentUpdate, UserMessage } from '../store/store.ts'
import { suitedTo, TOOLSETS } from '../tools/toolset.ts'
import { isMode } from '../turns/calls/permissions.ts'
import { takeFromGuest } from './channel-requests.ts'
import { VERSION } from './version.ts'

/**
 * Maps each request name to a handler that finds the chat a frame is about, takes its loop from
 * `chats` and acts on that loop or on the runtime. `runtime_start` prepares a connection: the
 * client id, tools, limits and modes it sets are what a later `input` on that connection runs
 * under. Status goes out as separate frames on the connection, while the returned object is the
 * direct result. Handlers that only take in a result return null instead. The helpers below
 * resolve the scope, save the chosen model and put the device status together.
 */
export const sessionRequests: Handlers = {
  server_info: ({ runtime, faults }) => ({
    protocol_version: Number(faults.take('server_info', 'protocol') ?? 1),
    letta_code_version: VERSION,
    backend: runtime.store.backend,
  }),

  async sync(call) {
    const { chats, connection, frame, faults } = call
    const scope = scopeOf(call)
    const loop = chats.loop(scope)
    // Awaited, so the device status is on its way before the loop's state is told.
    if (frame.force_device_status === true) await tellDevice(call, scope)
    loop.state.tell(connection, faults.take('sync', 'no-queue') === undefined)
    if (frame.recover_approvals === true) loop.approvals.repeat(connection)
    return {}
  },

  async runtime_start(call) {
    const { runtime, chats, connection, frame } = call
    const { id, permission_mode } = fieldsOf(frame.client_info)
    // The id counts only on a connection of the account; from others, and when it is empty, the
    // client stays as it was.
    if (connection.isOfAccount && typeof id === 'string' && id) {
      connection.client = id
      // Modes are kept by client, so this one is set under the new id on every loop there is now,
      // not just on the chat being started.
      if (isMode(permission_mode)) for (const loop of chats.all) loop.setMode(id, permission_mode)
    }
    // Should the lookup throw, nobody listens and no limits change, but the client id and modes
    // from above are already set.
    const scope = await startedScope(call)
    // An observer only watches: tools, folder, limits, mode and model of the chat are left as they
    // are.
    const observes = frame.preserve_skill_sources === true
    const loop = chats.loop(scope)
    // Whoever begins to watch in the middle of an answer would have only the rest of it until it ends.
    const missed = observes && !connection.hears(scope) && loop.draft
    // `missed` has to be worked out before this, as it asks whether the connection already hears
    // the chat. There is no await from reading the draft to sending it, so no new delta can slip
    // in between and arrive twice or out of order.
    connection.listen(scope, observes)
    for (const delta of missed ? runtime.store.messageRecords(missed) : [])
      connection.send({ type: 'stream_delta', runtime: scope, delta })
    if (!observes) {
      // The connection starts with no tools of its own; `runtime_external_tools_update` offers
      // them afterwards.
      loop.clientTools.offer(connection, [])
      // A missing `cwd` leaves the folder alone, while an empty one puts it back to the default.
      if (typeof frame.cwd === 'string') runtime.setFolder(scope, frame.cwd || runtime.defaultCwd)
      const { model, reasoning_effort, allowed_tools } = fieldsOf(frame.execution_settings)
      const mode = isMode(frame.mode) ? frame.mode : undefined
      // With a list of tools the mode belongs to this connection's limits and the loop's own mode
      // isn't touched. An empty list is still a list: it sets limits that allow no tool by name.
      if (Array.isArray(allowed_tools)) loop.limits.set(connection, { allowedTools: new Set(allowed_tools), mode })
      else {
        // Limits from an earlier start would otherwise go on applying to this connection's input.
        loop.limits.delete(connection)
        if (mode) loop.setMode(connection.client, mode)
      }
      // An unknown model throws here, after listening and limits are in place, and then no status
      // follows.
      await choose(runtime, scope, model, reasoning_effort)
    }
    // Told after the settings above, so that folder, mode and model in it are the new ones.
    if (frame.force_device_status === true) await tellDevice(call, scope)
    loop.state.tell(connection)
    if (frame.recover_approvals === true) loop.approvals.repeat(connection)
    return { runtime: scope }
  },

  runtime_external_tools_update(call) {
    // Anything but a list counts as an empty offer.
    const tools = Array.isArray(call.frame.tools) ? (call.frame.tools as ExternalTool[]) : []
    call.chats.loop(scopeOf(call)).clientTools.offer(call.connection, tools)
    return {}
  },

  external_tool_result(call) {
    call.chats.loop(scopeOf(call)).clientTools.settle(call.frame as unknown as ExternalToolResult)
    return null
  },

  lend_tools({ runtime, connection }) {
    runtime.borrowedTools.arrive(connection)
    return {}
  },

  tools_lent({ runtime, frame }) {
    const { request_id = '', tools } = frame
    // Settled even when `tools` is no list, with an empty one in its place, so that a malformed
    // answer still reaches `settle`.
    runtime.borrowedTools.settle({ type: 'tools_lent', request_id, tools: Array.isArray(tools) ? tools : [] })
    return null
  },

  change_device_state(call) {
    const { mode } = call.frame
    if (!isMode(mode)) throw new Error(`There is no permission mode "${mode}".`)
    call.chats.loop(scopeOf(call)).setMode(call.connection.client, mode)
    return {}
  },

  async input(call) {
    const payload = fieldsOf(call.frame.payload)
    // What the person says in the same chat is none of the gateway's business.
    const loop = call.chats.loop(scopeOf(call, { deaf: Boolean(payload.guest) }))
    // An answer to an approval goes to the loop's approvals and makes no message.
    if (payload.kind === 'approval_response') {
      loop.approvals.answer(text(payload, 'request_id'), payload.decision as ApprovalDecision, call.connection.client)
      return {}
    }
    if (payload.kind !== 'message') throw new Error(`There is no input of the kind "${payload.kind}".`)
    // Id and time are given here, not by the sender; `otid` is carried along only when it is a
    // string.
    const message: UserMessage = {
      id: call.runtime.store.newMessageId(),
      role: 'user',
      content: stored(payload.content as InputContent),
      timestamp: Date.now(),
      ...(typeof payload.otid === 'string' && { otid: payload.otid }),
    }
    if (payload.guest) await takeFromGuest(call, loop, message)
    else {
      const { connection } = call
      // The limits that `runtime_start` set for this very connection; other connections to the
      // same chat have their own or none.
      const limits = loop.limits.get(connection)
      const scheduled = payload.unasked === true ? '' : undefined
      const isOptional = payload.optional === true
      await loop.take({ message, from: connection, client: connection.client, limits, scheduled, isOptional })
    }
    return {}
  },

  async abort(call) {
    await call.chats.loop(scopeOf(call)).abort()
    return {}
  },

  recover_approvals(call) {
    // The same repeat that `sync` and `runtime_start` do on request, but here its result is
    // reported.
    return { recovered: call.chats.loop(scopeOf(call)).approvals.repeat(call.connection) }
  },

  update_toolset(call) {
    const scope = scopeOf(call)
    const id = text(call.frame, 'toolset_preference')
    // Checked before anything is stored, so an unknown id leaves the preference as it was.
    if (!TOOLSETS.some(set => set.id === id)) throw new Error(`There is no toolset "${id}".`)
    call.runtime.setToolset(scope, id)
    return { toolset_preference: id }
  },

  set_faults({ frame, faults }) {
    // Exactly "1" is needed; "true" is refused as well.
    if (process.env.BUILT_IN_SCRIPTS !== '1') throw new Error('This runtime makes no faults on demand.')
    // These rules are what `take` looks up in `server_info` and `sync`.
    faults.set(text(frame, 'rules'))
    return {}
  },
}

/**
 * "default" names the main chat of whichever agent is meant, so there the frame's agent is looked
 * up. Another conversation knows its agent, and the frame's `agent_id` is ignored: "c7" sent with
 * agent "a1" gets the agent that is on record for "c7".
 */
async function startedScope({ runtime, frame }: Call): Promise<Scope> {
  const conversation_id = text(frame, 'conversation_id')
  const agent_id = typeof frame.agent_id === 'string' ? frame.agent_id : ''
  if (conversation_id === 'default')
    return { agent_id: (await runtime.store.retrieveAgent(agent_id)).id, conversation_id }
  return { agent_id: (await runtime.store.retrieveConversation({ conversation_id })).agent_id, conversation_id }
}

/**
 * A session's model and effort stay on the conversation; what isn't given stays as it was. A main chat has none of its
 * own: clients show the agent's for it.
 */
async function choose(runtime: Runtime, scope: Scope, model: unknown, effort: unknown): Promise<void> {
  const update: Pick<AgentUpdate, 'model' | 'model_settings'> = {}
  if (typeof model === 'string' && model !== '') {
    let found = runtime.models.find(model)
    if (!found) {
      // Another computer of the account, that was just started, hasn't read its models yet.
      await runtime.models.refresh(true)
      found = runtime.models.find(model)
    }
    if (!found) throw new Error(`unknown model: ${model}`)
    // The handle is saved, even if the model was asked for by another name.
    update.model = found.handle
  }
  // An effort that is given wins over the one that comes with the model, which is looked up by the
  // name as sent. With neither, the saved effort stays.
  const level =
    typeof effort === 'string' ? effort : typeof model === 'string' ? runtime.models.effortOf(model) : undefined
  if (level) update.model_settings = { reasoning: { reasoning_effort: level } }
  // Without a choice nothing is written.
  if (Object.keys(update).length === 0) return
  if (scope.conversation_id === 'default') await runtime.store.updateAgent(scope.agent_id, update)
  else await runtime.store.updateConversation(scope, update)
}

/**
 * Plain text passes unchanged. Of a list, each part that isn't text is taken for an image, and its
 * `media_type` becomes `mimeType`.
 */
const stored = (content: InputContent): UserMessage['content'] =>
  typeof content === 'string'
    ? content
    : content.map(part =>
        part.type === 'text'
          ? { type: 'text', text: part.text }
          : { type: 'image', data: part.source.data, mimeType: part.source.media_type },
      )

/**
 * Sent only to the connection that asked, not to others that listen to the chat.
 */
async function tellDevice(call: Call, scope: Scope): Promise<void> {
  const device_status = await deviceStatus(call, scope)
  call.connection.send({ type: 'update_device_status', runtime: scope, device_status })
}

/** The handle of the one that answers in this chat; "" when none is chosen. */
async function modelOf({ store }: Runtime, scope: Scope): Promise<string> {
  // The agent is read only when the conversation has no model of its own.
  const { model } = await store.retrieveConversation(scope)
  return model ?? (await store.retrieveAgent(scope.agent_id)).model ?? ''
}

async function deviceStatus({ runtime, chats, connection }: Call, scope: Scope) {
  const loop = chats.loop(scope)
  const memory = runtime.store.memory(scope.agent_id).folder
  const cwd = runtime.folderOf(scope)
  const commands = await commandsFor(runtime, scope.agent_id)
  // The preference may be "auto": then `current_toolset` is the one suited to the chat's model,
  // while `current_toolset_preference` still says "auto". For a toolset that was picked both are
  // the same, and no model is looked up.
  const toolset = runtime.toolsetOf(scope)
  return {
    memory_directory: memory,
    current_working_directory: cwd,
    current_permission_mode: loop.modeOf(connection.client),
    supported_commands: SUPPORTED_COMMANDS,
    mod_commands: commands.map(({ id, description, args }) => ({ id, description, args })),
    current_connection_id: runtime.connection.id,
    available_toolsets: TOOLSETS.map(({ id, display_name, description }) => ({ id, display_name, description })),
    current_toolset: toolset === 'auto' ? suitedTo(await modelOf(runtime, scope)) : toolset,
    current_toolset_preference: toolset,
    current_available_skills: runtime.skills.list(memory, cwd),
  }
}
