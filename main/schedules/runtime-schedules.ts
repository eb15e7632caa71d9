// Messages that the runtime gives a companion on a timetable. It keeps and fires them; nothing is kept here.
import { localZone } from '../../bridge/calendar-time.ts'
import { isMainChatId } from '../../bridge/chat/main-chat.ts'
import type { Schedule, ScheduleInput, SchedulePatch, ScheduleRun } from '../../bridge/requests/schedules.ts'
import { isRecord } from '../../ground/is-record.ts'
import type { ControlConnection } from '../runtime/control-connection.ts'
import { markedName, markOf, withoutMark } from './copy-mark.ts'
import { runtimeFields } from './schedule-fields.ts'

const RUNS_LISTED = 20

type Control = Pick<ControlConnection, 'request'>

/**
 * Whatever isn't a string becomes null, so that each field can choose its own fallback with ??.
 */
const text = (value: unknown) => (typeof value === 'string' ? value : null)
/**
 * Anything but a list gives an empty one, and entries that aren't records are dropped.
 */
const records = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : [])

export const byName = (a: Schedule, b: Schedule) => a.name.localeCompare(b.name)

/**
 * The runtime's word for the main chat is 'default', which also stands in when no chat is given.
 * Reading doesn't turn it back: toSchedule passes on the conversation as the runtime names it.
 */
const runtimeConversation = (chatId: string | null | undefined) =>
  !chatId || isMainChatId(chatId) ? 'default' : chatId

/**
 * Ids become text here and in the lookup by id, so numbers and strings compare alike. A name that
 * is missing, or empty without its mark, reads "Schedule".
 */
const toSchedule = (task: Record<string, unknown>): Schedule => ({
  id: String(task.id),
  agentId: String(task.agent_id),
  conversationId: text(task.conversation_id),
  name: withoutMark(text(task.name) ?? '') || 'Schedule',
  description: text(task.description) ?? '',
  cron: text(task.cron) ?? '',
  timezone: text(task.timezone) ?? '',
  recurring: task.recurring === true,
  prompt: text(task.prompt) ?? '',
  status: text(task.status) ?? 'active',
  scheduledFor: text(task.scheduled_for),
  lastRunAt: text(task.last_run_at) ?? text(task.last_fired_at),
  lastRunOutcome: text(task.last_run_outcome),
  lastRunError: text(task.last_run_error),
  fireCount: typeof task.fire_count === 'number' ? task.fire_count : 0,
})

/**
 * Each call goes to the runtime, and a failed request reaches the caller, except when a deleted
 * companion's schedules are cleared away.
 */
export class RuntimeSchedules {
  readonly #control: Control

  constructor(control: Control) {
    this.#control = control
  }

  async listSchedules(agentId: string): Promise<Schedule[]> {
    const { tasks } = await this.#control.request('cron_list', { agent_id: agentId })
    return records(tasks).map(toSchedule).sort(byName)
  }

  /** Undefined for a schedule that is gone. */
  async companionOf(id: string): Promise<string | undefined> {
    const task = await this.#find(id)
    return task && toSchedule(task).agentId
  }

  /**
   * Asks for the schedules without naming a companion, since only the id is known.
   */
  async #find(id: string) {
    const { tasks } = await this.#control.request('cron_list', {})
    return records(tasks).find(task => String(task.id) === id)
  }

  async addSchedule(input: ScheduleInput): Promise<Schedule> {
    // The fields after the spread replace those of the input, so blank names and empty time zones
    // get their defaults before anything is sent.
    const fields = runtimeFields({
      ...input,
      conversationId: runtimeConversation(input.conversationId),
      name: input.name.trim() || 'Schedule',
      description: input.description ?? '',
      timezone: input.timezone || localZone(),
      scheduledFor: input.scheduledFor || undefined,
    })
    const { task } = await this.#control.request('cron_add', fields)
    // A reply without a task counts as a failure, even though the request itself went through.
    if (!isRecord(task)) throw new Error("The runtime didn't create the schedule.")
    return toSchedule(task)
  }

  async updateSchedule(id: string, patch: SchedulePatch): Promise<Schedule> {
    const { name, conversationId } = patch
    // Callers see names without their mark, so a new name has to be given the stored one again.
    // That costs an extra request, made only when the name changes.
    const mark = name === undefined ? undefined : markOf((await this.#find(id))?.name)
    // An undefined conversation must stay undefined: put through runtimeConversation it would
    // become 'default' and name the main chat. An empty one does mean the main chat.
    const fields = runtimeFields({
      ...patch,
      // A schedule stays with its companion.
      agentId: undefined,
      name: mark === undefined ? name : markedName(name ?? '', mark),
      conversationId: conversationId === undefined ? undefined : runtimeConversation(conversationId),
    })
    const { task } = await this.#control.request('cron_update', { task_id: id, ...fields })
    if (!isRecord(task)) throw new Error("The runtime didn't update the schedule.")
    return toSchedule(task)
  }

  async setSchedulePaused(id: string, paused: boolean): Promise<void> {
    await this.#control.request(paused ? 'cron_pause' : 'cron_resume', { task_id: id })
  }

  async runScheduleNow(id: string): Promise<void> {
    await this.#control.request('cron_trigger', { task_id: id })
  }

  async deleteSchedule(id: string): Promise<void> {
    await this.#control.request('cron_delete', { task_id: id })
  }

  async listScheduleRuns(id: string): Promise<ScheduleRun[]> {
    const { page } = await this.#control.request('cron_runs', { task_id: id, limit: RUNS_LISTED })
    // A page that isn't a record yields an empty list. A run without a numeric time is given the
    // present one.
    return records(isRecord(page) && page.entries).map(entry => ({
      at: typeof entry.ts === 'number' ? entry.ts : Date.now(),
      status: text(entry.status) ?? text(entry.outcome) ?? 'unknown',
      error: text(entry.error),
      summary: text(entry.summary),
    }))
  }

  /** Of a companion that was deleted on Ruror Oviva the runtime hears nothing, and would go on firing its schedules. */
  async forgetCompanion(agentId: string): Promise<void> {
    try {
      // The list is complete before the first deletion. They go one after another, and the first
      // failure ends the loop with a warning, so the caller never sees a rejection.
      for (const { id } of await this.listSchedules(agentId)) await this.deleteSchedule(id)
    } catch (failure) {
      console.warn(`[schedules] a deleted companion's schedules could not be removed: ${(failure as Error).message}`)
    }
  }
}
