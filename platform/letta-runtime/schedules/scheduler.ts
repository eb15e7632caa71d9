// Fires the schedules: their prompt becomes a message in their chat, and what came of it is noted.
import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { followComputersZone } from '../../../ground/computers-zone.ts'
import { FROM_SCHEDULE, MAY_STAY_QUIET } from '../../../ground/marks/schedule-message.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { Connection } from '../audience.ts'
import { type Handlers, text } from '../requests.ts'
import type { Runtime } from '../runtime.ts'
import { ServiceError } from '../store/account-service.ts'
import { NotFound } from '../store/store.ts'
import { isAlive } from '../system/live-process.ts'
import type { Chats } from '../turns/chats.ts'
import { CLOSED } from '../turns/closing-off.ts'
import type { Outcome } from '../turns/input.ts'
import { nextTime, parseCron } from './cron-expression.ts'
import { type RunResult, resultOfRun } from './run-result.ts'
import { type OpenRun, type Run, ScheduleFile, type Task } from './schedule-file.ts'

/** Other programs may change the schedules, so they are looked at this often at least. */
const LOOK_EVERY_MS = 20_000
/** A clock that is set back by more was wrong; after less, what has just fired mustn't fire again. */
const CORRECTION_MS = 3 * 3_600_000
/** What comes later than this was missed: the computer slept, or its chat was archived. */
const MISSED_MS = 60_000
/** The other schedules don't wait longer for what the service says of a chat. */
const ANSWER_MS = 5_000
/** So the account refuses what comes while another computer works in the chat, as one whose schedule is due at eight, too. */
const CONFLICT = /conflicting listener/i
const RUNS_KEPT = 100
const NEVER_BEGAN = 'The runtime was closed while this waited for the reply before it.'
/** What a client may set. Anything else that it sends is dropped. */
const FIELDS = [
  'agent_id',
  'conversation_id',
  'name',
  'description',
  'cron',
  'timezone',
  'recurring',
  'prompt',
  'scheduled_for',
] as const

export class Scheduler {
  private readonly runtime: Runtime
  private readonly chats: Chats
  private readonly file: ScheduleFile
  private readonly scope: string
  private timer: NodeJS.Timeout | undefined
  private stopped = false
  private lastLook = { at: 0, zone: '' }
  private hasLooked = false
  private looking = Promise.resolve()
  /** When a recurring task is due, by its id and expression. */
  private readonly due = new Map<string, number | null>()
  private readonly warned = new Set<string>()
  /** The otids of what this process has fired. */
  private readonly fired = new Set<string>()
  /** Those without an outcome, with what they run. */
  private readonly open = new Map<string, Task>()

  constructor(runtime: Runtime, chats: Chats, scope: string) {
    this.runtime = runtime
    this.chats = chats
    this.file = new ScheduleFile(runtime.stateFolder)
    this.scope = scope
  }

  async stop(): Promise<void> {
    this.stopped = true
    clearTimeout(this.timer)
    await this.file.release(this.scope).catch(() => {})
  }

  /** Fires what is due and sets the timer for the next. Without any schedule nothing is written. */
  look = (): Promise<void> => {
    // One after the other: two that read the file together would both fire what is due.
    this.looking = this.looking.then(() => this.lookOnce())
    return this.looking
  }

  /** Its schedules go with a deleted agent. */
  async forgetAgent(agentId: string): Promise<void> {
    const isTheirs = (task: Task) => task.agent_id === agentId
    if (!this.file.read().tasks.some(isTheirs)) return
    await this.file.change(schedules => {
      for (const { id } of schedules.tasks.filter(isTheirs)) delete schedules.runs[id]
      schedules.tasks = schedules.tasks.filter(task => !isTheirs(task))
    })
  }

  private async lookOnce(): Promise<void> {
    if (this.stopped) return
    clearTimeout(this.timer)
    let next = Date.now() + LOOK_EVERY_MS
    try {
      await this.settleLeftRuns()
      const tasks = this.file
        .read()
        .tasks.filter(task => task.status === 'active' && task.scheduler_scope === this.scope)
      // A task that comes back waits for its next time, however many went by while it was paused.
      const active = new Set(tasks.map(taskKey))
      for (const key of this.due.keys()) if (!active.has(key)) this.due.delete(key)
      if (tasks.length === 0 || (await this.file.own(this.scope))) {
        const now = Date.now()
        this.followClock(now)
        for (const task of tasks) {
          // Another program's may be written otherwise, and holds up no other.
          const at = await this.attend(task, now).catch(error => this.warn(`"${task.name}" can't be fired`, error))
          next = Math.min(next, at ?? next)
        }
        this.hasLooked = true
      }
    } catch (error) {
      this.warn('The schedules could not be looked at', error)
    }
    if (this.stopped) return
    clearTimeout(this.timer)
    this.timer = setTimeout(this.look, Math.max(next - Date.now(), 50))
  }

