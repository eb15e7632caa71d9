// The one turn that a due follow-up sends. It holds its chat as a message being prepared does, and has no tools.
import { createTranscript, type Session } from '#letta-client'
import { mainChatAgent } from '../../../bridge/chat/main-chat.ts'
import { describeError } from '../../../bridge/describe-error.ts'
import { unlessAborted } from '../../../ground/unless-aborted.ts'
import type { MessageRoad } from '../../chat/message-road.ts'
import {
  addToTranscript,
  noteLastReply,
  restartTranscript,
  setActivity,
  showCompaction,
  showFinalRows,
} from '../../chat/turn/live-transcript.ts'
import { STOP_GRACE_MS } from '../../chat/turn/stop-turn.ts'
import { AdmissionUnsettled, admissionOwner } from '../../execution/owner/ownership.ts'
import { runtimeScope } from '../../live/runtime-scope.ts'
import type { LiveTranscript } from '../../live/turn.ts'
import { runtimeIdle } from '../../runtime/control-probes.ts'
import { settledWithin } from '../../system/settled-within.ts'
import type { InvokeResult } from '../controller/hooks.ts'
import type { Intentions } from '../intentions.ts'
import type { FollowupClaim } from '../store/claims.ts'
import { allowsCheckIns, isExcluded } from '../store/policy-rules.ts'
import { markControllerRows } from '../turn/senders.ts'
import { controllerPrompt } from './controller-prompt.ts'

/**
 * Two minutes for the whole run, from the reservation on, including the wait for the connection
 * and the runtime.
 */
const TIME_LIMIT_MS = 120_000
const ACTIVITY = 'Following up on an intention'
const CUT_OFF = 'The connection ended during this follow-up. It is not sent again.'

/**
 * Refuses early, before anything is reserved or shown: a follow-up that fails one of these checks
 * rejects without a turn.started event. The place and the scope are checked again in #converse,
 * since both can change during the waits.
 */
export async function checkIn(road: MessageRoad, intentions: Intentions, claim: FollowupClaim): Promise<InvokeResult> {
  const { scope } = claim.followup
  await assertRunsHere(road, scope.conversationId)
  await intentions.assertFollowupScope(scope)
  if (await road.live.running.isAtWork(scope.agentId)) throw new Error('Conversation is busy.')
  return new CheckIn(road, intentions, claim).run()
}

/** Why a check-in can't run on this computer for now; null when it can. */
export async function whyHeld(road: MessageRoad, chatId: string): Promise<string | null> {
  // Ownership is asked about only with a cloud link. Without one, the sole hindrance is an
  // execution target set for replies.
  const held = road.live.connection.cloudLink ? await whyNotOwned(road, chatId) : null
  if (held !== null || !road.execution.states.executionTarget()) return held
  return 'Timed follow-ups run on this computer only. They are paused while replies are set to run on another computer.'
}

/** On Ruror Oviva another computer may have the chat. */
async function whyNotOwned({ live, execution }: MessageRoad, chatId: string): Promise<string | null> {
  const view = await execution.getConversationExecution(chatId)
  // Both the recorded provenance and the chosen target must be the desktop; either one alone is
  // not enough.
  const isHere = view.provenance === 'desktop' && execution.states.conversationTarget(chatId).kind === 'desktop'
  if (!isHere || view.followsOwner || view.status === 'blocked') {
    return 'Follow-up held: this conversation is not owned by the desktop.'
  }
  try {
    // No owner at all is no hindrance. Only an owner other than this desktop's connection holds
    // the follow-up back.
    const owner = await admissionOwner(live, chatId)
    return owner && owner !== view.desktopConnectionId ? 'Follow-up held: execution ownership changed.' : null
  } catch (failure) {
    // Unsettled ownership is a reason to wait and is returned as text. Other failures go on to the
    // caller, so whyHeld can reject.
    if (failure instanceof AdmissionUnsettled) return failure.message
    throw failure
  }
}

async function assertRunsHere(road: MessageRoad, chatId: string): Promise<void> {
  const held = await whyHeld(road, chatId)
  if (held !== null) throw new Error(held)
}

/**
 * One run for one claim. #reserve takes the chat, #converse opens the session, sends and reads,
 * and run cleans up in a fixed order however that ended. The reservation's signal links them: each
 * step after a wait looks at it before going on.
 */
class CheckIn {
  readonly #road: MessageRoad
  readonly #intentions: Intentions
  readonly #claim: FollowupClaim
  readonly #chatId: string
  /** Aborted by the person's Stop, by the time limit, and by the end of the connection. */
  readonly #reservation = new AbortController()
  readonly #transcript: LiveTranscript
  #session: Session | undefined
  /**
   * Set by #read once a result has come; until then #endSession has to abort the session before
   * closing it.
   */
  #hasEnded = false

