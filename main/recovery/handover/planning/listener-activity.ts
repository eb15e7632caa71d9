// Which bots ran before a handover touched them. It is written down once for a copy, and never again.
import type { RecoveryReceipt } from '../../../../bridge/records/recovery.ts'
import { isRecord } from '../../../system/is-record.ts'
import { only } from '../inventory.ts'
import { accountsOn, isOf, type Listener, type LiveSystem, ownBotRecord, settledChannels } from '../live-system.ts'
import { recordFolder } from '../record-folder.ts'
import type { CapturedListener } from './handover-plan.ts'

type Activity = Record<string, boolean>

const keyOf = ({ channelId, accountId }: Listener) => `${channelId}/${accountId}`

export async function listenerActivity(
  system: LiveSystem,
  directory: string,
  receipt: RecoveryReceipt,
  listeners: CapturedListener[],
): Promise<boolean[]> {
  const files = recordFolder<Activity>(directory, '.accounts.json', 'Invalid receipt ID')
  const stored = files.read(receipt.id)
  const activity = stored === undefined ? await observe(system, receipt, listeners) : stored
  // With a bot switched since the snapshot no handover can begin. Kept, that state would outlast the person's switching
  // it back, and a later handover would start a bot that was off.
  if (stored === undefined && listeners.every(listener => activity[keyOf(listener)] === listener.running)) {
    files.write(receipt.id, activity)
  }
  const isWhole = isRecord(activity) && listeners.every(listener => typeof activity[keyOf(listener)] === 'boolean')
  if (!isWhole || Object.keys(activity).length !== listeners.length) {
    throw new Error('Original listener inventory changed')
  }
  return listeners.map(listener => activity[keyOf(listener)]!)
}

async function observe(system: LiveSystem, { source, target }: RecoveryReceipt, listeners: Listener[]) {
  const { fences, live } = system
  const isUntouched =
    !fences.isAgentRecoveryFenced(source.agentId) &&
    live.settings.getSettings().agentId === source.agentId &&
    fences.isAgentRecoveryFenced(target.agentId)
  if (!isUntouched) throw new Error('Original listener state was not captured before handover')
  if (listeners.length > 0) await settledChannels(system)
  const activity: Activity = {}
  for (const listener of listeners) {
    const record = ownBotRecord(system, listener, source.connection)
    if (!record) throw new Error('Source listener ownership unknown')
    const accounts = await accountsOn(system, listener.channelId, 'Source accounts')
    const running = only(accounts.filter(isOf(listener)))?.running
    if (typeof running !== 'boolean' || running !== record.wanted) {
      throw new Error('Source listener state is unresolved')
    }
    activity[keyOf(listener)] = running
  }
  return activity
}
