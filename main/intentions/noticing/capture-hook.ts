// The classifier as the controller uses it: with the chat's model, within the day's budget.
import type { FollowupScope } from '../../../bridge/records/followups.ts'
import type { Clock } from '../../system/clock.ts'
import type { IntentionsStore } from '../store/intentions-store.ts'
import { reportIntentionsStorageError } from '../store/storage-error.ts'
import type { CaptureRequest } from './capture-prompt.ts'
import {
  type ClassifierBudget,
  type ClassifierTransport,
  ClassifierUnavailable,
  classifyMessage,
} from './classifier.ts'
import type { CaptureReview } from './decisions.ts'

/**
 * The reason is filled in both cases: when checks can run, it names the model and the day's usage.
 */
export interface CaptureReadiness {
  available: boolean
  reason: string
}

/**
 * Asking available() reserves nothing, and classify() doesn't consult it. A caller that skips it
 * still meets the missing-model error and whatever reserve() refuses.
 */
export interface CaptureHook {
  available(scope: FollowupScope): CaptureReadiness
  classify(scope: FollowupScope, request: CaptureRequest): Promise<CaptureReview>
}

/**
 * The keys are the archive outcomes other than 'archived', so the outcome itself picks the text.
 */
const NOT_ARCHIVED = {
  failed:
    "A temporary check conversation could not be archived. It is still in your account's conversation list; the panel shows how many.",
  unconfirmed:
    "A temporary check conversation was asked to be archived but did not confirm, so it may still be in your account's conversation list; the panel shows how many.",
}

export function captureHook(
  store: IntentionsStore,
  transport: ClassifierTransport,
  clock: Clock,
  setStatus: (status: string) => void,
): CaptureHook {
  // The reservation is handed over unwrapped, so its error reaches the caller and stops the check
  // before a conversation begins. It is also detached from the store, so it can't count on the
  // store as its `this`.
  const budget: ClassifierBudget = {
    reserve: store.reserveClassifierJob,
    release: (...job) => bookkeeping('release classifier reservation', () => store.releaseClassifierJob(...job)),
    dispatched: (...job) => bookkeeping('record classifier job', () => store.markClassifierJob(...job)),
    // The status is set after the bookkeeping, which swallows its own errors, so the person is
    // told even when the store couldn't record the outcome.
    archived(scope, id, outcome) {
      bookkeeping('record classifier archive state', () => store.markClassifierArchived(scope, id, outcome))
      if (outcome !== 'archived') setStatus(NOT_ARCHIVED[outcome])
    },
  }
  return {
    available: scope => captureStatus(store, scope, transport),
    async classify(scope, request) {
      // The policy is read anew for each message, so a newly chosen model applies from the next
      // check. Without one this throws before anything is reserved.
      const model = store.getPolicy(scope).semanticModel
      if (!model) throw new ClassifierUnavailable('No model is chosen for short-term memory.')
      return classifyMessage({ scope, request, model, transport, budget, clock })
    },
  }
}

/** Its failure never takes the place of what became of the job. */
function bookkeeping(operation: string, record: () => void): void {
  // These records are made while classifyMessage is cleaning up. An error thrown from here would
  // replace the finished review, or the failure that the caller needs to see.
  try {
    record()
  } catch (failure) {
    reportIntentionsStorageError(failure, operation)
  }
}

/**
 * The checks run from the most basic obstacle to the most passing one, and the first that applies
 * gives the reason. Usage is looked up last, once everything else allows a check.
 */
export function captureStatus(
  store: IntentionsStore,
  scope: FollowupScope,
  transport: ClassifierTransport | undefined,
): CaptureReadiness {
  const off = (reason: string) => ({ available: false, reason })
  if (!transport) {
    return off(
      'This connection cannot run the separate classification that noticing needs. Only the simple time-phrase reader runs.',
    )
  }
  const { enabled, extractAutomatically, semanticModel } = store.getPolicy(scope)
  if (!enabled) return off('Short-term conversational memory is off.')
  // Just an explicit false switches noticing off; a policy without this setting counts as on.
  if (extractAutomatically === false) {
    return off('Noticing is off for this chat; only follow-ups the companion makes itself are kept.')
  }
  if (scope.audience !== 'private') return off('This conversation is not a private desktop chat.')
  if (!semanticModel) return off('No model is chosen for noticing, so only the simple time-phrase reader runs.')
  const { usedToday, limit } = store.classifierUsage(scope)
  // With a limit of 5, a fifth check can still start at 4 used, and at 5 this reports off.
  if (usedToday >= limit) {
    return off(
      `Today's ${limit} checks have been used. Noticing starts again tomorrow; the simple time-phrase reader still runs.`,
    )
  }
  return {
    available: true,
    reason: `Noticing is on, using ${semanticModel}. ${usedToday} of ${limit} checks used today.`,
  }
}
