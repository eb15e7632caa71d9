// The home's lines of text.

import { bounds } from '../../../bridge/calendar-time.ts'
import type { ChannelServiceStatus, ConnectionState } from '../../../bridge/records/connection.ts'
import type { CalendarOccurrence, PresenceCalendarSummary } from '../../../bridge/requests/calendar.ts'
import type { PresenceChannelSummary } from '../../../bridge/requests/channels.ts'
import type { ConversationPreview } from '../../../bridge/requests/conversations.ts'
import type { MemoryCommit, MemoryCount } from '../../../bridge/requests/memory.ts'
import { shortLine } from '../../../ground/cut-text.ts'
import { isDream, withoutDreamPrefix } from '../../../ground/marks/dream-commit.ts'
import { counted } from '../../ui/counted.ts'
import { inOwnDirection } from '../../ui/own-direction.ts'
import { ago } from '../../ui/relative-time.ts'
import { scheduleTiming } from '../schedules/schedule-timing.ts'
import { CALENDAR_DAYS, type ScheduleSummary, type Summary } from './presence-readings.ts'

const PLACES = { local: 'Here on this computer', cloud: 'Here through Ruror Oviva', remote: 'Here through your server' }

/**
 * No connection at all reads the same as one still being made. The backend is looked at only once
 * the status is 'ready'.
 */
export function connectionLine(connection: ConnectionState | null): string {
  if (connection?.status === 'ready') return PLACES[connection.backend]
  return connection?.status === 'error' ? 'Connection needs attention' : 'Connecting'
}

/**
 * The ellipsis is part of the limit: 200 letters come out as 109 and '…', which is 110.
 */
export const compactText = (text: string, limit = 110) => shortLine(text, limit)

/**
 * `ago` may give an empty text, as it does for a timestamp of 0 in the tests; 'recently' keeps the
 * sentence whole.
 */
const sinceThen = (timestamp: number, now: number) => ago(timestamp, now) || 'recently'

