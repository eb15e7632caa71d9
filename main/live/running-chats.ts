// What runs, whoever began it: the window, a bot, a schedule, a reminder, a dream. Every room asks here, and none keeps
// an answer of its own.
//
// What this application began stands in `LiveChats`. Of the rest the runtime tells: it is asked once for the state of
// each chat, and from then on tells every change. A reply that nobody here began is followed to its end, so that it is
// shown, asked about and stopped like any other.
import { setTimeout as wait } from 'node:timers/promises'
import type { AgentClient, AppServerClient, Frame } from '#letta-client'
import { isHelperAtWork } from '../../bridge/chat/helper-status.ts'
import { mainChatAgent, mainChatId } from '../../bridge/chat/main-chat.ts'
import { describeError } from '../../bridge/describe-error.ts'
import { isRecord } from '../../ground/is-record.ts'
import type { ControlConnection } from '../runtime/control-connection.ts'
import { deviceStatus, isEmptyList, isIdleLoop, observeRuntimeIdle } from '../runtime/control-probes.ts'
import { systemClock } from '../system/clock.ts'
import { every } from '../system/every.ts'
import { type FollowedNeeds, FollowedReply } from './followed-reply.ts'
import type { HelperFeed } from './helper-feed.ts'
import type { LiveChats } from './live-chats.ts'
import { readPages } from './record-pages.ts'
import { runtimeScope } from './runtime-scope.ts'
import type { DestinationWatch } from './turn.ts'

const ASKED_AT_ONCE = 50
const LOOK_MS = 5000
const REST_LOOK_MS = 250
/** Bots make chats that nobody here hears of. */
const NEW_CHATS_MS = 30_000

export interface RunningNeeds extends LiveChats, FollowedNeeds {
  control: ControlConnection
  helpers: HelperFeed
  connection: {
    readonly client: AgentClient | null
    readonly cloudLink: object | null
    ensureClient(): Promise<AgentClient>
  }
}

/** What the runtime last told of a chat. */
interface Heard {
  agentId: string
  replies: boolean
  queues: boolean
  hasHelpers: boolean
  /** The last message that it answers came from Telegram or Discord. */
  isForChannel: boolean
}

const NOTHING = { replies: false, queues: false, hasHelpers: false, isForChannel: false }

const isBusy = ({ replies, queues, hasHelpers }: Heard) => replies || queues || hasHelpers

export class RunningChats {
  readonly #live: RunningNeeds
  #client: AppServerClient | null = null
  #heard = new Map<string, Heard>()
  readonly #followed = new Map<string, FollowedReply>()
  /** Chats in which the runtime had helpers: it doesn't tell when there are none any more. */
  readonly #withHelpers = new Set<string>()
  /** Completes when all chats that there were are known. */
  #listing: Promise<void> = Promise.resolve()
  /** Completes when it is known under which connection id the runtime goes on Ruror Oviva. */
  #naming: Promise<void> | null = null
  /** When each companion's chats were last looked through. */
  #lookedAt = new Map<string, number>()
  #stopLooking = () => {}
  /** Until then every chat has the mode with which the runtime begins: "standard". */
  #hasToldModes = false

