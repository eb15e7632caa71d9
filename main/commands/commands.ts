// Slash commands that the runtime carries out in a chat: its own, and those that mods add.
import type { RuntimeScope } from '#letta-client'
import { describeError } from '../../bridge/describe-error.ts'
import type { ActivityPhase } from '../../bridge/records/chat.ts'
import type { ChatCommandList, CommandResult } from '../../bridge/requests/commands.ts'
import { assertWritableConversation } from '../chat/writable.ts'
import { runtimeScope } from '../live/runtime-scope.ts'
import type { ControlLease } from '../runtime/control-connection.ts'
import { deviceStatus, observeRuntimeIdle, runtimeIdle } from '../runtime/control-probes.ts'
import { readAdvertisedCommands } from './advertised-commands.ts'
import { assertCommandAdmission, type CloudAccount, type CommandLease, type CommandRoad } from './command-admission.ts'
import { endInStream, isAbout, isReplyTo } from './command-frames.ts'
import { type BuiltInCommand, type Command, checkArguments, isRecompile, needsNoTools } from './command-line.ts'
import { CommandRun, CommandUncertain } from './command-run.ts'
import { CommandSlots, slotKey } from './command-slots.ts'

const BUILT_IN_LIMIT_MS = 15 * 60_000
const MOD_LIMIT_MS = 60_000
/** They always have the companion answer. */
const REPLYING: readonly string[] = ['doctor', 'init'] satisfies BuiltInCommand[]

/**
 * What is needed to recognize a late end: the client that asked, the scope and generation it asked
 * in, and the id of the request.
 */
interface Sent {
  lease: CommandLease
  requestId: string
}

/**
 * A command passes through three layers. #run counts it as running, #admitAndRun takes the chat's
 * slot and turns an uncertain end into a result, and #dispatch checks admission on the control
 * connection and follows the run. Refusals reject and say that nothing was sent where that is so.
 * A command whose end is unknown resolves with uncertain true, and its chat stays held until
 * #watchForStragglerEnd hears the end or the holds of that runtime are dropped.
 */
export class Commands {
  readonly #road: CommandRoad
  readonly #slots = new CommandSlots()

  constructor(road: CommandRoad) {
    this.#road = road
  }

  /** What the connection tells of its changes. */
  readonly forLowerRooms = {
    // Frees the held chats of this runtime and no others. Commands in flight keep their slots.
    clearQuarantineForNewRuntime: (identity: string) => this.#slots.endHoldsOf(identity),
    // Does the reverse: slots in flight are given up, while held chats stay held.
    releaseCommandSlots: () => this.#slots.releaseAll(),
  }

  async runCommand(chatId: string, id: BuiltInCommand, typed: string): Promise<CommandResult> {
    const args = typed.trim()
    checkArguments(id, args)
    const result = await this.#run(chatId, { id, args, isMod: false })
    // Both change what the context holds, so the last token count is dropped. An uncertain end has
    // success false and leaves the count as it was.
    if (result.success && (id === 'compact' || id === 'recompile')) {
      this.#road.live.publishUsage(chatId, { contextTokens: null })
    }
    return result
  }

  /**
   * With isMod set, the id is looked up among the mods' commands alone and the limit is one minute
   * instead of fifteen. The arguments are trimmed but not checked, as their meaning is up to the
   * mod.
   */
  runChatCommand(chatId: string, id: string, typed: string): Promise<CommandResult> {
    return this.#run(chatId, { id, args: typed.trim(), isMod: true })
  }

  /**
   * A runtime that can't be asked gives an empty list with the reason in error, so the caller
   * needn't catch that. A chat without a known companion still rejects.
   */
  async listChatCommands(chatId: string): Promise<ChatCommandList> {
    const { live, execution } = this.#road
    const scope = this.#scopeOf(chatId)
    const list = { agentId: scope.agent_id, conversationId: chatId, commands: [], error: null }
    if (execution.states.executionTarget()) {
      const error =
        "This chat runs on the selected computer, which has its own mods. Tallowmere can't list them from here."
      return { ...list, error }
    }
    try {
      const { mods } = readAdvertisedCommands(await deviceStatus(live.control, scope))
      return { ...list, commands: mods.map(command => ({ ...command, source: 'mod' })) }
    } catch (error) {
      return { ...list, error: describeError(error) }
    }
  }

