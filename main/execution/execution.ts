// Where chats run, as the window sees it: in this application, on a computer of the account, or in a sandbox.

import type { RuntimeScope } from '#letta-client'
import { describeError } from '../../bridge/describe-error.ts'
import type { ExecutionTarget, ExecutionView } from '../../bridge/records/execution.ts'
import type { CloudLink } from '../live/cloud-link.ts'
import type { Live } from '../live/live.ts'
import type { Turn } from '../live/turn.ts'
import { accountCheck, currentAccount } from './account.ts'
import type { ComputerListener, DesktopIdentity } from './computers/computer-listener.ts'
import { recoverDelivery } from './delivery/recover-delivery.ts'
import type { ExecutionBase } from './execution-base.ts'
import { ExecutionStates } from './execution-states.ts'
import { helperOwnership } from './helpers/helper-owner.ts'
import { steerHelperObserver } from './helpers/remote-helpers.ts'
import { Moves } from './moves/moves.ts'
import { stopControls } from './moves/stop-controls.ts'
import { HeldChats } from './owner/held-chats.ts'
import { createExecutionObservationDiagnostics, UNAVAILABLE } from './owner/observation-log.ts'
import {
  FRESH_SNAPSHOT_MS,
  harnessConnection,
  isApplication,
  isFreshSnapshot,
  isFreshTime,
  isIdle,
  type RuntimeStatusReply,
  soleStatus,
} from './owner/owner-evidence.ts'
import { reconcileDesktopAcceptance, withOwnerRouting } from './owner/owner-routing.ts'
import { executionScope, readRuntimeStatus } from './owner/ownership.ts'
import type { ChannelRoutes } from './places/channel-routes.ts'
import { type ChoiceOptions, choosePlace } from './places/choose-place.ts'
import { Destinations } from './watch/destinations.ts'
import { PermissionsElsewhere } from './watch/permissions-elsewhere.ts'

const NOT_ELIGIBLE = { canMoveExecution: false, canFollowCurrentOwner: false }

interface Neighbours {
  listener: Pick<ComputerListener, 'connectedDesktopIdentity'>
  channels: ChannelRoutes
}

interface Reading {
  view: ExecutionView
  /** The view is what the service said just now: the read neither failed nor was overtaken. */
  isFresh: boolean
}

export class Execution implements ExecutionBase {
  readonly live: Live
  readonly neighbours: Neighbours
  readonly states: ExecutionStates
  readonly held: HeldChats
  readonly moves: Moves
  readonly destinations: Destinations
  readonly permissions: PermissionsElsewhere
  /** The latest choice of each chat: it overtakes one that is still being checked. */
  readonly #selections = new Map<string, object>()
  readonly #logObservation

  constructor(live: Live, neighbours: Neighbours) {
    this.live = live
    this.neighbours = neighbours
    this.states = new ExecutionStates(live.settings, live.clock)
    this.held = new HeldChats(this, chatId => this.getConversationExecution(chatId))
    this.moves = new Moves(this)
    this.destinations = new Destinations(this)
    this.permissions = new PermissionsElsewhere(this)
    this.#logObservation = createExecutionObservationDiagnostics(line => console.log(line), live.clock.now)
  }

  /** This computer as a place: while Remote Access is on and its listener online. */
  thisComputer(): DesktopIdentity | null {
    if (!this.live.settings.getSettings().reachableComputer) return null
    return this.neighbours.listener.connectedDesktopIdentity()
  }

  /** Reads afresh where the chat runs; on Ruror Oviva the window is told as well. */
  async getConversationExecution(chatId: string): Promise<ExecutionView> {
    return (await this.readExecution(chatId)).view
  }