  constructor(road: MessageRoad, intentions: Intentions, claim: FollowupClaim) {
    const { scope } = claim.followup
    this.#road = road
    this.#intentions = intentions
    this.#claim = claim
    this.#chatId = scope.conversationId
    this.#transcript = {
      conversationId: scope.conversationId,
      accumulator: createTranscript(),
      sent: new Map(),
      retired: [],
      approvals: new Map(),
      activity: null,
      flushTimer: null,
      // Looks the store up at each call, so that the rows of this turn are marked by what the
      // store holds then.
      markRows: rows => markControllerRows(rows, scope, intentions.existingIntentionsStore()),
    }
  }

  async run(): Promise<InvokeResult> {
    const { live } = this.#road
    const tooLong = () => this.#reservation.abort(new Error('This follow-up took too long and was stopped.'))
    const cancelTimeLimit = live.clock.after(TIME_LIMIT_MS, tooLong)
    let error: string | undefined
    try {
      // Inside the try, so that a reservation that fails halfway is still taken back by #release.
      this.#reserve()
      // The signal can end this wait while #converse is still held up in a request, which is why
      // #converse checks it again by itself.
      return await unlessAborted(this.#converse(), this.#reservation.signal)
    } catch (failure) {
      error = describeError(failure)
      // Whatever still waits must neither send nor read on.
      this.#reservation.abort(failure)
      // A signal keeps its first reason, so after a Stop or the time limit the abort above changes
      // nothing.
      throw failure
    } finally {
      cancelTimeLimit()
      // The order matters: last rows first, then the session's end, and only then the release, so
      // the chat stays held until the session has been dealt with.
      this.#showLastRows(error === undefined)
      await this.#endSession()
      this.#release(error)
    }
  }

  #reserve(): void {
    const { live, execution } = this.#road
    const conversationId = this.#chatId
    // The controller itself marks who holds the chat; #holdsChat compares by identity, so a later
    // holder is not mistaken for this one.
    live.preparingTurns.set(conversationId, this.#reservation)
    live.intentionPreparations.add(this.#reservation)
    live.preparingActivity.set(conversationId, ACTIVITY)
    // Also on Ruror Oviva: the turn runs here, so Stop reaches it.
    execution.announce(conversationId)
    // Cleared so that #release can tell by its presence whether this turn left a reply.
    live.lastReplies.delete(conversationId)
    live.emit({ type: 'turn.started', conversationId })
    setActivity(live, this.#transcript, ACTIVITY)
  }

  async #converse(): Promise<InvokeResult> {
    const { live, fences } = this.#road
    const { signal } = this.#reservation
    const { scope } = this.#claim.followup
    const client = await live.connection.ensureClient()
    // An answer that does not confirm idleness stops the follow-up before a session is opened.
    if (!(await runtimeIdle(live.control, runtimeScope(this.#chatId, scope.agentId)))) {
      throw new Error('Cannot confirm the runtime is idle.')
    }
    await this.#intentions.assertFollowupScope(scope)
    // Each wait is followed by a new check, because the person may have stopped, edited or
    // switched off the follow-up meanwhile.
    this.#assertMaySend()
    await assertRunsHere(this.#road, this.#chatId)
    this.#assertMaySend()
    fences.assertRecoveryAutomationAdmission(scope.agentId)

    // A main chat is resumed by its agent's id, any other by its own. The empty tool lists go
    // together with a canUseTool that denies whatever is asked for regardless.
    const session = client.resumeSession(mainChatAgent(this.#chatId) ?? this.#chatId, {
      permissionMode: 'strict',
      allowedTools: [],
      tools: [],
      canUseTool: async () => ({
        behavior: 'deny',
        message: 'This opt-in follow-up turn cannot use tools or other channels.',
      }),
    })
    // Kept before ready() is awaited, so that a session that fails to start is closed as well.
    this.#session = session
    await session.ready()
    await this.#recordPlace(session)
    // The last look before sending, with no await between it and the send.
    this.#assertMaySend()
    const how = { otid: this.#claim.otid, unasked: true, optional: true }
    await session.send(controllerPrompt(this.#claim, live.clock.now()), how)
    const result = await this.#read(session)
    // Comes before the result is judged, so a stopped turn fails with the reason of the stop and
    // not with the error below.
    signal.throwIfAborted()
    // A stream that ends without a result leaves undefined here. The message was already sent by
    // then, so the failure does not claim that nothing arrived.
    if (!result?.success) throw new Error('No successful terminal result; delivery remains uncertain.')

    // Searches from the end and passes over blank text: after rows "Done" and " ", the reply is
    // "Done".
    const reply = this.#transcript.accumulator
      .rows()
      .findLast(row => row.kind === 'assistant' && row.text.trim() !== '')
    // A successful turn without text is no failure. No last reply is noted, so #release reports it
    // as no news.
    if (!reply) return { runId: result.runIds[0], delivered: false }
    noteLastReply(live, this.#transcript)
    return { runId: result.runIds[0], delivered: true, deliveryId: `transcript:${reply.key}` }
  }

  /** A runtime that was started anew has another name, under which Ruror Oviva would seem to report a stranger. */
  async #recordPlace(session: Session): Promise<void> {
    const { live, execution } = this.#road
    if (!live.connection.cloudLink) return
    // A status that can't be read only means that no place is recorded; the follow-up goes on.
    const status = await session.deviceStatus().catch(() => null)
    // Keeps a run that was stopped during the request from still writing a place for the chat.
    this.#reservation.signal.throwIfAborted()
    if (status?.current_connection_id)
      execution.states.recordDesktopExecution(this.#chatId, status.current_connection_id)
  }

  /**
   * Follows the stream to its end and gives the last result, or undefined if none came. The checks
   * run for each message, so a change of account or policy takes effect when the next one arrives.
   */
  async #read(session: Session) {
    const { live } = this.#road
    const transcript = this.#transcript
    let result: { success: boolean; runIds: string[] } | undefined
    for await (const message of session.stream()) {
      this.#reservation.signal.throwIfAborted()
      if (!this.#intentions.isCurrent(this.#claim.followup.scope)) throw new Error('Account changed during follow-up.')
      if (!this.#isStillWanted()) throw new Error('This follow-up was changed or switched off, so it was stopped.')
      if (message.type === 'result') {
        // Stays false when a check above throws, and so the session is aborted before it is
        // closed.
        this.#hasEnded = true
        result = message
      } else if (message.type === 'retry') restartTranscript(live, transcript, message)
      else {
        if (message.type === 'assistant') setActivity(live, transcript, ACTIVITY)
        if (message.type === 'stream_event') showCompaction(live, transcript, message.event)
        addToTranscript(live, transcript, message)
      }
    }
    return result
  }

  /**
   * An abort throws its own reason, so the person reads, for example, that the follow-up took too
   * long.
   */
  #assertMaySend(): void {
    this.#reservation.signal.throwIfAborted()
    if (!this.#isStillWanted()) throw new Error('Follow-up was changed or disabled before sending.')
  }

  /**
   * Reads the store anew each time. An edited item has another revision and a removed one has
   * none, so either ends the follow-up; the policy must also still allow check-ins and not exclude
   * the item.
   */
  #isStillWanted(): boolean {
    const store = this.#intentions.intentionsStore()
    const { scope, id, revision } = this.#claim.followup
    const item = store.get(scope, id)
    const policy = store.getPolicy(scope)
    return item?.revision === revision && allowsCheckIns(policy) && !isExcluded(policy, item)
  }

  /** Once the chat was taken from it, the window has had this turn's end and hears no more of it. */
  get #holdsChat(): boolean {
    return this.#road.live.preparingTurns.get(this.#chatId) === this.#reservation
  }

  #showLastRows(finishedWell: boolean): void {
    // Stands before the return, so that it happens for a chat that was lost as well.
    this.#transcript.flushTimer?.()
    if (!this.#holdsChat || !this.#intentions.isCurrent(this.#claim.followup.scope)) return
    showFinalRows(this.#road.live, this.#transcript, finishedWell)
  }

  async #endSession(): Promise<void> {
    const session = this.#session
    if (!session) return
    // The grace period bounds this wait, so a session that does not answer the abort cannot hold
    // the chat for long.
    if (!this.#hasEnded) await settledWithin(this.#road.live.clock, session.abort(), STOP_GRACE_MS)
    // Neither awaited nor allowed to fail loudly: an error here must not replace the outcome of
    // the run.
    session.close().catch(() => {})
  }

  #release(error: string | undefined): void {
    const { live, execution } = this.#road
    const conversationId = this.#chatId
    const { signal } = this.#reservation
    // Done even if the chat is no longer held, as this entry belongs to this run alone.
    live.intentionPreparations.delete(this.#reservation)
    // The end of a runtime or a connection takes the chat away without a word to the window.
    const wasCutOff = signal.reason?.name === 'AbortError' && !live.isHeld(conversationId)
    // abort() without a reason gives an AbortError, while the time limit gives a plain Error and
    // so does not count as cut off. If another holder has the chat, returning here keeps its
    // entries from being deleted.
    if (!this.#holdsChat && !wasCutOff) return
    live.preparingTurns.delete(conversationId)
    live.preparingActivity.delete(conversationId)
    live.turnEndedAt.set(conversationId, live.clock.now())
    // After a change of account the entries are cleared, but the window is told nothing about the
    // former one's chat.
    if (!this.#intentions.isCurrent(this.#claim.followup.scope)) return
    execution.announce(conversationId)
    const failure = wasCutOff ? CUT_OFF : error
    const noNews = !live.lastReplies.has(conversationId)
    // A failure gives its error and unasked, a turn without a reply gives noNews, and with a reply
    // the value is false, which spreads to nothing.
    const end = failure ? ({ error: failure, unasked: true } as const) : noNews && ({ noNews } as const)
    // noNews is worked out for failures too, so a failed turn without a reply is emitted quietly
    // but still carries its error.
    live.emit({ type: 'turn.finished', conversationId, ...end }, { quiet: wasCutOff || noNews })
  }
}
