// The person says where a chat's next replies run. The choice never cuts a reply or a delivery in half.
import type { RuntimeScope } from '#letta-client'
import type { ExecutionTarget, ExecutionView } from '../../../bridge/records/execution.ts'
import type { CloudLink } from '../../live/cloud-link.ts'
import type { Live } from '../../live/live.ts'
import { accountCheck } from '../account.ts'
import type { ExecutionBase } from '../execution-base.ts'
import {
  FRESH_SNAPSHOT_MS,
  harnessConnection,
  isApplication,
  isFreshSnapshot,
  isIdle,
  soleStatus,
} from '../owner/owner-evidence.ts'
import { withOwnerRouting } from '../owner/owner-routing.ts'
import { admissionOwner, executionScope, readRuntimeStatus } from '../owner/ownership.ts'

const OWNED =
  'This conversation has an active destination of its own. Nothing was changed or sent; check where it is running and choose again.'

/**
 * With neither option set, another connection may hold the conversation as long as it is idle.
 */
export interface ChoiceOptions {
  /** Nobody may have the conversation, not even idle. */
  requireUnowned?: boolean
  /** The caller's own last check. */
  assertStillValid?(): Promise<void>
}

/**
 * All waiting is done before the isLatestChoice check. From there to the end nothing is awaited,
 * so no other work in this process can slip in between the last checks and the recorded choice. A
 * new await in that stretch would break this.
 */
export async function choosePlace(
  execution: ExecutionBase,
  chatId: string,
  target: ExecutionTarget,
  { requireUnowned = false, assertStillValid }: ChoiceOptions,
  isLatestChoice: () => boolean,
): Promise<ExecutionView> {
  const { live, states } = execution
  const link = live.connection.cloudLink
  const sameAccount = accountCheck(live)
  // Taken before the first await, to be compared with the chat's turn once the waiting is over.
  const turn = live.turns.get(chatId)
  assertNothingUnderWay(execution, chatId)
  const scope = await executionScope(live, chatId)
  const isHere = target.kind === 'default' || target.kind === 'desktop'
  if (!isHere && live.settings.getConnectionConfig().backend !== 'cloud') {
    throw new Error('Cloud execution requires a Ruror Oviva connection.')
  }

  let owner: string | null = null
  if (target.kind === 'follow-owner') {
    // Following doesn't need an idle conversation, only a known owner. Null, which also covers
    // this application's own runtime, and another application are both refused.
    owner = await admissionOwner(live, chatId)
    if (!owner || isApplication(owner))
      throw new Error('No verified current destination. Choose a destination explicitly; nothing was sent.')
    if (turn) throw new Error('Finish the held source before following its destination.')
  } else if (link) {
    // Any other target needs proof of idleness when there is a link. Without one, a choice to run
    // here passes with a null owner, unless requireUnowned is set.
    owner = await ownerOfIdle(live, link, scope, requireUnowned)
  } else if (requireUnowned) {
    throw new Error('Cannot verify this conversation is unowned without Ruror Oviva; nothing was changed.')
  }
  if (assertStillValid) {
    await assertStillValid()
    // The caller's check may take a while, and somebody could have taken the conversation
    // meanwhile, so the owner is asked for again.
    if (requireUnowned && (await admissionOwner(live, chatId))) throw new Error(OWNED)
  }

  if (!isLatestChoice()) throw new Error('This destination selection was superseded by a newer request.')
  // Checked at the start as well, but a delivery may have become unresolved during the waits.
  if (states.getExecutionState(chatId).pendingDelivery || turn?.submissionUnknown) {
    throw new Error('Delivery is unresolved; its retained receipt cannot be cleared by selection.')
  }
  // Compares identity, so a turn that ended, began or was replaced during the waits is noticed.
  const isUnchanged = live.turns.get(chatId) === turn && !live.destinationTurns.has(chatId)
  if (!sameAccount() || !isUnchanged || live.preparingTurns.has(chatId)) {
    throw new Error('This chat or connection changed while selecting its destination.')
  }
  // A turn that got this far has handoffBlocked set, since assertNothingUnderWay refuses the
  // others. It is let go only after the service has confirmed that the conversation is idle.
  if (turn) {
    if (!link) throw new Error('Cannot verify the destination is idle without Ruror Oviva.')
    execution.letGo(turn)
  }
  live.stopRemoteHelperObserver(chatId)
  const chosen = states.selectExecution(chatId, target)
  // Following leaves the conversation with its owner, so there is no move to acknowledge.
  // Otherwise the owner found above is handed over, or null when nobody else had it.
  const state = target.kind === 'follow-owner' ? chosen : states.acknowledgeExecutionMove(chatId, owner)
  if (isHere) restoreOwnFolder(live, chatId)
  // The owner is passed explicitly, as it was just read. Null counts as an answer here; only
  // undefined would make withOwnerRouting fall back to the observed connection.
  return execution.publish(chatId, withOwnerRouting(execution, state, owner))
}

function assertNothingUnderWay({ live, states }: ExecutionBase, chatId: string): void {
  if (states.getExecutionState(chatId).pendingDelivery) {
    throw new Error(
      'Delivery is unresolved. Reconcile the retained input IDs in Letta before changing destination; selection cannot acknowledge or replay it.',
    )
  }
  const turn = live.turns.get(chatId)
  const destination = live.destinationTurns.get(chatId)
  if (turn?.submissionUnknown || destination?.acceptanceUnknown) {
    throw new Error('Delivery is unresolved; selection cannot acknowledge uncertain acceptance.')
  }
  // A turn with handoffBlocked is let through, because choosing a place is how it gets released.
  if (destination || (turn && !turn.handoffBlocked) || live.preparingTurns.has(chatId)) {
    throw new Error('Wait for this chat to finish before changing its destination.')
  }
}

/** Who holds an idle conversation, if anybody; fails for one that isn't idle. */
async function ownerOfIdle(
  live: Live,
  link: CloudLink,
  scope: RuntimeScope,
  requireUnowned: boolean,
): Promise<string | null> {
  const reply = await readRuntimeStatus(link, scope)
  // The reply's times are already on this computer's clock, so they can be compared with it
  // directly.
  if (!isFreshSnapshot(reply, live.clock.now(), FRESH_SNAPSHOT_MS))
    throw new Error('Letta returned stale idle evidence.')
  const entry = soleStatus(reply, scope)
  if (!entry || !isIdle(entry)) {
    throw new Error('Letta has not confirmed this exact conversation is idle. Its destination was not changed.')
  }
  const owner = harnessConnection(entry)
  // This application's own hold counts as nobody's, even under requireUnowned, so this has to come
  // before the next check.
  if (owner !== null && (await live.running.isHere(owner))) return null
  // Tests active_harness rather than owner: a harness without a usable connection id gives a null
  // owner, yet still means that the conversation isn't free.
  if (requireUnowned && entry.active_harness !== null) throw new Error(OWNED)
  return owner
}

/** A chat that comes home has the folder of the computer that it ran on, and that path means nothing here. */
function restoreOwnFolder({ conversations, settings, emit }: Live, chatId: string): void {
  const known = conversations.get(chatId)
  const cwd = settings.getConversationCwd(chatId)
  if (!known || known.cwd === cwd) return
  // A copy replaces the stored conversation, so holders of the old object don't see it change
  // under them.
  const conversation = { ...known, cwd }
  conversations.set(chatId, conversation)
  emit({ type: 'conversation.updated', conversation })
}
