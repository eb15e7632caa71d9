// Copies as the person has them: one that was deleted is gone from the list, and gives its backup free.
import type { RecoveryReceipt } from '../../../bridge/records/recovery.ts'
import type { RecoveryCopyInfo } from '../../../bridge/requests/recovery.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { ConnectionIdentity } from '../../backup/connection-identity.ts'
import type { BackupFolder } from '../../backup/folder/backup-folder.ts'
import type { SnapshotPin } from '../../backup/store/pins.ts'
import { listAgents } from '../../companions/list-agents.ts'
import type { Live } from '../../live/live.ts'
import { type KnownCopy, knownCopies, type Remains } from './list-copies.ts'
import type { ReceiptStore } from './receipts.ts'

const DAY_MS = 86_400_000

interface Needs {
  live: Live
  connectionIdentity: ConnectionIdentity
  backupFolder: Pick<BackupFolder, 'openStore' | 'isThere'>
}

export function remainingCopies(needs: Needs, receipts: ReceiptStore, handoverFolder: string) {
  const { live, connectionIdentity, backupFolder } = needs
  let asked: Promise<RecoveryCopyInfo[]> | undefined

  /** Of another connection, the companions here say nothing: there each counts as remaining. */
  async function whatRemains(): Promise<(receipt: RecoveryReceipt) => Remains> {
    const { connection, identity } = connectionIdentity.recoveryConnectionReference()
    const here = new Set((await listAgents(live)).map(({ id }) => id))
    const exists = (end: RecoveryReceipt['source'], endIdentity: string | null) =>
      end.connection !== connection || endIdentity !== identity || here.has(end.agentId)
    return ({ source, target, sourceConnectionIdentity, targetConnectionIdentity }) => ({
      source: exists(source, sourceConnectionIdentity),
      target: exists(target, targetConnectionIdentity),
    })
  }

  async function read(): Promise<KnownCopy[]> {
    if (receipts.ids().length === 0) return []
    return knownCopies(receipts, handoverFolder, await whatRemains().catch(() => undefined))
  }

  async function readList(): Promise<RecoveryCopyInfo[]> {
    const copies = await read()
    // The folder may have been away when a companion was deleted.
    await freeBackups(copies)
    return copies.filter(({ isListed }) => isListed).map(({ info }) => info)
  }

  /** Every companion's panel asks at the same time. */
  function list(): Promise<RecoveryCopyInfo[]> {
    asked ??= readList().finally(() => {
      asked = undefined
    })
    return asked
  }

  /** After a companion was deleted or a handover taken back. An unfinished copy is known by its id alone. */
  async function freeBackupsAfter(agentId: string): Promise<void> {
    await freeBackups(await read(), agentId)
  }

  /** Cleanup may then remove the backups on which no copy depends any more. */
  async function freeBackups(copies: KnownCopy[], gone?: string): Promise<void> {
    const needed = new Set(copies.filter(({ needsBackup }) => needsBackup).map(({ info }) => info.targetAgentId))
    const free = new Set([gone, ...copies.map(({ info }) => info.targetAgentId)].filter(id => id && !needed.has(id)))
    if (!(await backupFolder.isThere())) return
    // It names no copy until that is made: by now, its restore was killed or never heard what became of the copy.
    const isAbandoned = (pin: SnapshotPin) => !pin.destinationAgentId && Date.now() - Date.parse(pin.at) > DAY_MS
    try {
      const store = backupFolder.openStore()
      for (const pin of store.pins()) if (free.has(pin.destinationAgentId) || isAbandoned(pin)) store.unpin(pin.id)
    } catch (error) {
      if (free.size > 0) console.warn(`[recovery] the backup of a copy stays protected: ${messageOf(error)}`)
    }
  }

  return { list, freeBackupsAfter }
}