/** A companion writes Markdown; on one line its marks would only be in the way. The text may be cut anywhere. */
const withoutMarks = (text: string) =>
  text
    .replace(/!?\[([^\]]+)\]\([^)\s]*(?:\)|…$)/g, '$1')
    .replace(/(^|\s)(?:#{2,6} |```\w* ?)|^[#>] /g, '$1')
    .replace(/`([^`]+)`|(?<![\w*])(\*{1,3}|~~)([^\s*][^*]*?)(?:(?<!\s)\2(?!\w)|(?<=…)$)/g, '$1$3')
    .trim() || text

/** In a channel's chat the person isn't the only one who writes, and a chat may have been one. */
export function presencePreviewLine(
  { kind, text, isFromChannel }: ConversationPreview,
  agentName: string,
  channel?: string | null,
): string {
  // Name and text are wrapped separately, so that a right-to-left name doesn't reorder the text
  // after it, or the other way round.
  if (kind === 'assistant') return `${inOwnDirection(agentName)}: ${inOwnDirection(withoutMarks(text))}`
  // The channel covers chats that are linked now, `isFromChannel` a message that came from one
  // earlier. Both go without 'You:', since someone else may have written them, as in 'Bo: Cold!'.
  return channel || isFromChannel ? text : `You: ${inOwnDirection(text)}`
}

/**
 * The order of the checks decides which state wins: first anything unread, then a failed count,
 * then memory that is switched off, and last the activity.
 */
export function presenceMemoryCopy(
  memory: Summary<MemoryCount>,
  activity: Summary<MemoryCommit[]>,
  now: number,
): string {
  // Waits for both readings, so the line doesn't show a file count first and then change to the
  // latest commit.
  if (memory === 'unread' || activity === 'unread') return 'Reading the memory landscape…'
  if (memory === 'unavailable') return 'The memory landscape is temporarily unavailable.'
  if (!memory.enabled) return 'This companion does not use file-based memory.'
  // Shown only when there is no commit to tell of; a known latest change takes the place of the
  // count.
  const files = `${counted(memory.files, 'memory file')}.`
  if (activity === 'unavailable') return `${files} Recent activity is unavailable.`
  // Relies on the list being newest first, which `useMemoryActivity` sees to.
  const [latest] = activity
  if (!latest) return `${files} No recorded changes yet.`
  const what = isDream(latest.message) ? 'Dreamed' : 'Memory changed'
  // With `now` at 10 hours, a dream commit from hour 7 with the text 'tidy notes' gives 'Dreamed
  // 3h ago · tidy notes'.
  return `${what} ${sinceThen(latest.timestamp, now)} · ${compactText(withoutDreamPrefix(latest.message))}`
}

export function presenceScheduleCopy(
  summary: Summary<ScheduleSummary>,
  runtimeLabel: string,
  offsetMinutes?: number,
): string {
  const unavailable = 'Schedule summary is temporarily unavailable.'
  if (summary === 'unread') return 'Checking schedules…'
  if (summary === 'unavailable') return unavailable
  // Paused schedules drop out here, before anything is counted, so one active and one paused
  // schedule read as a single one.
  const active = summary.items.filter(({ status }) => status === 'active')
  const [first] = active
  // If the cloud list failed, having found nothing doesn't prove there is nothing, so the line
  // says unavailable and not 'No active schedules.'
  if (!first) return summary.cloudFailed ? unavailable : 'No active schedules.'
  const failure = summary.cloudFailed ? ' · Ruror Oviva schedules could not be loaded' : ''
  // One schedule has room for its timing. The place it runs in is named only from two schedules
  // on.
  if (active.length === 1)
    return `${inOwnDirection(first.name)} · ${scheduleTiming(first, first.origin === 'cloud', offsetMinutes)}${failure}`
  const inCloud = active.filter(({ origin }) => origin === 'cloud').length
  const inRuntime = active.length - inCloud
  // A zero count becomes `false` and is filtered out: two runtime schedules on a server give '2
  // server', with no '0 Cloud' beside it.
  const parts = [inCloud > 0 && `${inCloud} Cloud`, inRuntime > 0 && `${inRuntime} ${runtimeLabel}`].filter(Boolean)
  // The names are joined first and cut as one text, so 72 is the limit for all of them together.
  const names = inOwnDirection(compactText(active.map(({ name }) => name).join(', '), 72))
  return `${active.length} active schedules · ${parts.join(', ')} · ${names}${failure}`
}

/**
 * Trouble comes before progress, and progress before numbers. A failed or blocked service wins
 * even over a summary that counts a running bot, because the summary may not reflect it.
 */
export function presenceChannelCopy(
  remote: boolean,
  summary: Summary<PresenceChannelSummary>,
  serviceState: ChannelServiceStatus['state'] | undefined,
  chats: number,
): string {
  if (remote) return 'Channels are managed on your server.'
  if (serviceState === 'failed' || serviceState === 'blocked') return 'One or more channels need attention.'
  // While the service starts, even a summary that has arrived is held back.
  if (summary === 'unread' || serviceState === 'starting') return 'Checking connected channels…'
  if (summary === 'unavailable') return 'Channel details are temporarily unavailable.'
  const { problems, running, configured } = summary
  // Problems hide the running bots: with 3 configured, 1 running and 2 in trouble, the line is '2
  // bots need attention.'
  if (problems > 0) return `${counted(problems, 'bot needs', 'bots need')} attention.`
  if (running > 0) {
    const visible = chats > 0 ? ` · ${counted(chats, 'channel chat', 'channel chats')} visible` : ''
    return `${counted(running, 'running bot', 'running bots')}${visible}.`
  }
  if (configured > 0) return `${counted(configured, 'connected bot', 'connected bots')}; none running here.`
  if (chats === 0) return 'No companion-owned channels are configured here.'
  // The verb is part of the counted words, so it agrees with the number: '1 channel-linked chat
  // is', '2 channel-linked chats are'.
  const linked = counted(chats, 'channel-linked chat is', 'channel-linked chats are')
  return `${linked} visible; no companion-owned bot is configured here.`
}

export function presenceCalendarCopy(agentName: string, summary: Summary<PresenceCalendarSummary>): string {
  if (summary === 'unread') return 'Checking shared time…'
  if (summary === 'unavailable') return 'Calendar summary is temporarily unavailable.'
  if (!summary.shared) return `Calendar is not shared with ${agentName}.`
  // Uses the same constant as the request, so the text names the span that was really searched.
  if (!summary.occurrence) return `Shared with ${agentName} · nothing in the next ${CALENDAR_DAYS} days.`
  return `${inOwnDirection(summary.occurrence.title)} · ${calendarMoment(summary.occurrence)}`
}

function calendarMoment({ start, allDay }: CalendarOccurrence): string {
  // An all-day entry keeps just its date, the first ten characters such as '2026-10-15', so that
  // no time of day takes part. Without usable bounds the line falls back to 'Upcoming'.
  const span = bounds(allDay ? start.slice(0, 10) : start, null, allDay)
  if (!span) return 'Upcoming'
  const time = allDay ? {} : ({ hour: '2-digit', minute: '2-digit' } as const)
  return new Date(span.from).toLocaleString(undefined, { weekday: 'short', day: 'numeric', month: 'short', ...time })
}
