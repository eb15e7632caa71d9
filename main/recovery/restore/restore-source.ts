import type { RestorePlan } from '../../../bridge/records/recovery.ts'
import { isHash } from '../../backup/digests.ts'
import type { BackupStore } from '../../backup/store/backup-store.ts'
import { canonicalSnapshotView, type PortableView } from '../../backup/store/portable-view.ts'
import { jsonDigest } from '../../system/sha256.ts'
import { snapshotDataFingerprint } from '../copies/data-fingerprint.ts'
import { passingWork } from '../passing-work.ts'

/** What a receipt keeps of the companion that the backup was taken of. */
export interface RestoreSource {
  fingerprint: string
  connection: string
  identity: string | null
}

/** Fails when the snapshot is no longer the one that was previewed. */
export async function describeSource(store: BackupStore, plan: RestorePlan): Promise<RestoreSource> {
  const snapshot = store.readSnapshot(plan.sourceAgentId, plan.snapshotId)
  const view = await canonicalSnapshotView(store, snapshot, { signal: passingWork.signal })
  if (jsonDigest(view.snapshot) !== plan.snapshotIdentity) throw new Error('Snapshot changed before recovery.')
  const fingerprint = await snapshotDataFingerprint(view.snapshot.entries, view.readObject)
  return { fingerprint, ...(await connectionOf(view)) }
}

/** A server of the person's own is unknown here, and so is an address that might hold a secret. */
async function connectionOf({ snapshot, readObject }: PortableView) {
  const entry = snapshot.entries.find(({ path }) => path === 'recovery/connection.json')
  const { connection, identity } = (entry && JSON.parse((await readObject(entry.hash)).toString())) ?? {}
  const isKnown = typeof connection === 'string' && /^(local|cloud(:https?:\/\/[^@?#]+)?)$/.test(connection)
  return isKnown && isHash(identity) ? { connection, identity } : { connection: 'unknown', identity: null }
}
