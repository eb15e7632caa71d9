// The application's permission mode, as Discord bots are told it.

import type { ChannelId } from '../../../bridge/records/channels.ts'
import { fieldsOf, textOf } from '../../../ground/is-record.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { GatewayAccount } from './account-view.ts'
import { freshAccount } from './accounts.ts'
import { addressOf, type Bots } from './bots.ts'

export const takesChannelPermissionMode = (channelId: ChannelId) => channelId === 'discord'

export function channelPermissionConfig({ settings }: Bots, channelId: ChannelId) {
  const mode = settings.getPermissionMode()
  // Nobody is there to be asked, so "strict" would let a bot do nothing at all.
  return takesChannelPermissionMode(channelId) ? { default_permission_mode: mode === 'strict' ? 'standard' : mode } : {}
}

/** Goes with every update that switches a bot on. */
export const channelPermissionPatch = (bots: Bots, channelId: ChannelId) =>
  takesChannelPermissionMode(channelId) ? { config: channelPermissionConfig(bots, channelId) } : {}

/** Tells every Discord bot that is owned here. It never starts the gateway. */
export async function applyChannelPermissionMode(bots: Bots): Promise<void> {
  const { records } = bots
  if (!bots.gatewayWanted()) return
  const connection = records.connectionKey()
  const goesOn = () => records.connectionKey() === connection && bots.gatewayWanted()
  const recorded = new Set(records.all().map(([accountId]) => accountId))

  // Side by side: one that takes long to start doesn't leave the others in the former mode.
  const tellBot = async (listed: GatewayAccount) => {
    const accountId = textOf(listed.account_id)
    if (!recorded.has(accountId)) return
    const bot = addressOf('discord', accountId)
    const tell = async () => {
      if (!goesOn()) return
      const entry = records.get(accountId)?.wanted ? listed : await freshAccount(bots, bot)
      if (!entry || !goesOn() || !ownedHere(bots, accountId, entry)) return
      await bots.gatewayRequest('channel_account_update', { ...bot, patch: channelPermissionPatch(bots, 'discord') })
    }
    await bots.withBot(accountId, tell).catch(error => {
      console.warn(`[channels] discord bot ${accountId} wasn't told the permission mode: ${messageOf(error)}`)
    })
  }
  await Promise.all((await discordAccounts(bots)).map(tellBot))
}

async function discordAccounts(bots: Bots): Promise<GatewayAccount[]> {
  try {
    const { accounts } = await bots.gatewayRequest('channel_accounts_list', { channel_id: 'discord' })
    if (!Array.isArray(accounts)) throw new Error("the runtime didn't list the accounts")
    return accounts.map(fieldsOf)
  } catch (error) {
    console.warn(
      `[channels] couldn't read which discord bots are here, so none was told the permission mode: ${messageOf(error)}`,
    )
    return []
  }
}

/** One that answers for its owner although nobody wants it to is told too. */
function ownedHere({ records }: Bots, accountId: string, entry: GatewayAccount): boolean {
  const owner = records.ownerHere(accountId)
  const record = records.get(accountId)
  if (!owner || record?.owner !== 'tallowmere') return false
  return record.wanted || (entry.running === true && fieldsOf(entry.config).agent_id === owner)
}
