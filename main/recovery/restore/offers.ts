// Of a plan that was shown, only what it was about is kept: the restore plans again and compares.
import { randomBytes } from 'node:crypto'
import type { RestorePlan } from '../../../bridge/records/recovery.ts'
import { Refusal } from '../../../bridge/refusal.ts'
import type { BackupStore } from '../../backup/store/backup-store.ts'
import { Tickets } from '../tickets.ts'
import type { RestoreDestination } from './destination.ts'
import { prepareSteps, type RestoreSubject } from './plan/prepare-restore.ts'
import type { ConversionChoices } from './plan/prepared-restore.ts'
import type { Progress } from './progress.ts'

export type RestoreOffer = RestoreSubject & { snapshotIdentity: string }

const offers = new Tickets<RestoreOffer>()

/** A plan is offered whether or not it has blockers. */
export async function previewRestoreAsync(
  store: BackupStore,
  sourceAgentId: string,
  snapshotId: string,
  destination: RestoreDestination,
  progress?: Progress,
  choices: ConversionChoices = {},
): Promise<RestorePlan> {
  const subject = { store, sourceAgentId, snapshotId, destination, choices }
  const { plan } = await prepareSteps(subject, 'preview', progress)
  plan.token = randomBytes(24).toString('hex')
  offers.keep(plan.token, { ...subject, snapshotIdentity: plan.snapshotIdentity })
  return plan
}

/** After a restore that made nothing. */
export const offerAgain = (token: string, offer: RestoreOffer) => offers.keep(token, offer)

/** `store` and `destination` must be the very objects that the plan was made for. */
export function takeOffer(token: string, store: BackupStore, destination: RestoreDestination): RestoreOffer {
  const offer = offers.take(token)
  if (offer?.store === store && offer.destination === destination) return offer
  throw new Refusal('Restore plan expired or does not match this store and destination. Preview again.', {
    reason: 'preview-again',
  })
}
