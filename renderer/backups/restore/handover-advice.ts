import type { HandoverJournal } from '../../../bridge/records/handover.ts'
import type { RefusalReason } from '../../../bridge/refusal.ts'

export const NEEDS_NEW_COPY =
  'The companion was used after this backup: back it up again, restore that backup, and hand over to the new copy. If people keep writing to its bots, switch those off first.'
const MUST_GO_BACK = 'The companion was used after this backup. Request the rollback, then hand over to a newer copy.'
const MUST_GO_ON = 'Somebody has written to the copy. Continue the handover: it keeps every word.'

export const isCutOff = ({ state }: HandoverJournal) => state === 'blocked' || state === 'running'

/** What leads on after a refusal. The journal is as the refusal has left it; null before there is one. */
export function handoverAdvice(reason: RefusalReason | undefined, journal: HandoverJournal | null): string {
  const isUnfinished = journal !== null && isCutOff(journal)
  if (reason === 'copy-was-used') return isUnfinished ? MUST_GO_ON : ''
  if (reason !== 'source-changed') return ''
  if (!isUnfinished) return NEEDS_NEW_COPY
  // Once the copy was switched on, the handover can go on.
  return journal.steps.some(({ action }) => action === 'enable-target') ? '' : MUST_GO_BACK
}
