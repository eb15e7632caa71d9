// The gateway's file of who was approved on which bot. The gateway adds to it; the application only takes out.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isMissing } from '../../../ground/error-code.ts'
import { isRecord, textOf } from '../../../ground/is-record.ts'
import type { BotAddress, Bots } from './bots.ts'
import { replaceGatewayFile } from './parking.ts'

const ATTEMPTS = 3
const LEGACY_ACCOUNT_ID = '__legacy_migrated__'

type PairingApproval = Record<string, unknown>

/** It holds JSON, whatever its name says. */
const pairingStorePath = (bots: Bots, { channel_id }: BotAddress) => join(bots.folderOf(channel_id), 'pairing.yaml')

const onBot = (approval: PairingApproval, { account_id }: BotAddress) =>
  (textOf(approval.accountId) || LEGACY_ACCOUNT_ID) === account_id

export function approvedSenders(bots: Bots, bot: BotAddress): string[] {
  const { approved } = readStore(pairingStorePath(bots, bot))
  return approved.flatMap(approval => (onBot(approval, bot) && textOf(approval.senderId)) || [])
}

/** Gives the senders whose approval was taken back. The caller holds the bot's queue. */
export async function revokeApprovals(bots: Bots, bot: BotAddress, revoke: (senderId: string) => boolean) {
  const path = pairingStorePath(bots, bot)
  const isTargeted = (approval: PairingApproval) => onBot(approval, bot) && revoke(textOf(approval.senderId))
  const revoked = new Set<string>()
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const store = readStore(path)
    const targeted = store.approved.filter(isTargeted)
    for (const approval of targeted) revoked.add(textOf(approval.senderId))
    if (targeted.length > 0) {
      replaceGatewayFile(path, { ...store, approved: store.approved.filter(approval => !isTargeted(approval)) })
    }
    // Has the gateway take up the file as it is now.
    await bots.gatewayRequest('channel_pairings_list', bot)
    if (!readStore(path).approved.some(isTargeted)) return [...revoked]
  }
  throw new Error(
    "Tallowmere couldn't take back that approval: the channel service kept putting it back. Try again in a moment; until then that person can still message this bot.",
  )
}

function readStore(path: string): { approved: PairingApproval[] } {
  try {
    const store = JSON.parse(readFileSync(path, 'utf8'))
    const approved = store.approved ?? []
    if (isRecord(store) && Array.isArray(approved) && approved.every(isRecord)) return { ...store, approved }
  } catch (error) {
    if (isMissing(error)) return { approved: [] }
  }
  throw new Error(
    "Tallowmere couldn't read who has been approved on this bot, so nobody's approval was taken back. Try again in a moment.",
  )
}
