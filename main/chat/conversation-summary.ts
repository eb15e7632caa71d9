import type { AgentRecord, ConversationRecord } from '#letta-client'
import { mainChatAgent, mainChatId } from '../../bridge/chat/main-chat.ts'
import type { ConversationSummary, HistoryVolume } from '../../bridge/records/chat.ts'
import { modelOf, noteName, storedEffort } from '../companions/agent-record.ts'
import type { Live } from '../live/live.ts'
import { newestMessage } from './history/message-pages.ts'

export const MAIN_TITLE = 'Main chat'
const VOLUME = 'tallowmere-history'

/** Also keeps the summary as the latest one of this chat. */
export function toConversationSummary(live: Live, record: ConversationRecord): ConversationSummary {
  const history = historyVolumeOf(record)
  return remembered(live, {
    id: record.id,
    agentId: record.agent_id ?? '',
    title: record.summary?.trim() ?? '',
    updatedAt: firstTime(record.last_message_at, record.updated_at, record.created_at),
    model: record.model ?? null,
    effort: storedEffort(record.model_settings),
    cwd: folderOf(live, record.id),
    contextWindowLimit: record.context_window_limit ?? null,
    ...(history && { history }),
    ...(record.archived && { archived: true as const }),
  })
}

/** Without the companion's record the model is the one last known. */
export async function mainChatSummary(
  live: Live,
  agentId: string,
  agent: AgentRecord | null,
): Promise<ConversationSummary> {
  const id = mainChatId(agentId)
  // A reminder may be answered before the window has listed anybody.
  if (agent) noteName(live, agent)
  const newest = await newestMessage(live, id).catch(() => undefined)
  const known = live.conversations.get(id)
  return remembered(live, {
    id,
    agentId,
    title: MAIN_TITLE,
    updatedAt: firstTime(newest?.date, newest?.created_at),
    model: agent ? modelOf(agent) : (known?.model ?? null),
    effort: agent ? storedEffort(agent.model_settings) : (known?.effort ?? null),
    cwd: folderOf(live, id),
    main: true,
  })
}

/** The person's own server has folders of its own, and tells of a chat's with each reply. */
const folderOf = ({ settings, conversations }: Live, chatId: string) =>
  settings.isOnOwnServer() ? (conversations.get(chatId)?.cwd ?? null) : settings.getConversationCwd(chatId)

/** What the chat is called where it needs a name. */
export function shownTitle(live: Live, chatId: string): string {
  return mainChatAgent(chatId) === null ? live.conversations.get(chatId)?.title || 'Chat' : MAIN_TITLE
}

/** The runtime's record doesn't say that a bot answers there: that stays as it was last read. */
function remembered(live: Live, record: ConversationSummary): ConversationSummary {
  const channel = live.conversations.get(record.id)?.channel
  const summary = channel ? { ...record, channel } : record
  live.conversations.set(summary.id, summary)
  live.running.noteChat(summary.id, summary.agentId)
  return summary
}

export function withChannel(live: Live, summary: ConversationSummary, known?: string): ConversationSummary {
  const { channel: _, ...rest } = summary
  const told = known ? { ...rest, channel: known } : rest
  live.conversations.set(summary.id, told)
  return told
}

/** The first that is a date, in milliseconds; 0 when none is. */
function firstTime(...dates: (string | null | undefined)[]): number {
  return dates.map(date => Date.parse(date ?? '')).find(time => !Number.isNaN(time)) ?? 0
}

/** A part of an older chat's history that a recovery kept, known by its tags; undefined for an ordinary chat. */
export function historyVolumeOf({ tags }: ConversationRecord): HistoryVolume | undefined {
  if (!Array.isArray(tags) || !tags.includes(VOLUME)) return undefined
  const tagValue = (name: string) => {
    const prefix = `${VOLUME}-${name}:`
    return tags.find(tag => typeof tag === 'string' && tag.startsWith(prefix))?.slice(prefix.length) ?? ''
  }
  const [firstAt, ...rest] = tagValue('span').split('/')
  return {
    of: tagValue('of') || 'unknown',
    part: Number(tagValue('part')) || 0,
    firstAt: firstAt || null,
    lastAt: rest.join('/') || null,
  }
}