  /** Fires it when it is due, else gives when it will be. What can't be written down now comes at a later look. */
  private async attend(task: Task, now: number): Promise<number | null> {
    const at = this.timeOf(task, now)
    if (at === null || at > now) return at
    if (!this.waitsAlready(task) && !(await this.isHeldBack(task))) {
      // A later look finds it still due. Without the account its run would fail, and be used up.
      if (await this.isBusyElsewhere(task, true)) return null
      await this.fire(task, at)
    }
    const key = taskKey(task)
    // The next look is 20 seconds away, and may come after the next time.
    if (this.due.has(key)) this.due.set(key, nextTime(parseCron(task.cron), now))
    return null
  }

  /** Each look may meet with the same. */
  private warn(what: string, error: unknown): void {
    const text = `${what}: ${messageOf(error)}`
    if (!this.warned.has(text)) this.runtime.log(text)
    this.warned.add(text)
  }

  /**
   * What a process that has ended left without an outcome: a run that was cut off says so. Of those that never began, what
   * fires once comes again, and the rest at its next time.
   */
  private async settleLeftRuns(): Promise<void> {
    const isLeft = ([otid, { pid, ts }]: [string, OpenRun]) =>
      pid === process.pid ? !this.fired.has(otid) : !isAlive(pid, ts)
    if (!Object.entries(this.file.read().open_runs).some(isLeft)) return
    await this.file.change(schedules => {
      for (const [otid, { task_id, ts, began, before }] of Object.entries(schedules.open_runs).filter(isLeft)) {
        delete schedules.open_runs[otid]
        const task = schedules.tasks.find(({ id }) => id === task_id)
        if (!task) continue
        if (!began && !task.recurring && before.status === 'active') Object.assign(task, before)
        else
          addRun(schedules, task, { ts, status: 'error', error: began ? CLOSED.message : NEVER_BEGAN, summary: null })
      }
    })
  }

  /** In another zone, or on a corrected clock, the times that lie ahead are worked out anew. */
  private followClock(now: number): void {
    const zone = followComputersZone()
    if (zone !== this.lastLook.zone || now < this.lastLook.at - CORRECTION_MS) {
      for (const [key, at] of this.due) if (at === null || at > now) this.due.delete(key)
    }
    this.lastLook = { at: now, zone }
  }

  private timeOf(task: Task, now: number): number | null {
    if (!task.recurring) return task.scheduled_for ? Date.parse(task.scheduled_for) : this.recurrence(task, now)
    return this.recurrence(task, now)
  }

  private recurrence(task: Task, now: number): number | null {
    const key = taskKey(task)
    // What came due while the runtime started anew comes now. A time that lies far ahead was told by a wrong clock.
    const last = Date.parse(task.last_run_at ?? task.created_at)
    const since = Math.max(now - MISSED_MS, last < now + CORRECTION_MS ? last : 0)
    if (!this.due.has(key)) this.due.set(key, nextTime(parseCron(task.cron), this.hasLooked ? now : since))
    return this.due.get(key)!
  }

  /** Behind a reply that waits for a permission over a weekend, every run of it would come at once afterwards. */
  private waitsAlready = ({ id, recurring }: Task) => recurring && [...this.open.values()].some(task => task.id === id)

  /** What has fired and still waits for the reply before it goes with its schedule. */
  private withdraw(id: string, why: string): void {
    for (const [otid, task] of this.open) if (task.id === id) this.loopOf(task).withdraw(otid, why)
  }

  private loopOf = ({ agent_id, conversation_id }: Task) =>
    this.chats.loop({ agent_id, conversation_id: conversation_id || 'default' })

  /** In an archived chat nothing comes: what fires once waits for the restore, the rest for its next time after it. */
  private async isHeldBack({ agent_id, conversation_id, recurring }: Task): Promise<boolean> {
    if (!conversation_id || conversation_id === 'default') return false
    const unknown = { archived: !recurring }
    // While the service is away nobody knows, and what fires once would be used up. Of anything else the run tells.
    const { archived } = await Promise.race([
      this.runtime.store
        .retrieveConversation({ agent_id, conversation_id })
        .catch(error => (isFinal(error) ? { archived: false } : unknown)),
      wait(ANSWER_MS, unknown, { ref: false }),
    ])
    return archived
  }

