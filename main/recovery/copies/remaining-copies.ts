// Copies as the person has them: one that was deleted is gone from the list, and gives its backup free.
import type { RecoveryReceipt } from '../../../bridge/records/recovery.ts'
import type { RecoveryCopyInfo } from '../../../bridge/requests/recovery.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { ConnectionIdentity } from '../../backup/connection-identity.ts'
import type { BackupFolder } from '../../backup/folder/backup-folder.ts'
import { listAgents } from '../../companions/list-agents.ts'
import type { Live } from '../../live/live.ts'
import { listRecoveryCopies, type Remains } from './list-copies.ts'
import type { ReceiptStore } from './receipts.ts'

interface Needs {
  live: Live
  connectionIdentity: ConnectionIdentity
  backupFolder: Pick<BackupFolder, 'openStore'>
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

  async function read(): Promise<RecoveryCopyInfo[]> {
    if (receipts.ids().length === 0) return []
    return listRecoveryCopies(receipts, handoverFolder, await whatRemains().catch(() => undefined))
  }

  /** Every companion's panel asks at the same time. */
  function list(): Promise<RecoveryCopyInfo[]> {
    asked ??= read().finally(() => {
      asked = undefined
    })
    return asked
  }

  /** After a companion was deleted: cleanup may now remove the backup that it was restored from. */
  async function freeBackupOf(agentId: string): Promise<void> {
    if (!live.settings.backupSettings().folder) return
    try {
      const store = backupFolder.openStore()
      const pins = store.pins().filter(pin => pin.destinationAgentId === agentId)
      // A handover is taken back with the help of its backup.
      if (pins.length === 0 || (await read()).some(copy => copy.targetAgentId === agentId)) return
      for (const { id } of pins) store.unpin(id)
    } catch (error) {
      console.warn(`[recovery] the backup of a deleted copy stays protected: ${messageOf(error)}`)
    }
  }

  return { list, freeBackupOf }
}