  async readExecution(chatId: string): Promise<Reading> {
    const { live, states } = this
    const link = live.connection.cloudLink
    const sameAccount = accountCheck(live)
    try {
      const scope = await executionScope(live, chatId)
      if (link) return await this.#readFromService(link, chatId, scope, sameAccount)
      const flags = { canFollowCurrentOwner: false, canMoveExecution: !this.#isBusyHere(chatId) }
      return { view: this.executionView(chatId, { ...states.getExecutionState(chatId), ...flags }), isFresh: false }
    } finally {
      this.held.follow(chatId)
    }
  }

  async #readFromService(
    link: CloudLink,
    chatId: string,
    scope: RuntimeScope,
    sameAccount: () => boolean,
  ): Promise<Reading> {
    const { live, states } = this
    const detail = await recoverDelivery(this, link, chatId, scope)
    const before = states.getExecutionState(chatId).revision
    const evidence = this.#newEvidence(link, chatId, scope)
    const isUnchanged = () => states.getExecutionState(chatId).revision === before
    /** Nothing changed while the answer was under way, and nobody has asked since. */
    const isLatest = () => live.remoteHelperEvidence.get(chatId) === evidence && isUnchanged()
    const routed = () => withOwnerRouting(this, states.getExecutionState(chatId))
    const logged = {
      connectionRevision: currentAccount(live),
      agentId: scope.agent_id,
      conversationId: scope.conversation_id,
    }
    try {
      const reply = await readRuntimeStatus(link, scope)
      if (!sameAccount()) throw new Error('The connection changed while checking execution.')
      if (reply?.agent_id !== scope.agent_id) throw new Error('Runtime status belongs to a different agent.')
      const recovery = detail && isUnchanged() && { detail }
      const ownership = isLatest() ? helperOwnership(reply, scope, evidence.revision, live.clock.now()) : null
      if (ownership) {
        evidence.revision = ownership.revision
        this.#takeIn(chatId, reply, scope)
        steerHelperObserver(this, chatId, scope, ownership.owner)
      }
      const view = { ...routed(), ...recovery, ...(ownership ? this.#eligibility(chatId, reply, scope) : NOT_ELIGIBLE) }
      this.#logObservation(reply, logged, view, ownership !== null)
      return { view: this.publish(chatId, view), isFresh: ownership !== null }
    } catch (failure) {
      if (!sameAccount()) throw failure
      if (!isLatest()) return { view: this.executionView(chatId, routed()), isFresh: false }
      live.stopRemoteHelperObserver(chatId)
      states.markExecutionUnknown(chatId, UNAVAILABLE)
      const view = { ...routed(), ...(detail && { detail }) }
      this.#logObservation(undefined, logged, view, false)
      return { view: this.publish(chatId, view), isFresh: false }
    }
  }

  /** Marks the newest read of a chat, and carries on how new the last status was that was believed. */
  #newEvidence({ baseUrl }: CloudLink, chatId: string, { agent_id, conversation_id }: RuntimeScope) {
    const { live } = this
    const scope = JSON.stringify([currentAccount(live), baseUrl, agent_id, conversation_id])
    const last = live.remoteHelperEvidence.get(chatId)
    if (last && last.scope !== scope) live.stopRemoteHelperObserver(chatId)
    const evidence = { scope, revision: last?.scope === scope ? last.revision : -1 }
    live.remoteHelperEvidence.set(chatId, evidence)
    return evidence
  }

  /** Records where the chat's next replies shall run. A refusal leaves everything as it was. */
  async setConversationExecution(
    chatId: string,
    target: ExecutionTarget,
    options: ChoiceOptions = {},
  ): Promise<ExecutionView> {
    const selection = {}
    this.#selections.set(chatId, selection)
    const view = await choosePlace(this, chatId, target, options, () => this.#selections.get(chatId) === selection)
    if (target.kind !== 'follow-owner') this.moves.leaveBehind(chatId)
    return this.executionView(chatId, view)
  }

  /** What the window gets for a chat: its state, its move, and whether Stop reaches what runs there. */
  executionView(chatId: string, state: ExecutionView = this.states.getExecutionState(chatId)): ExecutionView {
    const move = this.moves.current(chatId)
    return { ...state, controls: stopControls(this, chatId), ...(move && { move }) }
  }

  /** Lets the Stop button follow what runs here; on Ruror Oviva the chat's reads do so. */
  publishOwnControls(chatId: string): void {
    const { connection, settings } = this.live
    if (!connection.cloudLink && settings.getConnectionConfig().backend !== 'cloud') this.announce(chatId)
  }

  /** Tells the window where a chat stands, in the middle of something that mustn't fail for it. */
  announce(chatId: string, flags: Pick<ExecutionView, 'followsOwner'> = {}): void {
    try {
      this.publish(chatId, { ...this.states.getExecutionState(chatId), ...flags })
    } catch (error) {
      console.warn(`[turn] ${chatId}: where it runs could not be read: ${describeError(error)}`)
    }
  }

  publish(chatId: string, state?: ExecutionView): ExecutionView {
    const view = this.executionView(chatId, state)
    this.live.emit({ type: 'conversation.execution', state: view })
    return view
  }

  /** Lets go of a reply that may go on at another runtime. */
  letGo(turn: Turn): void {
    turn.detach()
    this.live.emit({ type: 'turn.detached', conversationId: turn.conversationId })
  }

  #takeIn(chatId: string, reply: RuntimeStatusReply, scope: RuntimeScope): void {
    this.held.observe(chatId, reply, scope)
    reconcileDesktopAcceptance(this, chatId, reply, scope)
    this.states.observeExecution(chatId, reply, scope.conversation_id)
    this.destinations.follow(chatId, reply, scope)
  }

  #eligibility(chatId: string, reply: RuntimeStatusReply, scope: RuntimeScope) {
    const now = this.live.clock.now()
    const entry = soleStatus(reply, scope)
    if (!entry || this.#isBusyHere(chatId) || !isFreshSnapshot(reply, now, FRESH_SNAPSHOT_MS)) return NOT_ELIGIBLE
    const owner = harnessConnection(entry)
    return {
      canMoveExecution: isIdle(entry),
      canFollowCurrentOwner:
        owner !== null &&
        !this.states.isHere(owner) &&
        !isApplication(owner) &&
        isFreshTime(reply.snapshot_at ?? entry.last_activity_at, now) &&
        !this.live.turns.has(chatId),
    }
  }

  #isBusyHere(chatId: string): boolean {
    return this.states.getExecutionState(chatId).pendingDelivery !== undefined || this.live.isSending(chatId)
  }
}