  /**
   * The account has one place at a time work in a chat, and refuses the message of every other. `unknown`: what counts
   * while it can't be reached, or has yet to see the sign-in renewed.
   */
  private async isBusyElsewhere({ agent_id, conversation_id }: Task, unknown: boolean): Promise<boolean> {
    const chat = { agent_id, conversation_id: conversation_id || 'default' }
    const asking = this.runtime.store.isBusyElsewhere?.(chat).catch(error => !isFinal(error) && unknown) ?? false
    return await Promise.race([asking, wait(ANSWER_MS, unknown, { ref: false })])
  }

  /** `due` is when it should have come; by hand it comes whenever. */
  private async fire(task: Task, due?: number): Promise<void> {
    const ts = Date.now()
    const otid = `${FROM_SCHEDULE}${randomUUID()}`
    this.fired.add(otid)
    await this.file.change(({ tasks, open_runs }) => {
      const kept = taskOf(tasks, task.id)
      const { status, last_run_at, last_run_outcome, last_run_error, fire_count } = kept
      const before = { status, last_run_at, last_run_outcome, last_run_error, fire_count }
      open_runs[otid] = { task_id: task.id, pid: process.pid, ts, began: false, before }
      kept.last_run_at = new Date(ts).toISOString()
      kept.last_run_outcome = 'queued'
      kept.last_run_error = null
      kept.fire_count++
      if (!kept.recurring && kept.status === 'active') kept.status = 'fired'
    })
    const words = () => {
      const last = due === undefined ? ts : lastDue(task, due)
      return Date.now() - last > MISSED_MS ? missedNote(last) + task.prompt : task.prompt
    }
    const id = this.runtime.store.newMessageId()
    const message = { id, role: 'user' as const, content: words(), timestamp: ts, otid }
    const begins = () => {
      // It may have waited for hours behind a question that the person had left open.
      message.content = words()
      message.timestamp = Date.now()
      void this.noted(({ open_runs }) => {
        if (open_runs[otid]) open_runs[otid].began = true
      })
    }
    let isRefused = false
    const done = (outcome: Outcome) => void this.note(task, { otid, ts }, outcome, isRefused ? due : undefined)
    // A message that is never taken ends with an outcome too.
    this.open.set(otid, task)
    const isOptional = task.prompt.includes(MAY_STAY_QUIET)
    this.loopOf(task)
      .take({ message, from: null, client: task.client ?? '', scheduled: task.prompt, isOptional, begins, done })
      .catch(error => {
        isRefused = CONFLICT.test(messageOf(error))
      })
  }

  /** `again`: when it was due, if another computer was a moment faster in its chat. A later look finds it still due. */
  private async note(task: Task, { otid, ts }: { otid: string; ts: number }, outcome: Outcome, again?: number) {
    this.open.delete(otid)
    // Cut off by the end of the runtime: the next start tells.
    if (this.stopped && outcome.stopReason === 'cancelled') return
    const result: RunResult =
      outcome.stopReason === 'end_turn'
        ? resultOfRun(outcome.messages ?? [], otid, to => this.runtime.channelTool.hasBot(task.agent_id, to))
        : { status: 'error', error: outcome.error ?? 'The reply was stopped.', summary: null }
    await this.noted(schedules => {
      const before = schedules.open_runs[otid]?.before
      delete schedules.open_runs[otid]
      const kept = schedules.tasks.find(({ id }) => id === task.id)
      if (kept && again !== undefined) Object.assign(kept, before)
      else if (kept) addRun(schedules, kept, { ts, ...result })
    })
    if (again !== undefined) this.due.set(taskKey(task), again)
  }

  private async noted(change: Parameters<ScheduleFile['change']>[0]): Promise<void> {
    await this.file
      .change(change)
      .catch(failure => this.runtime.log(`A schedule's run could not be noted: ${messageOf(failure)}`))
  }

  private async change(id: string, change: (task: Task) => void): Promise<Task> {
    return await this.file.change(({ tasks }) => {
      const found = taskOf(tasks, id)
      change(found)
      return found
    })
  }

