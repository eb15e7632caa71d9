import type { HandoverJournal } from '../../../bridge/records/handover.ts'
import type { RefusalReason } from '../../../bridge/refusal.ts'

export const NEEDS_NEW_COPY =
  'The companion was used after this backup: back it up again, restore that backup, and hand over to the new copy. If people keep writing to its bots, switch those off first.'
/** Whoever restored it to undo what came since would only get that back by a new backup. */
const OPENS_OLDER_STATE = 'To go on from this older state instead, choose “Preview manual-only opening”.'
const NEEDS_UNUSED_COPY =
  'The copy was used or changed since it was made: restore the backup once more, and hand over to the new copy.'
const MUST_GO_BACK = 'Request the rollback, then hand over to a newer copy.'
const MUST_GO_ON = 'Somebody has written to the copy. Continue the handover: it keeps every word.'

export const isCutOff = ({ state }: HandoverJournal) => state === 'blocked' || state === 'running'

/** What leads on after a refusal. The journal is as the refusal has left it; null before there is one. */
export function handoverAdvice(reason: RefusalReason | undefined, journal: HandoverJournal | null): string {
  if (reason !== 'source-changed' && reason !== 'copy-was-used') return ''
  const isOutdated = reason === 'source-changed'
  if (!journal || journal.state === 'preview' || journal.state === 'rolled-back') {
    return isOutdated ? `${NEEDS_NEW_COPY} ${OPENS_OLDER_STATE}` : NEEDS_UNUSED_COPY
  }
  if (!isCutOff(journal)) return ''
  const wasSwitchedOn = journal.steps.some(({ action }) => action === 'enable-target')
  if (wasSwitchedOn) return isOutdated ? '' : MUST_GO_ON
  return MUST_GO_BACK
}
