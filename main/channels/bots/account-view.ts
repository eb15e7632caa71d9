// A bot as a companion sees it: what the gateway says of it, joined with the application's record.
import type { ChannelAccount, ChannelId } from '../../../bridge/records/channels.ts'
import { fieldsOf, isRecord, listOf, textOf } from '../../../ground/is-record.ts'
import type { Bots } from './bots.ts'
import { problemOfBot } from './start-failures.ts'

/** As the gateway reports it; no field can be counted on. */
export type GatewayAccount = Record<string, unknown>

/** The person's name for it, else the platform's; one that never ran has neither. */
export const nameOf = (account: GatewayAccount) =>
  textOf(account.display_name) || textOf(account.name) || textOf(account.account_id)

/** The companion that the gateway leads the bot's new chats to; empty when there is none. */
export function boundAgentId(account: GatewayAccount): string {
  const config = fieldsOf(account.config)
  const binding = config.binding ?? account.binding
  return textOf(isRecord(binding) ? binding.agent_id : (config.agent_id ?? account.agent_id))
}

export function toAccount({ settings, records, startRetries }: Bots, reported: unknown, viewer = ''): ChannelAccount {
  const account = fieldsOf(reported)
  const accountId = textOf(account.account_id)
  const channelId = textOf(account.channel_id) as ChannelId
  const reason = textOf(account.problem)
  const { agentId: owner, connection, here, transfer } = records.botOwner(accountId)
  const bound = boundAgentId(account) || null
  const dmPolicy = textOf(account.dm_policy) || 'pairing'
  const isJustMe = dmPolicy === 'allowlist' || settings.channelJustMe(accountId)
  return {
    channelId,
    accountId,
    name: nameOf(account),
    enabled: account.enabled === true,
    configured: account.configured === true,
    running: account.running === true,
    problem: reason
      ? { reason: problemOfBot(channelId, reason), nextTryAt: startRetries.get(accountId) ?? null }
      : null,
    dmPolicy,
    allowedUsers: listOf(account.allowed_users).map(String),
    personId: textOf(account.person_id) || null,
    access: dmPolicy === 'open' ? 'open' : isJustMe ? 'just-me' : 'pairing',
    chatMode: settings.channelChatMode(accountId),
    connection,
    here,
    connectionLabel: here ? null : records.labelOf(connection),
    ownerAgentId: owner,
    boundAgentId: bound,
    mine: owner === viewer && here,
    elsewhere: owner === viewer && !here,
    unclaimed: owner === null,
    claimable: owner === null && (connection === null || here),
    conflict: owner !== null && bound !== null && owner !== bound,
    unfinishedMove: transfer && { fromAgentId: transfer.fromAgentId || null, toAgentId: transfer.toAgentId },
    companionParticipation: participationOf(fieldsOf(account.config)),
  }
}

function participationOf(config: Record<string, unknown>): ChannelAccount['companionParticipation'] {
  const { version, ambient, mentions } = fieldsOf(config.tallowmere_companion_policy)
  const always = { version: 1, reactions: true } as const
  return version === 1 && typeof ambient === 'boolean' && typeof mentions === 'boolean'
    ? { ...always, ambient, mentions, mode: 'native' }
    : { ...always, ambient: false, mentions: config.allow_bots === 'mentions', mode: 'legacy' }
}
