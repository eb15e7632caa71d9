// Where chats run, as the window sees it and as the person chooses it. Replies run in this application's own runtime;
// on Ruror Oviva another computer may have a conversation meanwhile.
import type { RuntimeScope } from '#letta-client'
import { describeError } from '../../bridge/describe-error.ts'
import type { ExecutionTarget, ExecutionView, MoveControls } from '../../bridge/records/execution.ts'
import type { ChatRuntime } from '../live/chat-runtime.ts'
import type { CloudLink } from '../live/cloud-link.ts'
import type { Turn } from '../live/turn.ts'
import { ExecutionStates } from './execution-states.ts'
import { HeldChats } from './owner/held-chats.ts'
import { createExecutionObservationDiagnostics, type ObservationScope, UNAVAILABLE } from './owner/observation-log.ts'
import {
  harnessConnection,
  isFreshSnapshot,
  isFreshTime,
  isIdle,
  type RuntimeStatusReply,
  statusesOf,
} from './owner/owner-evidence.ts'
import { reconcileDesktopAcceptance, withOwnerRouting } from './owner/owner-routing.ts'
import { executionScope, readRuntimeStatus } from './owner/ownership.ts'

const FRESH_CHOICE_MS = 30_000

export class Execution {
  readonly live: ChatRuntime
  readonly states: ExecutionStates
  readonly held: HeldChats
  /** The latest choice of each chat: it overtakes one that is still being checked. */
  readonly #selections = new Map<string, object>()
  readonly #logObservation

  constructor(live: ChatRuntime) {
    this.live = live
    this.states = new ExecutionStates(live.settings, live.clock)
    this.held = new HeldChats(this, chatId => this.getConversationExecution(chatId))
    this.#logObservation = createExecutionObservationDiagnostics(line => console.log(line), live.clock.now)
  }

  /** Reads afresh where the chat runs; on Ruror Oviva the window is told as well. */
  async getConversationExecution(chatId: string): Promise<ExecutionView> {
    try {
      return await this.#readExecution(chatId)
    } finally {
      this.held.follow(chatId)
    }
  }

  async #readExecution(chatId: string): Promise<ExecutionView> {
    const { live, states } = this
    const link = live.connection.cloudLink
    const sameAccount = this.#accountCheck()
    const scope = await executionScope(live, chatId)
    if (!link) {
      const canMoveExecution = !this.#isBusyHere(chatId)
      return this.executionView(chatId, {
        ...states.getExecutionState(chatId),
        canFollowCurrentOwner: false,
        canMoveExecution,
      })
    }

