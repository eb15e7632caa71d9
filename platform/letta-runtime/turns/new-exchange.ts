// What a turn and a subagent's work have in common: the chosen model, the tools, and who is asked for a permission.

import { dirname } from 'node:path'
import type { Connection } from '../audience.ts'
import { ASSUMED_WINDOW } from '../models/listing/model-facts.ts'
import { type Model, ModelFailure } from '../models/model.ts'
import type { Scope } from '../protocol/frames.ts'
import type { Guest } from '../protocol/requests.ts'
import type { Runtime } from '../runtime.ts'
import { toldOf } from '../store/memory/memory-files.ts'
import type { Agent, Conversation, ToolCallPart } from '../store/store.ts'
import { holdsStrangers, quotesStrangers } from '../stranger-mark.ts'
import { HiddenSecrets } from '../tools/hidden-secrets.ts'
import { memoryTools } from '../tools/memory.ts'
import { isNameOfPlace } from '../tools/places.ts'
import { SeenFiles } from '../tools/seen-files.ts'
import { knowsNote } from '../tools/seen-notes.ts'
import { shellTool } from '../tools/shell.ts'
import { type Skill, skillsFor, skillTool } from '../tools/skill.ts'
import type { Tool, ToolContext } from '../tools/tool.ts'
import { toolsOf } from '../tools/toolset.ts'
import { CHANNEL_TOOL } from './calls/channel-tool.ts'
import { permit } from './calls/permit.ts'
import type { ChatLoop } from './chat-loop.ts'
import { ContextRoom, contextWindow } from './context/context-window.ts'
import { noteOfPrompt } from './context/core-memory.ts'
import { correctedNotes } from './context/corrected-notes.ts'
import { strangersPrompt, systemPrompt } from './context/prompt.ts'
import { littleRoom } from './context/small-models.ts'
import { changedSince, notesToTell, type ToldNotes } from './context/told-notes.ts'
import { append, type Exchange, type Told } from './exchange.ts'
import type { OpenTurn } from './open-turns.ts'
import { addresseeOf, asPlainTalk } from './plain-answers.ts'
import type { Rights } from './rights.ts'
import { changesMemory, isDirect, NOTES_CLOSED, ofRoom, roomOf, tellingOfStrangers } from './strangers-words.ts'

export interface Place extends Rights {
  chat: Scope
  agent: Agent
  conversation: Conversation
  messages: Exchange['messages']
  signal: AbortSignal
  /** Ends this work alone. */
  stop: AbortController
  /** Who is asked for permissions. */
  from: Connection | null
  /** It goes on beside the chat, and nobody would see what it asks. */
  unseen?: boolean | undefined
  /** Nobody waits for it. */
  isUnhurried?: boolean
  /** Whoever sent it off had read strangers' words. */
  heardStrangers?: boolean | undefined
  /** In place of all that the chat has. */
  toolset?: string | undefined
  note?: OpenTurn
  /** Set for the work of a subagent: what it says goes out under this id. */
  subagentId?: string
  /** Begins the messages of its memory commits. */
  commitPrefix?: string
}

const toldTo = new WeakMap<Guest, Told>()

/**
 * Whether the calls of earlier answers were about the note. One that failed since the last message may be mended at once;
 * later its text may be older than the prompt's.
 */
function isNamedBefore({ messages, start }: Exchange, path: string): boolean {
  const last = messages.findLastIndex(({ role }) => role === 'assistant')
  const failed = messages
    .slice(start)
    .flatMap(message =>
      message.role === 'toolResult' && message.isError && message.toolName.startsWith('memory_')
        ? message.toolCallId
        : [],
    )
  const calls = messages
    .slice(0, last)
    .flatMap(message => (message.role === 'assistant' ? message.content.filter(part => part.type === 'toolCall') : []))
  return calls.some(
    ({ id, arguments: input }) =>
      !failed.includes(id) && (input.path === path.replace(/\.md$/, '') || JSON.stringify(input).includes(path)),
  )
}

