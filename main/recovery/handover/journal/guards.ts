// What must hold before each step and after the last, so that only one of the two companions acts at any moment.
import type { HandoverAction, HandoverJournal } from '../../../../bridge/records/handover.ts'
import { Refusal } from '../../../../bridge/refusal.ts'
import {
  activatesTarget,
  type HandoverAdapter,
  movedOn,
  refusalOf,
  same,
  sourceRests,
  stageOf,
  targetRests,
} from './handover-adapter.ts'

const inspect = (adapter: HandoverAdapter, journal: HandoverJournal) =>
  adapter.inspect(journal.receipt, stageOf(journal, adapter.hasAttempted))

/** Without an action, it is the check of a preview. */
export async function check(adapter: HandoverAdapter, journal: HandoverJournal, action?: HandoverAction) {
  const { receipt } = journal
  const stored = adapter.receipt(receipt.id)
  // Comparing as JSON also takes the order of fields into account, and it is the stored receipt
  // that must be verified, whatever the journal's says.
  if (JSON.stringify(stored) !== JSON.stringify(receipt) || stored.verified !== true) {
    throw new Error('Recovery receipt changed or is unverified')
  }
  const seen = await inspect(adapter, journal)
  if (!same(seen.source, receipt.source) || !same(seen.target, receipt.target) || same(seen.source, seen.target)) {
    throw new Error('Source/target identity mismatch')
  }
  // Worked out before blockers are thrown, so that their refusal can carry it; without blockers it
  // leads to a refusal of its own.
  const reason = movedOn(seen, receipt)
  // Somebody who has written to a bot for the first time shows as a blocker, too.
  if (seen.blockers.length > 0) throw new Refusal(seen.blockers.join('; '), { outcome: 'unknown', reason })
  if (reason) throw refusalOf(reason)

  if (action === undefined || action === 'fence-source') {
    // For a preview, and before the source is fenced, the copy must still have the receipt's
    // fingerprint, be at rest and not be selected.
    if (seen.targetFingerprint !== receipt.targetFingerprint || !targetRests(seen) || seen.selected === 'target') {
      throw new Error('Recovery destination diverged or is not inactive')
    }
  } else if (activatesTarget(action)) {
    if (!sourceRests(seen)) throw new Error('Source must be fenced and idle before target activation')
    // Only 'enable-target' may find the copy no longer at rest; the source has to rest for each
    // activating action.
    if (action !== 'enable-target' && !targetRests(seen)) throw new Error('Target writers started before activation')
  } else if (action === 'restore-source' && !targetRests(seen)) {
    throw new Error('Target must be fenced and idle before restoring source')
  }
}

export async function verifySingleWriter(adapter: HandoverAdapter, journal: HandoverJournal): Promise<void> {
  const { receipt, direction } = journal
  // Looks anew, since what check saw is from before the last step.
  const seen = await inspect(adapter, journal)
  if (seen.blockers.length > 0 || !same(seen.source, receipt.source) || !same(seen.target, receipt.target)) {
    throw new Error('Final ownership verification failed')
  }
  // Just the side that must stay quiet is tested, and a selected third companion passes: going
  // forward, 'target' and 'other' are accepted, 'source' is not.
  const hasOneWriter =
    direction === 'forward'
      ? sourceRests(seen) && seen.selected !== 'source'
      : targetRests(seen) && seen.selected !== 'target'
  if (!hasOneWriter) throw new Error('Final single-writer verification failed')
}
