// From a message of the person to items: through the classifier, or through the simple reader when that can't run.
import { describeError } from '../../../bridge/describe-error.ts'
import type { FollowupInput, FollowupScope } from '../../../bridge/records/followups.ts'
import type { CaptureHook } from '../noticing/capture-hook.ts'
import type { OpenRef } from '../noticing/capture-prompt.ts'
import type { CaptureReview, ReviewOperation } from '../noticing/decisions.ts'
import { extractFollowup } from '../noticing/extractor.ts'
import type { CaptureIdentity } from '../store/capture-log.ts'
import { showable } from '../store/items.ts'
import { isNoticing, namesExcludedTopic } from '../store/policy-rules.ts'
import { hasExpired, isText } from '../store/value-rules.ts'
import { type ControllerParts, type ObservedMessage, validAt, validId } from './hooks.ts'

const OPEN_REFS = 6
const MAX_TEXT = 4000

/**
 * A message must be eligible, then be entered with `beginCapture`, before anything is read from
 * it. `finishCapture` records the outcome: `extracted` or `applied` when the reading was used,
 * `discarded` or `failed` when not.
 */
export class Observer {
  /** Why the classifier last didn't run or didn't take effect. */
  captureNote: string | null = null
  readonly #parts: ControllerParts

  constructor(parts: ControllerParts) {
    this.#parts = parts
  }

  /** True when the message made a new item. */
  async observe(scope: FollowupScope, message: ObservedMessage): Promise<boolean> {
    await this.#parts.hooks.assertScope(scope)
    const identity = this.eligible(scope, message)
    if (!identity) return false
    const capture = this.readyCapture(scope)
    if (!capture) return this.observeChecked(scope, message)
    return (await this.captureSemantic(scope, message, identity, capture)) > 0
  }

  /** The classifier, when it can run now. */
  readyCapture(scope: FollowupScope): CaptureHook | undefined {
    const { capture } = this.#parts.hooks
    if (!capture) return undefined
    const { available, reason } = capture.available(scope)
    if (available) return capture
    this.captureNote = reason
    return undefined
  }

  /** Null for a message that isn't to be read. */
  eligible(scope: FollowupScope, { id, otid, at, text, role }: ObservedMessage): CaptureIdentity | null {
    const { store } = this.#parts
    const policy = store.getPolicy(scope)
    // The otid comes first because a message just sent carries it as its id, while history has the
    // backend's id. Both then share one source id and are read once. An empty otid falls back to
    // the id.
    const sourceId = otid || id
    if (!isNoticing(policy) || role !== 'user' || scope.audience !== 'private') return null
    if (!validId(id) || !validId(sourceId) || !validAt(at)) return null
    // The input of a check-in can come back through the history; it is the controller's text, not
    // something the person said.
    if (otid && store.isControllerOtid(scope, otid)) return null
    return isText(text, MAX_TEXT) && !namesExcludedTopic(policy, text) ? { sourceId, at, text } : null
  }

  /** The simple reader's way. */
  observeChecked(scope: FollowupScope, message: ObservedMessage): boolean {
    const { store, now } = this.#parts
    const identity = this.eligible(scope, message)
    // Nothing is awaited in this method, so the policy can't change between this check and the
    // outcome recorded below.
    if (!identity || !store.beginCapture(scope, identity, store.policyGeneration(scope))) return false
    // The id is replaced so that the extracted item names the same source as the capture log.
    const input = extractFollowup({ ...message, id: identity.sourceId }, store.getPolicy(scope).timezone)
    if (!input || hasExpired(input, now())) {
      store.finishCapture(scope, identity, 'discarded')
      return false
    }
    const isNew = this.#keep(scope, input)
    store.finishCapture(scope, identity, 'extracted')
    return isNew
  }

  /** The classifier's way; gives how many items it made. A reading that failed isn't repeated. */
  async captureSemantic(
    scope: FollowupScope,
    message: ObservedMessage,
    identity: CaptureIdentity,
    capture: CaptureHook,
  ): Promise<number> {
    const { store, hooks } = this.#parts
    const { timezone } = store.getPolicy(scope)
    const generation = store.policyGeneration(scope)
    // Entered before the classifier is awaited, so that a second look at the same message is
    // turned away even while the first is still running.
    if (!store.beginCapture(scope, identity, generation)) return 0

    const { sourceId, text, at } = identity
    // The open items go out with their revisions as they are now; the decisions that come back are
    // checked against these.
    const request = { capturedAt: at, timezone, message: { sourceId, text }, open: this.#openRefs(scope) }
    let review: CaptureReview
    try {
      review = await capture.classify(scope, request)
    } catch (failure) {
      this.captureNote = describeError(failure)
      store.finishCapture(scope, identity, 'failed')
      return 0
    }
    this.captureNote = null

    await hooks.assertScope(scope)
    // The message must pass under today's policy as well, and the generation must be the one noted
    // before the call. A timezone changed meanwhile is enough to drop the reading, since the model
    // worked with the old one.
    if (store.policyGeneration(scope) !== generation || !this.eligible(scope, message)) {
      this.captureNote = 'Settings changed while a message was being read, so that reading was discarded.'
      store.finishCapture(scope, identity, 'discarded')
      return 0
    }
    const created = this.#applyReview(scope, review)
    store.finishCapture(scope, identity, 'applied')
    return created
  }

  #openRefs(scope: FollowupScope): OpenRef[] {
    const { store, now } = this.#parts
    return showable(store.list(scope), store.getPolicy(scope), now())
      .slice(0, OPEN_REFS)
      .map(({ id, revision, summary, action, eventAt, notBefore, expiresAt, lifecycle }) => {
        // Named fields only, so that the rest of the stored item doesn't go to the classifier.
        return { id, revision, summary, action, eventAt, notBefore, expiresAt, lifecycle }
      })
  }

  /** A decision was about the item as the model saw it, so one that is refused is never tried on a later revision. */
  #applyReview(scope: FollowupScope, { operations }: CaptureReview): number {
    let created = 0
    for (const operation of operations) {
      // Each operation stands alone: if a cancel is refused as stale, a create after it still goes
      // through and counts. With several refusals the note keeps the last.
      try {
        if (this.#apply(scope, operation)) created++
      } catch (refusal) {
        this.captureNote = `Part of an observation could not be applied (${describeError(refusal)}).`
      }
    }
    return created
  }

  #apply(scope: FollowupScope, operation: ReviewOperation): boolean {
    const { store } = this.#parts
    if (operation.kind === 'create') return this.#keep(scope, operation.input)
    if (operation.kind === 'update') store.update(scope, operation.id, operation.revision, operation.patch)
    else store.transition(scope, operation.id, operation.revision, operation.action, 'policy')
    // Updates and transitions touch existing items, so they don't add to the count of new ones.
    return false
  }

  /** False when the store had it already. */
  #keep(scope: FollowupScope, input: FollowupInput): boolean {
    const { store } = this.#parts
    // Must be read before `create`: afterwards the new id would be in the list too, and nothing
    // would ever count as new.
    const known = new Set(store.list(scope, true).map(item => item.id))
    // With `autoActivate` the item is created as active by policy; otherwise it is only a
    // proposal.
    const { id } = store.getPolicy(scope).autoActivate
      ? store.create(scope, input, 'policy_activated', 'policy')
      : store.create(scope, input, 'classifier_proposed')
    return !known.has(id)
  }
}