/** `further`: tools of this work alone. */
export async function newExchange(
  runtime: Runtime,
  loop: ChatLoop,
  place: Place,
  further: Tool[] = [],
): Promise<Exchange> {
  const { store } = runtime
  const { chat, agent, conversation, signal, subagentId } = place
  const own = !subagentId
  const room = roomOf(place.guest, loop.scope.conversation_id)
  let heardStrangers = place.heardStrangers === true || place.guest?.known === false
  const seen = own ? loop.seenFiles : new SeenFiles()
  const reach = () => ({
    agentId: agent.id,
    memory: store.memory(agent.id),
    cwd: runtime.folderOf(loop.scope),
    stateFolder: runtime.stateFolder,
    onlyConversation: place.guest?.known === false ? loop.scope.conversation_id : undefined,
    onlyRoom: room,
  })
  const contextFor = (call: ToolCallPart): ToolContext => ({
    ...reach(),
    skillFolders,
    conversationId: chat.conversation_id,
    store,
    forGuest: place.guest !== undefined,
    secrets: async () =>
      new HiddenSecrets(
        await store.secretValues(agent.id),
        text => isNameOfPlace(text, reach().cwd),
        call.name === shellTool.name ? String(call.arguments.command) : '',
      ),
    withoutStrangers: place.unseen,
    heardStrangers: exchange.heardStrangers(),
    seen,
    isOnlyInPrompt: async (path, text) =>
      !isNamedBefore(exchange, path) && (await exchange.system()).includes(noteOfPrompt(path, toldOf(text))),
    changedNotes: () => changedSince(told, reach().memory),
    window: exchange.window,
    callId: call.id,
    signal,
    commitPrefix: place.commitPrefix ?? '',
  })
  await store
    .memory(agent.id)
    .ensureAuthor?.()
    .catch(error => runtime.log(`The memory of ${agent.id} names no author: ${error.message}`))
  let system: Promise<string> | undefined
  const skills = skillsFor(runtime.skills, reach())
  const skillFolders = skills.flatMap(({ source, path }) => (source === 'global' ? [dirname(path)] : []))
  const gather = () => toolsFor(runtime, loop, place, skills, further)
  const tools = await gather()
  let told: ToldNotes = new Map()
  const prompt = async () => {
    told = await notesToTell(store.memory(agent.id)).catch(() => new Map())
    const window = windowOf(runtime, agent, conversation)
    const surroundings = {
      cwd: runtime.folderOf(loop.scope),
      isHelper: !own,
      isOfAccount: store.backend === 'api',
      hasTools: tools.length > 0,
    }
    if (place.guest?.known === false) return strangersPrompt(store, agent, conversation, window, surroundings)
    const corrected = correctedNotes(exchange.messages, store.memory(agent.id))
    return systemPrompt(store, chat, agent, conversation, window, own ? loop.seenMemory : null, {
      ...surroundings,
      corrected,
    })
  }
  /** What it had changed in its memory stood in the chat, and now only a new prompt tells of it. */
  const forgot = () => {
    system = undefined
    if (!own) return
    loop.seenMemory = null
    loop.wasSummarised = true
  }
  const isChannelTool = ({ name }: { name: string }) => name === CHANNEL_TOOL
  const lacksChannelTool = () =>
    tools.some(isChannelTool) && exchange.model.limits !== undefined && !space.callable().some(isChannelTool)
  let found: Model | undefined
  const exchange: Exchange = {
    chat,
    store,
    // Not before it is asked: a message is stored even when no model can answer it.
    get model() {
      if (!found) exchange.findModel()
      return found!
    },
    findModel() {
      const model = chosenModel(runtime, agent, conversation)
      found = (place.isUnhurried && model.unhurried) || model
    },
    effort: effortOf(agent, conversation),
    system: () => (system ??= prompt()),
    tools,
    async gatherTools() {
      tools.splice(0, tools.length, ...(await gather()))
    },
    messages: place.messages,
    start: place.messages.length,
    added: [],
    read: () => (room && own && isDirect(place.guest) ? ofRoom(exchange.messages, exchange.start, room) : exchange),
    heardStrangers: () =>
      (heardStrangers ||= exchange.messages
        .slice(exchange.start)
        .some(message => holdsStrangers(message) || quotesStrangers(message))),
    signal,
    contextFor,
    seen,
    async knowsMemory() {
      const context = contextFor({ type: 'toolCall', id: '', name: '', arguments: {} })
      const knows = async (path: string) => await knowsNote(path, await context.memory.read(path), context)
      const changed = await context.changedNotes()
      return (await Promise.all(changed.map(knows))).every(Boolean)
    },
    say: delta => loop.say(delta, subagentId),
    phase: state => own && loop.state.enter(state),
    executing(callId, name, running) {
      if (own) loop.state.runs(callId, name, running)
      const event = { conversationId: chat.conversation_id, tool: name, callId }
      void runtime.mods.tell(agent.id, running ? 'tool.start' : 'tool.end', event)
    },
    draft: message => place.note?.draft(message),
    // Only chats that the person reads: a hidden one, or one with a system text of its own, belongs to a program.
    isTheirs: own && !place.guest && !conversation.hidden && typeof conversation.system !== 'string',
    remark() {
      const { limits, handle, title } = exchange.model
      if (!exchange.isTheirs || !limits) return undefined
      const inPart = space.readInPart()
      if (inPart || !place.from) return inPart
      // What the person has set themselves is no news.
      const window = exchange.model.contextWindow
      const said = littleRoom(title, window, tools, limits.remedy)
      return said && runtime.tellsOnce(`${handle} ${window}`) ? said : undefined
    },
    notify: text => loop.notify(text),
    interrupt: () => place.stop.abort(),
    async permit(tool, call, context, asksAnyway, hasAsked) {
      if (context.heardStrangers && changesMemory(tool, call.arguments, context)) {
        return { behavior: 'deny', message: NOTES_CLOSED }
      }
      return permit({ runtime, loop, place, context }, tool, call, asksAnyway, hasAsked)
    },
    async beforeStep() {
      if (own) await append(exchange, loop.notices.take(place))
      // A summary that makes room now would no longer tell.
      exchange.heardStrangers()
      exchange.findModel()
      if (await space.keepWithin()) forgot()
    },
    offered: () => space.offered(),
    get overhead() {
      return space.overhead
    },
    get window() {
      return contextWindow(agent, conversation, exchange.model)
    },
    addressee: () =>
      own && tools.some(isChannelTool)
        ? addresseeOf(exchange.messages[exchange.start], place.guest, place.scheduled !== undefined)
        : undefined,
    awaitedBy() {
      if (!exchange.addressee()) return undefined
      if (!place.guest) return place.isOptional ? undefined : 'person'
      return place.guest.origin.isQuestion === true ? 'sender' : undefined
    },
    isScheduled: place.scheduled !== undefined,
    maySayNothing: own && place.isOptional === true,
    get told() {
      return (own && place.guest && toldTo.get(place.guest)) || 'nothing'
    },
    set told(told) {
      if (own && place.guest) toldTo.set(place.guest, told)
    },
    owesMore() {
      if (exchange.awaitedBy() !== 'sender') return
      runtime.channelTool.tellOf({ agent_id: agent.id, origin: place.guest!.origin, state: 'unfinished' })
    },
    sendsTo: () => (lacksChannelTool() ? exchange.addressee() : undefined),
    fitting: () => (lacksChannelTool() ? asPlainTalk(space.fitting()) : space.fitting()),
    async makeRoom(refusal) {
      system = undefined
      if (await space.afterRefusal(refusal)) forgot()
    },
  }
  const space = new ContextRoom(exchange, () => exchange.window, own ? loop.summaryPause : { until: 0 }, runtime.log)
  return exchange
}

