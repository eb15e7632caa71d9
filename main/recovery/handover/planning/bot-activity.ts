// Which bots ran before a handover touched them. It is written down once for a copy, and never again.
import type { RecoveryReceipt } from '../../../../bridge/records/recovery.ts'
import { isRecord } from '../../../../ground/is-record.ts'
import { accountsOn, type BotId, isOf, type LiveSystem, ownBotRecord, settledChannels } from '../live-system.ts'
import { recordFolder } from '../record-folder.ts'
import { only } from '../whole-fields.ts'
import type { CapturedBot } from './handover-plan.ts'

type Activity = Record<string, boolean>

const nameInFile = ({ channelId, accountId }: BotId) => `${channelId}/${accountId}`

export async function botActivity(
  system: LiveSystem,
  directory: string,
  receipt: RecoveryReceipt,
  bots: CapturedBot[],
): Promise<boolean[]> {
  const files = recordFolder<Activity>(directory, '.accounts.json', 'Invalid receipt ID')
  const stored = files.read(receipt.id)
  const activity = stored === undefined ? await observe(system, receipt, bots) : stored
  // With a bot switched since the snapshot no handover can begin. Kept, that state would outlast the person's switching
  // it back, and a later handover would start a bot that was off.
  if (stored === undefined && bots.every(bot => activity[nameInFile(bot)] === bot.running)) {
    files.write(receipt.id, activity)
  }
  const isWhole = isRecord(activity) && bots.every(bot => typeof activity[nameInFile(bot)] === 'boolean')
  if (!isWhole || Object.keys(activity).length !== bots.length) {
    throw new Error('Original listener inventory changed')
  }
  return bots.map(bot => activity[nameInFile(bot)]!)
}

async function observe(system: LiveSystem, { source, target }: RecoveryReceipt, bots: BotId[]) {
  const { fences, live } = system
  const isUntouched =
    !fences.isAgentRecoveryFenced(source.agentId) &&
    live.settings.getSettings().agentId !== target.agentId &&
    fences.isAgentRecoveryFenced(target.agentId)
  if (!isUntouched) throw new Error('Original listener state was not captured before handover')
  if (bots.length > 0) await settledChannels(system)
  const activity: Activity = {}
  for (const bot of bots) {
    const record = ownBotRecord(system, bot, source.connection)
    if (!record) throw new Error('Source listener ownership unknown')
    const accounts = await accountsOn(system, bot.channelId, 'Source accounts')
    const running = only(accounts.filter(isOf(bot)))?.running
    if (typeof running !== 'boolean' || running !== record.wanted) {
      throw new Error('Source listener state is unresolved')
    }
    activity[nameInFile(bot)] = running
  }
  return activity
}