    const before = states.getExecutionState(chatId).revision
    const evidence = {}
    live.remoteHelperEvidence.set(chatId, evidence)
    /** Nothing changed while the answer was under way, and nobody has asked since. */
    const isLatest = () =>
      live.remoteHelperEvidence.get(chatId) === evidence && states.getExecutionState(chatId).revision === before
    const logged = { ...loggedScope(scope), connectionRevision: live.settings.getSettings().connectionRevision }
    try {
      const reply = await readRuntimeStatus(link, scope)
      if (!sameAccount()) throw new Error('The connection changed while checking execution.')
      if (reply?.agent_id !== scope.agent_id) throw new Error('Runtime status belongs to a different agent.')
      const accepted = isLatest()
      if (accepted) this.#takeIn(chatId, reply, scope)
      const flags = accepted ? this.#eligibility(chatId, reply, scope) : NOT_ELIGIBLE
      const view = { ...withOwnerRouting(this, states.getExecutionState(chatId)), ...flags }
      this.#logObservation(reply, logged, view, accepted)
      return this.publish(chatId, view)
    } catch (failure) {
      if (!sameAccount()) throw failure
      if (!isLatest()) return this.executionView(chatId, withOwnerRouting(this, states.getExecutionState(chatId)))
      const view = withOwnerRouting(this, states.markExecutionUnknown(chatId, UNAVAILABLE))
      this.#logObservation(undefined, logged, view, false)
      return this.publish(chatId, view)
    }
  }

  /** Records where the chat's next replies shall run. A refusal leaves everything as it was. */
  async setConversationExecution(chatId: string, target: ExecutionTarget): Promise<ExecutionView> {
    const { live, states } = this
    const selection = {}
    this.#selections.set(chatId, selection)
    if (states.getExecutionState(chatId).pendingDelivery) {
      throw new Error(
        'Delivery is unresolved. Reconcile the retained input IDs in Letta before changing destination; selection cannot acknowledge or replay it.',
      )
    }
    const link = live.connection.cloudLink
    const sameAccount = this.#accountCheck()
    const turn = live.turns.get(chatId)
    const destination = live.destinationTurns.get(chatId)
    if (turn?.submissionUnknown || destination?.acceptanceUnknown) {
      throw new Error('Delivery is unresolved; selection cannot acknowledge uncertain acceptance.')
    }
    if (destination || (turn && !turn.handoffBlocked) || live.preparingTurns.has(chatId)) {
      throw new Error('Wait for this chat to finish before changing its destination.')
    }
    const scope = await executionScope(live, chatId)
    if (target.kind !== 'default' && target.kind !== 'desktop') {
      throw new Error(
        live.settings.getConnectionConfig().backend === 'cloud'
          ? 'Tallowmere can run this chat only in this app for now. Nothing was changed.'
          : 'Cloud execution requires a Ruror Oviva connection.',
      )
    }
    const owner = link ? await this.#ownerOfIdle(link, scope) : null

    if (this.#selections.get(chatId) !== selection) {
      throw new Error('This destination selection was superseded by a newer request.')
    }
    if (states.getExecutionState(chatId).pendingDelivery || turn?.submissionUnknown) {
      throw new Error('Delivery is unresolved; its retained receipt cannot be cleared by selection.')
    }
    const isUnchanged = live.turns.get(chatId) === turn && !live.destinationTurns.has(chatId)
    if (!sameAccount() || !isUnchanged || live.preparingTurns.has(chatId)) {
      throw new Error('This chat or connection changed while selecting its destination.')
    }
    if (turn) {
      if (!link) throw new Error('Cannot verify the destination is idle without Ruror Oviva.')
      this.letGo(turn)
    }
    live.stopRemoteHelperObserver(chatId)
    states.selectExecution(chatId, target)
    return this.publish(chatId, withOwnerRouting(this, states.acknowledgeExecutionMove(chatId, owner), owner))
  }

  /** What the window gets for a chat: its state, and whether Stop reaches what runs there. */
  executionView(chatId: string, state: ExecutionView = this.states.getExecutionState(chatId)): ExecutionView {
    return { ...state, controls: this.#controls(chatId) }
  }

  /** Lets the Stop button follow what runs here; on Ruror Oviva the chat's reads do so. */
  publishOwnControls(chatId: string): void {
    const { connection, settings } = this.live
    if (!connection.cloudLink && settings.getConnectionConfig().backend !== 'cloud') this.announce(chatId)
  }

  /** Tells the window where a chat stands, in the middle of something that mustn't fail for it. */
  announce(chatId: string): void {
    try {
      this.publish(chatId)
    } catch (error) {
      console.warn(`[turn] ${chatId}: where it runs could not be read: ${describeError(error)}`)
    }
  }

  publish(chatId: string, state?: ExecutionView): ExecutionView {
    const view = this.executionView(chatId, state)
    this.live.emit({ type: 'conversation.execution', state: view })
    return view
  }

  #controls(chatId: string): MoveControls {
    const { turns, preparingTurns, destinationTurns, connection } = this.live
    const turn = turns.get(chatId)
    const reaches = turn ? !turn.handoffBlocked && !turn.stopped : !connection.cloudLink && preparingTurns.has(chatId)
    const isElsewhere = destinationTurns.has(chatId) || this.states.getExecutionState(chatId).pendingDelivery
    return { stop: reaches && !isElsewhere ? 'available' : 'unavailable' }
  }

  #takeIn(chatId: string, reply: RuntimeStatusReply, scope: RuntimeScope): void {
    this.held.observe(chatId, reply, scope)
    reconcileDesktopAcceptance(this, chatId, reply, scope)
    this.states.observeExecution(chatId, reply, scope.conversation_id)
  }

  /** Lets go of a reply that may go on at another runtime. */
  letGo(turn: Turn): void {
    turn.detach()
    this.live.emit({ type: 'turn.detached', conversationId: turn.conversationId })
  }

  /** Who holds an idle conversation, if anybody; fails for one that isn't idle. */
  async #ownerOfIdle(link: CloudLink, scope: RuntimeScope): Promise<string | null> {
    const reply = await readRuntimeStatus(link, scope)
    if (!isFreshSnapshot(reply, this.live.clock.now(), FRESH_CHOICE_MS)) {
      throw new Error('Letta returned stale idle evidence.')
    }
    const [entry, ...others] = statusesOf(reply, scope.conversation_id)
    const isClear =
      reply.agent_id === scope.agent_id && others.length === 0 && entry?.has_conflicting_listeners !== true
    if (!entry || !isClear || !isIdle(entry)) {
      throw new Error('Letta has not confirmed this exact conversation is idle. Its destination was not changed.')
    }
    return harnessConnection(entry)
  }

  #eligibility(chatId: string, reply: RuntimeStatusReply, scope: RuntimeScope) {
    const now = this.live.clock.now()
    const [entry, ...others] = statusesOf(reply, scope.conversation_id)
    const isClear = entry && others.length === 0 && entry.has_conflicting_listeners !== true
    if (!isClear || this.#isBusyHere(chatId) || !isFreshSnapshot(reply, now, FRESH_CHOICE_MS)) return NOT_ELIGIBLE
    return {
      canMoveExecution: isIdle(entry),
      canFollowCurrentOwner:
        harnessConnection(entry) !== null &&
        isFreshTime(reply.snapshot_at ?? entry.last_activity_at, now) &&
        !this.live.turns.has(chatId),
    }
  }

  #isBusyHere(chatId: string): boolean {
    return this.states.getExecutionState(chatId).pendingDelivery !== undefined || this.live.isSending(chatId)
  }

  /** Gives whether it's still the account of this moment. */
  #accountCheck(): () => boolean {
    const { connection, settings } = this.live
    const link = connection.cloudLink
    const account = settings.getSettings().connectionRevision
    return () => connection.cloudLink === link && settings.getSettings().connectionRevision === account
  }
}

const NOT_ELIGIBLE = { canMoveExecution: false, canFollowCurrentOwner: false }

const loggedScope = ({ agent_id, conversation_id }: RuntimeScope): Omit<ObservationScope, 'connectionRevision'> => ({
  agentId: agent_id,
  conversationId: conversation_id,
})