  constructor(live: RunningNeeds) {
    this.#live = live
    live.control.keepOpen(client => this.#begin(client))
  }

  /** Whether anything works for a companion, or for any; also a helper or a message that waits. The runtime is asked. */
  async isAtWork(agentId?: string): Promise<boolean> {
    if (this.#worksHere(agentId)) return true
    const { control } = this.#live
    if (!control.hasTarget) return false
    // A runtime that can't be asked may be at work.
    const client = await control.connect().then(
      () => this.#client,
      () => null,
    )
    if (!client) return true
    await this.#look(client, agentId)
    const busy = [...this.#heard].filter(([, heard]) => isBusy(heard) && (!agentId || heard.agentId === agentId))
    const idle = busy.map(async ([chatId, { agentId: id }]) => {
      const isIdle = await this.#saysIdle(client, chatId, id)
      // Whatever the runtime told before its answer has been heard by now, a helper's end too.
      return isIdle && !this.#heard.get(chatId)?.hasHelpers
    })
    return (await Promise.all(idle)).includes(false) || this.#worksHere(agentId)
  }

  /** Waits until nothing works any more, for a while at most, and tells whether that is so. */
  async restsWithin(waitMs: number, agentId?: string, signal?: AbortSignal): Promise<boolean> {
    const waitsUntil = performance.now() + waitMs
    while (await this.isAtWork(agentId)) {
      if (performance.now() >= waitsUntil) return false
      await wait(REST_LOOK_MS, undefined, { signal })
    }
    return true
  }

  /** For a change that restarts the runtime, named as in "switching mods on or off". */
  async assertNothingRuns(change: string): Promise<void> {
    if (!(await this.isAtWork())) return
    throw new Error(
      `A reply is still being written, and ${change} restarts the runtime it is running in. Wait for it to finish, or stop it, then try again.`,
    )
  }

  /** Whether a reply runs in the chat, as far as it was heard. */
  isRunning(chatId: string): boolean {
    const heard = this.#heard.get(chatId)
    return this.#isOurs(chatId) || (heard !== undefined && (heard.replies || heard.queues))
  }

  /** The reply of a chat that somebody else began, while it runs. */
  followedReply(chatId: string): DestinationWatch | undefined {
    const watch = this.#followed.get(chatId)?.watch
    return watch?.running ? watch : undefined
  }

  /** The chats whose replies somebody else began. */
  get followedChats(): string[] {
    return [...this.#followed.keys()].filter(chatId => this.followedReply(chatId))
  }

  /** To be told of each chat that comes up, so that a new one isn't found only by the next look. */
  noteChat(chatId: string, agentId: string): void {
    if (!this.#client || !agentId || this.#heard.has(chatId)) return
    const asking = this.#ask(this.#client, [[chatId, agentId]])
    this.#listing = this.#listing.then(() => asking)
  }

  /** For a reply of this application that leaves a helper's question open: it is put to the person again at once. */
  goOnWith(chatId: string): void {
    const heard = this.#heard.get(chatId)
    // One that still followed an earlier reply wasn't asked.
    this.#followed.get(chatId)?.close()
    if (heard) this.#attend(chatId, heard)
  }

  /** Whether a connection that Ruror Oviva names is this application's own runtime, also as it was called before. */
  async isHere(connectionId: string): Promise<boolean> {
    const { settings } = this.#live
    if (!settings.isOwnRuntime(connectionId) && connectionId.startsWith('app-server')) {
      await this.#listing
      await this.#naming
    }
    return settings.isOwnRuntime(connectionId)
  }

  /** Whose chat it is; null for one that was never heard of. */
  agentOf(chatId: string): string | null {
    return this.#heard.get(chatId)?.agentId ?? null
  }

  /** Whether Stop reaches something that no reply of this application stands for. */
  canStop(chatId: string): boolean {
    const { commandRuns, turns } = this.#live
    return !turns.has(chatId) && (commandRuns.has(chatId) || this.followedReply(chatId) !== undefined)
  }

  /**
   * Brings the person's permission mode to every chat. The runtime keeps one for each, and in any of them a schedule, a
   * command or a helper may begin something by itself.
   */
  applyPermissionMode(): void {
    if (!this.#client) return
    for (const [chatId, { agentId }] of this.#heard) this.#tellMode(this.#client, chatId, agentId)
  }

  #tellMode(client: AppServerClient, chatId: string, agentId: string): void {
    const type = 'change_device_state'
    const mode = this.#live.settings.getPermissionMode()
    // A server of one's own outlives the application, and its chats keep what they were told before.
    this.#hasToldModes ||= mode !== 'standard' || this.#live.settings.getConnectionConfig().backend === 'remote'
    const runtime = runtimeScope(chatId, agentId)
    if (this.#hasToldModes) client.send({ type, request_id: client.nextRequestId(type), runtime, mode })
  }

  /** Ends what the runtime does in a chat where no reply is shown: a command and its answer, or helpers. */
  async stop(chatId: string): Promise<void> {
    const heard = this.#heard.get(chatId)
    const { client } = this.#live.connection
    const works = this.#live.commandRuns.has(chatId) || (heard && isBusy(heard))
    if (!works || !client) return
    const session = client.resumeSession(mainChatAgent(chatId) ?? chatId)
    await session.abort().catch(() => {})
    await session.close()
  }

  /** What others began goes on, unwatched. With a `reason` the window is told that it was cut off. */
  leaveAll(reason?: string): void {
    for (const reply of [...this.#followed.values()]) reply.close(reason)
    this.#followed.clear()
    this.#heard.clear()
    for (const chatId of this.#withHelpers) this.#noteHelpers(chatId, [])
  }

  /**
   * A preparation may be for any companion, so it counts for all. A chat that is only held, because nobody knows what
   * became of a message, doesn't count.
   */
  #worksHere(agentId?: string): boolean {
    const { turns, destinationTurns, destinationWatches, preparingTurns, commandsRunning } = this.#live
    if (preparingTurns.size > 0) return true
    const chats = [
      ...[...turns].filter(([, turn]) => !turn.handoffBlocked),
      ...[...destinationTurns].filter(([, turn]) => !turn.acceptanceUnknown),
      ...[...destinationWatches].filter(([, watch]) => watch.running),
      ...commandsRunning,
    ]
    return chats.some(([chatId]) => !agentId || this.#live.agentIdFor(chatId) === agentId)
  }

  /** Whoever began it here shows it and asks for it. */
  #isOurs(chatId: string): boolean {
    const { turns, preparingTurns, intentionPreparations, commandsRunning } = this.#live
    const preparation = preparingTurns.get(chatId)
    return turns.has(chatId) || commandsRunning.has(chatId) || (!!preparation && intentionPreparations.has(preparation))
  }

  #begin(client: AppServerClient): void {
    this.#client = client
    this.#heard = new Map()
    this.#lookedAt = new Map()
    this.#naming = null
    client.onMessage(frame => {
      if (this.#client === client) this.#hear(frame)
    })
    client.onDisconnect(() => {
      if (this.#client !== client) return
      this.#client = null
      this.#heard = new Map()
      this.#stopLooking()
    })
    this.#stopLooking()
    const stopAttending = every(systemClock, LOOK_MS, () => {
      for (const [chatId, heard] of this.#heard) this.#attend(chatId, heard)
    })
    const stopListing = every(systemClock, NEW_CHATS_MS, () => void this.#look(client))
    this.#stopLooking = () => {
      stopAttending()
      stopListing()
    }
    void this.#look(client)
  }

  /** Asks after the chats that aren't known yet, of one companion or of all. */
  #look(client: AppServerClient, agentId?: string): Promise<void> {
    const looking = this.#listing
      .then(() => this.#askAfterNew(client, agentId))
      .catch(error => {
        if (this.#client === client) {
          console.warn(`[tallowmere] the chats couldn't be looked through: ${describeError(error)}`)
        }
      })
    this.#listing = looking
    return looking
  }

  async #askAfterNew(client: AppServerClient, only?: string): Promise<void> {
    const { now } = systemClock
    const { connection, agentNames } = this.#live
    const { agents, conversations } = await connection.ensureClient()
    const ids = only
      ? [only]
      : (await readPages(page => agents.list(page))).map(({ id, name }) => {
          if (name && !agentNames.has(id)) agentNames.set(id, name)
          return id
        })
    if (ids[0]) this.#naming ??= this.#learnName(ids[0])
    await this.#ask(
      client,
      ids.map(id => [mainChatId(id), id]),
    )
    for (const agentId of ids) {
      const last = this.#lookedAt.get(agentId)
      if (last !== undefined && now() - last < LOOK_MS) continue
      this.#lookedAt.set(agentId, now())
      // All chats the first time. After that only new ones are missing, and those are on the first page.
      const pages = last === undefined ? Number.POSITIVE_INFINITY : 1
      const listed = await readPages(
        page => conversations.list({ agentId, archiveStatus: 'all', order: 'desc', ...page }),
        pages,
      )
      await this.#ask(
        client,
        listed.map(({ id }) => [id, agentId]),
      )
    }
  }

  async #ask(client: AppServerClient, chats: [chatId: string, agentId: string][]): Promise<void> {
    const unknown = chats.filter(([chatId]) => !this.#heard.has(chatId))
    for (const [chatId, agentId] of unknown) {
      this.#heard.set(chatId, { agentId, ...NOTHING })
      this.#tellMode(client, chatId, agentId)
    }
    while (unknown.length > 0 && this.#client === client) {
      const asked = unknown.splice(0, ASKED_AT_ONCE)
      await Promise.all(asked.map(chat => this.#saysIdle(client, ...chat)))
      for (const [chatId] of asked) {
        if (this.#withHelpers.has(chatId) && this.#heard.get(chatId)?.hasHelpers === false)
          this.#noteHelpers(chatId, [])
      }
    }
  }

  #noteHelpers(chatId: string, helpers: unknown[]): void {
    const isAtWork = helpers.some(helper => isRecord(helper) && isHelperAtWork(helper))
    if (isAtWork) this.#withHelpers.add(chatId)
    else this.#withHelpers.delete(chatId)
    this.#live.helpers.settleFromSnapshot(chatId, helpers)
  }

  /** Any chat's status tells it. */
  async #learnName(agentId: string): Promise<void> {
    const { connection, control, settings } = this.#live
    if (!connection.cloudLink) return
    const status = await deviceStatus(control, runtimeScope(mainChatId(agentId), agentId)).catch(() => null)
    if (status?.current_connection_id) settings.noteOwnRuntime(status.current_connection_id)
  }

  #saysIdle(client: AppServerClient, chatId: string, agentId: string): Promise<boolean> {
    return observeRuntimeIdle(client, runtimeScope(chatId, agentId))
  }

  #hear({ type, runtime, loop_status, queue, subagents, delta }: Frame): void {
    if (!isRecord(runtime)) return
    const { agent_id: agentId, conversation_id: id } = runtime
    if (typeof agentId !== 'string' || typeof id !== 'string') return
    const chatId = id === 'default' ? mainChatId(agentId) : id
    const heard = this.#heard.get(chatId) ?? { agentId, ...NOTHING }
    if (type === 'update_loop_status') heard.replies = !isIdleLoop(loop_status)
    else if (type === 'update_queue') heard.queues = !isEmptyList(queue)
    else if (type === 'update_subagent_state' && Array.isArray(subagents)) {
      heard.hasHelpers = subagents.some(helper => isRecord(helper) && isHelperAtWork(helper))
      this.#noteHelpers(chatId, subagents)
    } else if (type === 'stream_delta' && isRecord(delta) && delta.message_type === 'user_message') {
      heard.isForChannel = JSON.stringify(delta.content ?? '').includes('<channel-notification ')
    } else return
    this.#heard.set(chatId, heard)
    this.#attend(chatId, heard)
  }

  #attend(chatId: string, { replies }: Heard): void {
    const { client } = this.#live.connection
    if (!replies || !client || this.#isOurs(chatId) || this.#followed.has(chatId)) return
    const reply = new FollowedReply(this.#live, client, chatId, {
      isOurs: () => this.#isOurs(chatId),
      isForChannel: () => this.#heard.get(chatId)?.isForChannel === true,
      mayEnd: () => !this.#heard.get(chatId)?.replies || this.#isOurs(chatId),
      ended: () => {
        if (this.#followed.get(chatId) === reply) this.#followed.delete(chatId)
      },
    })
    this.#followed.set(chatId, reply)
  }
}
