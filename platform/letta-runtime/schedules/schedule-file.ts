// The schedules of all runtimes of one home, in a file that other programs look at too: every write holds the lock.
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { patiently } from '../../../ground/files/files-in-use.ts'
import { isAlive } from '../system/live-process.ts'
import { StateFile } from '../system/state-file.ts'

export interface Task {
  id: string
  agent_id: string
  conversation_id: string
  name: string
  description: string
  cron: string
  timezone: string
  recurring: boolean
  prompt: string
  scheduled_for?: string | null
  status: 'active' | 'paused' | 'fired' | 'cancelled'
  last_run_at: string | null
  /** "queued" until its latest run has ended. */
  last_run_outcome: string | null
  last_run_error: string | null
  fire_count: number
  created_at: string
  /** The connection whose runtime fires it. */
  scheduler_scope: string
  /** Who wrote it last; clients aren't told. */
  client?: string
}

export interface Run {
  ts: number
  /** "nothing sent": it was to answer through a bot, and chose to write in its chat alone. */
  status: 'success' | 'error' | 'nothing sent'
  error: string | null
  summary: string | null
}

/** A run that has no outcome yet. */
export interface OpenRun {
  task_id: string
  /** Of the process that fired it. */
  pid: number
  ts: number
  /** Its turn has begun; until then it waits for the reply before it. */
  began: boolean
  /** What the task was before. */
  before: Pick<Task, 'status' | 'last_run_at' | 'last_run_outcome' | 'last_run_error' | 'fire_count'>
}

interface Owner {
  pid: number
  since: number
}

interface Schedules {
  tasks: Task[]
  runs: Record<string, Run[]>
  /** By the otid of their message. */
  open_runs: Record<string, OpenRun>
  scheduler_owner: Owner | null
  scheduler_owners: Record<string, Owner>
}

const LOCK_TRIES = 100
/** A lock that has named nobody for so long was left by a process that died as it took it. */
const NAMELESS_MS = 30_000

export class ScheduleFile {
  private readonly file: StateFile<Schedules>
  private readonly lock: string

  constructor(stateFolder: string) {
    this.file = new StateFile(join(stateFolder, 'crons.json'), {
      tasks: [],
      runs: {},
      open_runs: {},
      scheduler_owner: null,
      scheduler_owners: {},
    })
    this.lock = join(stateFolder, 'crons.lock')
  }

  read(stored = this.file.read()): Schedules {
    const { tasks, runs, open_runs, ...owners } = stored
    // Another program may have made the file for its owner records alone.
    return { ...owners, tasks: tasks ?? [], runs: runs ?? {}, open_runs: open_runs ?? {} }
  }

  async change<T>(change: (schedules: Schedules) => T): Promise<T> {
    await this.take()
    try {
      const schedules = this.read(this.file.readToChange())
      const result = change(schedules)
      this.file.write(schedules)
      return result
    } finally {
      patiently(() => rmSync(this.lock, { recursive: true, force: true }))
    }
  }

  /** Nothing is waited for while it is held, so it is free again within milliseconds, unless its holder died. */
  private async take(): Promise<void> {
    for (let attempt = 0; ; attempt++) {
      try {
        mkdirSync(join(this.lock, '..'), { recursive: true })
        patiently(() => mkdirSync(this.lock))
        return this.sign()
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      }
      if (this.isLeftOver()) rmSync(this.lock, { recursive: true, force: true })
      else if (attempt >= LOCK_TRIES) throw new Error('Another program holds the schedules. Try again.')
      else await wait(50)
    }
  }

  private sign(): void {
    const owner = { pid: process.pid, since: Date.now(), runtime: true }
    try {
      writeFileSync(join(this.lock, 'owner.json'), JSON.stringify(owner))
    } catch (error) {
      // The disk is full: it mustn't stay in the way once there is room.
      rmSync(this.lock, { recursive: true, force: true })
      throw error
    }
  }

  private isLeftOver(): boolean {
    try {
      const owner = JSON.parse(readFileSync(join(this.lock, 'owner.json'), 'utf8'))
      return owner.runtime === true && !isAlive(owner.pid, owner.since)
    } catch {
      const made = statSync(this.lock, { throwIfNoEntry: false })?.mtimeMs
      return made !== undefined && Date.now() - made > NAMELESS_MS
    }
  }

  /** Whether this process is the one that fires the schedules of the scope; it becomes it when nobody else is. */
  async own(scope: string): Promise<boolean> {
    const owner = this.read().scheduler_owners?.[scope]
    if (owner?.pid === process.pid) return true
    if (owner && isAlive(owner.pid, owner.since)) return false
    return await this.change(schedules => {
      const now = schedules.scheduler_owners?.[scope]
      if (now && now.pid !== process.pid && isAlive(now.pid, now.since)) return false
      schedules.scheduler_owners = { ...schedules.scheduler_owners, [scope]: { pid: process.pid, since: Date.now() } }
      return true
    })
  }

  async release(scope: string): Promise<void> {
    if (this.read().scheduler_owners?.[scope]?.pid !== process.pid) return
    await this.change(schedules => {
      delete schedules.scheduler_owners[scope]
    })
  }
}