export function chosenModel(runtime: Runtime, agent: Agent, conversation: Conversation): Model {
  const model = connectedModel(runtime, agent, conversation)
  if (model) return model
  const handle = conversation.model ?? agent.model
  throw new ModelFailure(`The model "${handle}" isn’t connected. Connect its provider or choose another model.`)
}

/** The same, or undefined when it isn't connected now. */
export function connectedModel({ models }: Runtime, agent: Agent, conversation: Conversation): Model | undefined {
  const handle = conversation.model ?? agent.model
  return handle ? models.find(handle) : models.default
}

/** How much the chosen model takes; what may be assumed of one that isn't connected now. */
export function windowOf(runtime: Runtime, agent: Agent, conversation: Conversation): number {
  const model = connectedModel(runtime, agent, conversation)
  return model ? contextWindow(agent, conversation, model) : ASSUMED_WINDOW
}

const effortOf = (agent: Agent, conversation: Conversation): string | null => {
  for (const settings of [conversation.model_settings, agent.model_settings]) {
    const reasoning = settings?.reasoning as { reasoning_effort?: unknown } | undefined
    if (typeof reasoning?.reasoning_effort === 'string') return reasoning.reasoning_effort
  }
  return null
}

async function toolsFor(
  runtime: Runtime,
  loop: ChatLoop,
  place: Place,
  skills: Skill[],
  further: Tool[],
): Promise<Tool[]> {
  const { scope } = loop
  const { guest, limits } = place
  const set = toolsOf(place.toolset ?? runtime.toolsetOf(scope), skillTool(runtime.skills, skills), further)
  const isStranger = guest?.known === false
  const own = isStranger ? set.filter(tool => !memoryTools.includes(tool)) : set.map(tellingOfStrangers)
  if (place.toolset) return own
  const all = [
    ...runtime.channelTool.tools(scope.agent_id, guest),
    ...(await lentTools(runtime, loop, place)),
    // Only the person knows what their own code gives away.
    ...(isStranger ? [] : await runtime.mods.tools(scope.agent_id)),
    ...own,
  ]
  // The client's tool wins over one of the runtime's with the same name.
  const named = new Map<string, Tool>()
  for (const tool of all) if (!named.has(tool.name)) named.set(tool.name, tool)
  return [...named.values()].filter(({ name }) => limits?.allowedTools.has(name) ?? true)
}

/** The application's own tools, such as the person's calendar: those of whoever began the work. They aren't for a guest. */
async function lentTools({ borrowedTools }: Runtime, { clientTools, scope }: ChatLoop, place: Place): Promise<Tool[]> {
  const { guest, limits, from, client } = place
  if (guest) return []
  const whenBack = (signal: AbortSignal) => borrowedTools.whenHere(client, signal)
  const ofSession = clientTools.tools(client, whenBack)
  // What begins by itself may meet the tools of a session that ends, or of one whose message still waits.
  if (limits || (from && ofSession.length > 0)) return ofSession
  const lent = await borrowedTools.toolsFor(scope, place)
  return lent ? clientTools.lent(lent, whenBack) : ofSession
}
