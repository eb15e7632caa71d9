// Failures on demand, for the tests of the application. CHANNEL_GATEWAY_FAULT holds rules as `../faults.ts` reads them:
//
//   start silent                 no ready line                  channels_list slow 31000       the answer comes so late
//   start exit-after 500 3       ends half a second later       channel_account_bind refuse No   refused with these words
//   stop ignore                  a polite signal does nothing   approval write-back            each listing puts them back
//   channel open 12345           sets the channel to "open" once a bot's listening is a map
import { setTimeout as wait } from 'node:timers/promises'
import type { Faults } from '../faults.ts'
import type { Json } from '../protocol/frames.ts'
import type { Channel } from './channel.ts'

const approvedSoFar: { accountId: string; senderId: string }[] = []

/** Before each command. */
export async function spoil(faults: Faults, channel: Channel | undefined, { type, account_id }: Json): Promise<void> {
  const slow = faults.take(String(type), 'slow')
  if (slow !== undefined) await wait(Number(slow))
  const refusal = faults.take(String(type), 'refuse')
  if (refusal !== undefined) throw new Error(refusal)
  const account = channel?.accounts.find(String(account_id))
  if (!channel || !account) return
  const { accountId, settings } = account

  if (type === 'channel_pairings_list' && faults.take('approval', 'write-back') !== undefined) {
    approvedSoFar.push(...channel.pairings.approvedOn(accountId).map(senderId => ({ accountId, senderId })))
    for (const approval of approvedSoFar) channel.pairings.approve(approval.accountId, approval.senderId)
  }
  const policy = settings?.allowed_channels
  const opened = type === 'channel_get_config' && policy && !Array.isArray(policy) && faults.take('channel', 'open')
  if (typeof opened === 'string') {
    channel.accounts.change(accountId, {
      settings: { ...settings, allowed_channels: { ...(policy as Json), [opened]: 'open' } },
    })
  }
}
