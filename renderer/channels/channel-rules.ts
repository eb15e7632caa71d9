// Which bots a companion's screen shows where, and the words for its chats and times.

import type { AgentSummary } from '../../bridge/records/agents.ts'
import type { ChannelAccount } from '../../bridge/records/channels.ts'
import type { ChannelRoute } from '../../bridge/requests/channels.ts'
import { counted } from '../ui/counted.ts'

/** `companions`: null until they are known. */
export function groupChannelBots(accounts: ChannelAccount[], viewer: string, companions: AgentSummary[] | null) {
  const isGone = (agentId: string) => companions?.every(({ id }) => id !== agentId) ?? false
  const groupOf = ({ unclaimed, ownerAgentId, boundAgentId, here }: ChannelAccount) => {
    // One that answers for another companion is left to that one's screen.
    if (unclaimed) return !boundAgentId || boundAgentId === viewer || isGone(boundAgentId) ? 'unassigned' : 'hidden'
    if (ownerAgentId === viewer) return here ? 'mine' : 'elsewhere'
    // A deleted companion's would else be on no screen, and its token could never be used again.
    return here && isGone(ownerAgentId!) ? 'unassigned' : 'others'
  }
  const { mine = [], unassigned = [], elsewhere = [], others = [] } = Object.groupBy(accounts, groupOf)
  return { mine, unassigned, elsewhere, others }
}

/** Why nothing of the bot can be changed; undefined when it can. */
export function heldText({ unfinishedMove, conflict }: ChannelAccount): string | undefined {
  if (unfinishedMove) return "This bot's move to another companion didn't finish. Finish it or put it back first."
  if (conflict) return "Tallowmere and Letta disagree about whose bot this is, so it's held until that's sorted out."
  return undefined
}

export const isAnswering = ({ running, problem }: ChannelAccount) => running && !problem

export function problemText({ problem, running }: ChannelAccount): string | undefined {
  if (!problem) return undefined
  const { reason, nextTryAt } = problem
  if (running) return `${reason} Tallowmere goes on trying.`
  const time = nextTryAt && new Date(nextTryAt).toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' })
  return time ? `${reason} Tallowmere tries again at ${time}.` : reason
}

export function chatsSummary(chats: ChannelRoute[]): string {
  const channels = chats.filter(({ chatType }) => chatType === 'channel').length
  const servers = new Set(chats.map(({ label }) => label?.split(' · ')[1]).filter(Boolean)).size
  const parts = [
    channels > 0 && `${counted(channels, 'channel')}${servers > 0 ? ` across ${counted(servers, 'server')}` : ''}`,
    chats.length > channels && counted(chats.length - channels, 'direct chat'),
  ]
  return `Answers in ${parts.filter(Boolean).join(' and ')} ·`
}

export function timeAgo(time: string, now = Date.now()): string {
  const minutes = Math.round((now - Date.parse(time)) / 60_000)
  const hours = Math.round(minutes / 60)
  if (minutes < 1) return 'just now'
  if (minutes < 60) return `${minutes} min ago`
  return `${hours < 24 ? counted(hours, 'hour') : counted(Math.round(hours / 24), 'day')} ago`
}