  #scopeOf(chatId: string): RuntimeScope {
    const agentId = this.#road.live.agentIdFor(chatId)
    if (!agentId) throw new Error('Open the chat first.')
    return runtimeScope(chatId, agentId)
  }

  /** The chat reads as running from the first moment to the last. */
  async #run(chatId: string, command: Command): Promise<CommandResult> {
    const { commandsRunning } = this.#road.live
    // A count, not a flag, because a second command is counted before its slot refuses it: 1
    // becomes 2 and then 1 again, and the first command's chat goes on reading as running.
    commandsRunning.set(chatId, (commandsRunning.get(chatId) ?? 0) + 1)
    try {
      return await this.#admitAndRun(chatId, command)
    } finally {
      const left = commandsRunning.get(chatId)! - 1
      if (left > 0) commandsRunning.set(chatId, left)
      else commandsRunning.delete(chatId)
    }
  }

  async #admitAndRun(chatId: string, command: Command): Promise<CommandResult> {
    const { live } = this.#road
    // Generation, identity and account are read before the first await, so that a reconnect during
    // any later wait shows as a difference.
    const epoch = live.control.controlGeneration()
    const identity = live.connection.runtimeIdentity()
    const link = isRecompile(command) ? live.connection.cloudLink : null
    const account = link && { link, account: live.settings.getSettings().connectionRevision }
    await assertWritableConversation(live, chatId)
    if (live.control.controlGeneration() !== epoch || live.connection.runtimeIdentity() !== identity) {
      throw new Error('Tallowmere reconnected before command admission. Nothing was sent.')
    }
    const scope = this.#scopeOf(chatId)
    const key = slotKey(identity, scope.agent_id, scope.conversation_id)
    // Stays null until the request is about to leave. An error before that can't have left
    // anything running.
    let sent: Sent | null = null
    const dispatch = (control: ControlLease) =>
      this.#dispatch({ chatId, scope, identity, epoch, account }, command, control, leaving => {
        sent = leaving
      })
    try {
      // The slot is taken before the control client is waited for, so two commands given in quick
      // succession can't both get past this point.
      const outcome = await this.#slots.run(key, () => live.control.withControlClient(dispatch))
      return { ...outcome, uncertain: false }
    } catch (error) {
      if (!(error instanceof CommandUncertain) || !sent) throw error
      // By now the slots have put the key on hold, since they do so before passing the error on.
      // The watch relies on that, as it does nothing for a key that isn't held.
      this.#watchForStragglerEnd(key, command, sent)
      return { output: error.message, success: false, startedTurn: false, turnFinished: false, uncertain: true }
    }
  }

  async #dispatch(
    asked: Pick<CommandLease, 'chatId' | 'scope' | 'identity' | 'epoch'> & { account: CloudAccount | null },
    command: Command,
    { client, generation }: ControlLease,
    onSending: (sent: Sent) => void,
  ) {
    const { live, execution } = this.#road
    const { chatId, scope, identity, epoch, account } = asked
    // Null has two meanings here: the command isn't a recompile and the backend wasn't asked, or
    // it is one and the runtime named no backend. The second is refused below.
    const backend = isRecompile(command) ? await live.control.serverBackend() : null
    const cloudRecompile = backend === 'api' ? account : null
    const lease: CommandLease = { chatId, scope, client, identity, epoch: generation, cloudRecompile }
    const { signal } = live.connectionLifetime(generation)

    await assertCommandAdmission(this.#road, lease)
    if (isRecompile(command) && backend === null) {
      throw new Error('This runtime does not support prompt recompilation. Nothing was sent.')
    }
    const advertised = readAdvertisedCommands(await deviceStatus(live.control, scope))
    // Admission is checked again because the chat may have started work while the device status
    // was awaited.
    await assertCommandAdmission(this.#road, lease)
    // The client may have come from a newer connection than the one the command was asked on:
    // asked in generation 3 and given a client of generation 4, it stops here.
    if (generation !== epoch) throw new Error('Tallowmere reconnected before dispatch. Nothing was sent.')
    if (!needsNoTools(command) && this.#road.fences.isManualOnlyRecovery(scope.agent_id)) {
      throw new Error(`Tools are disabled for this manual-only recovery copy, so /${command.id} was not sent.`)
    }
    // Recompile is added by hand, because whether it can run was settled by the backend above and
    // not by the advertised list.
    const known = command.isMod ? advertised.mods.map(({ id }) => id) : [...advertised.supported, 'recompile']
    if (!known.includes(command.id)) {
      throw new Error(`The runtime doesn't have a /${command.id} command for this chat. Nothing was sent.`)
    }

    const tellActivity = (activity: string, phase?: ActivityPhase) =>
      live.emit({ type: 'turn.activity', conversationId: chatId, activity, ...(phase && { phase }) })
    const run = new CommandRun({
      client,
      scope,
      command,
      signal,
      clock: live.clock,
      startsReply: !command.isMod && REPLYING.includes(command.id),
      timeoutMs: command.isMod ? MOD_LIMIT_MS : BUILT_IN_LIMIT_MS,
      // Once the generation has changed this is true at once, without asking over a client whose
      // connection has been replaced.
      isIdle: async () => live.control.controlGeneration() !== generation || observeRuntimeIdle(client, scope),
      // Tells #admitAndRun that the request is leaving. Without it an uncertain end would be
      // thrown on, and nobody would watch for the late one.
      sending: requestId => onSending({ lease, requestId }),
      activity: tellActivity,
      approvalRequested(request) {
        tellActivity('Waiting for approval', 'approval')
        live.emit({ type: 'approval.requested', conversationId: chatId, request })
      },
      approvalResolved: requestId => live.emit({ type: 'approval.resolved', conversationId: chatId, requestId }),
    })
    // The run is registered before the announcement and removed before the next one, so that
    // whoever reads the state on being told finds it up to date.
    live.commandRuns.set(chatId, run)
    execution.announce(chatId)
    try {
      return await run.run()
    } finally {
      // After the slots were released a newer command may have registered its own run here, which
      // must stay.
      if (live.commandRuns.get(chatId) === run) live.commandRuns.delete(chatId)
      execution.announce(chatId)
    }
  }

  /** The end of a held chat's command may still come, however late. */
  #watchForStragglerEnd(key: string, command: Command, { lease, requestId }: Sent): void {
    const { live } = this.#road
    const isSameRuntime = () =>
      live.control.controlGeneration() === lease.epoch && live.connection.runtimeIdentity() === lease.identity
    // On another connection or runtime there is no late end to wait for.
    if (!isSameRuntime()) return
    const stopAll = () => {
      for (const stop of watches) stop()
    }
    // Both watches are stopped first, so an end that reaches both is handled once. If the hold was
    // already lifted in another way, nothing is logged.
    const seeEnd = () => {
      stopAll()
      if (!isSameRuntime() || !this.#slots.endHold(key)) return
      console.log(
        `[tallowmere] /${command.id} finished after Tallowmere stopped waiting; this chat can run commands again`,
      )
    }
    const watches = [
      // The reply comes on the socket that asked, and another socket may use the same id for something else.
      lease.client.onMessage(frame => {
        if (isReplyTo(frame, command, requestId)) seeEnd()
      }),
      live.control.observeControlFrames(frame => {
        // These frames are matched by chat and command, without the request's id, so the watch
        // ends as soon as the runtime or generation is a different one.
        if (!isSameRuntime()) stopAll()
        else if (isAbout(frame, lease.scope) && endInStream(frame, command)) seeEnd()
      }),
    ]
    // After a lost socket the runtime tells the chat's news only to one that has asked for them again.
    void runtimeIdle(live.control, lease.scope)
  }
}