  requests: Handlers = {
    cron_list: ({ frame }) => ({
      tasks: this.file
        .read()
        .tasks.filter(task => !frame.agent_id || task.agent_id === frame.agent_id)
        .map(shown),
    }),
    cron_add: async ({ frame, connection }) => {
      await this.runtime.store.retrieveAgent(text(frame, 'agent_id'))
      const task: Task = {
        conversation_id: 'default',
        name: '',
        description: '',
        timezone: '',
        cron: '',
        recurring: false,
        prompt: '',
        ...(given(frame) as Pick<Task, 'agent_id'>),
        id: `cron-${randomUUID()}`,
        status: 'active',
        last_run_at: null,
        last_run_outcome: null,
        last_run_error: null,
        fire_count: 0,
        created_at: new Date().toISOString(),
        scheduler_scope: this.scope,
        ...writtenBy(connection),
      }
      check(task)
      await this.file.change(({ tasks }) => tasks.push(task))
      void this.look()
      return { task: shown(task) }
    },
    cron_update: async ({ frame, connection }) => {
      const changes = given(frame)
      const task = await this.change(text(frame, 'task_id'), kept => {
        check({ ...kept, ...changes })
        delete kept.client
        Object.assign(kept, changes, writtenBy(connection))
      })
      void this.look()
      return { task: shown(task) }
    },
    cron_pause: ({ frame }) => this.setStatus(text(frame, 'task_id'), 'paused'),
    cron_resume: ({ frame }) => this.setStatus(text(frame, 'task_id'), 'active'),
    cron_trigger: async ({ frame }) => {
      const task = taskOf(this.file.read().tasks, text(frame, 'task_id'))
      if (await this.isBusyElsewhere(task, false))
        throw new Error('Its chat is at work on another computer. Run it when that has ended.')
      await this.fire(task)
      return {}
    },
    cron_delete: async ({ frame }) => {
      const id = text(frame, 'task_id')
      await this.file.change(schedules => {
        if (!schedules.tasks.some(task => task.id === id)) throw new Error(`There is no schedule "${id}".`)
        schedules.tasks = schedules.tasks.filter(task => task.id !== id)
        delete schedules.runs[id]
      })
      this.withdraw(id, 'The schedule was deleted before this run began.')
      return {}
    },
    cron_runs: ({ frame }) => ({
      page: { entries: (this.file.read().runs[text(frame, 'task_id')] ?? []).slice(0, Number(frame.limit) || 20) },
    }),
  }

  private async setStatus(id: string, status: Task['status']) {
    const task = await this.change(id, kept => {
      // What is over stays so.
      if (kept.status === 'active' || kept.status === 'paused') kept.status = status
    })
    if (task.status === 'paused') this.withdraw(id, 'The schedule was paused before this run began.')
    await this.look()
    return { task: shown(task) }
  }
}

/** Whether the account would refuse it later too. The run then tells why. */
const isFinal = (error: unknown) =>
  error instanceof NotFound ||
  (error instanceof ServiceError && error.status < 500 && ![401, 408, 429].includes(error.status))

function taskOf(tasks: Task[], id: string): Task {
  const found = tasks.find(task => task.id === id)
  if (!found) throw new Error(`There is no schedule "${id}".`)
  return found
}

function addRun({ runs }: { runs: Record<string, Run[]> }, task: Task, run: Run): void {
  task.last_run_outcome = run.status
  task.last_run_error = run.error
  runs[task.id] = [run, ...(runs[task.id] ?? [])].slice(0, RUNS_KEPT)
}

/** Several times may have gone by since: in the evening, one for pills is about those of the evening. */
function lastDue({ recurring, cron }: Task, due: number): number {
  let last = due
  if (!recurring) return last
  const times = parseCron(cron)
  for (let next: number | null = due; next !== null && next <= Date.now(); next = nextTime(times, next)) last = next
  return last
}

function missedNote(due: number): string {
  const time = new Date(due).toLocaleString('en', { dateStyle: 'full', timeStyle: 'long' })
  return `<system-reminder>This scheduled message comes late: it was due on ${time}.</system-reminder>\n`
}

const writtenBy = ({ client }: Connection): Pick<Task, 'client'> => (client ? { client } : {})

const shown = ({ client: _client, ...task }: Task) => task

const taskKey = (task: Task) => `${task.id} ${task.cron}`

const given = (frame: Record<string, unknown>): Partial<Task> =>
  Object.fromEntries(FIELDS.filter(field => frame[field] !== undefined).map(field => [field, frame[field]]))

function check({ recurring, cron, scheduled_for, prompt }: Task): void {
  if (typeof prompt !== 'string' || prompt.trim() === '') throw new Error('The schedule needs a prompt.')
  if (scheduled_for && Number.isNaN(Date.parse(scheduled_for))) throw new Error(`"${scheduled_for}" is no time.`)
  // Only the time counts for one that fires once.
  if (recurring || !scheduled_for) {
    if (nextTime(parseCron(cron ?? ''), Date.now()) === null) throw new Error(`"${cron}" never comes.`)
  }
}
