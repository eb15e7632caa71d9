// Which connection runs a conversation now. Runtimes report it and repeat the report while they work; one that falls
// silent loses the conversation.
import { join } from 'node:path'
import { readJson, writeJson } from '../files.ts'
import { HttpError } from '../http/router.ts'

/** A report not repeated for this long has lapsed. */
const LEASE_MS = 20_000
/** How long the connection is still named after its work ended. */
const LINGER_MS = 10_000

export type Harness = { connection_id: string; device_id: string; connection_name: string; managed_sandbox: boolean }

export type Activity = {
  state: string
  active_run_ids: string[]
  active_harness: Harness | null
  has_conflicting_listeners: boolean
  last_activity_at: number
  loop_state: { status: string } | null
  queue: unknown[]
  has_active_background_subagents: boolean
  pending_task_notification_count: number
  active_subagent_count: number
  active_workflow_count: number
  active_bash_count: number
  active_monitor_count: number
}

const FREE: Omit<Activity, 'last_activity_at'> = {
  state: 'IDLE',
  active_run_ids: [],
  active_harness: null,
  has_conflicting_listeners: false,
  loop_state: null,
  queue: [],
  has_active_background_subagents: false,
  pending_task_notification_count: 0,
  active_subagent_count: 0,
  active_workflow_count: 0,
  active_bash_count: 0,
  active_monitor_count: 0,
}

const isBusy = ({ state, active_run_ids }: Activity) => state !== 'IDLE' || active_run_ids.length > 0

/**
 * A device has one listener, and an application its own runtime. Either has a new connection after each start, and a
 * listener whenever its network was gone for a moment: its reply goes on meanwhile.
 */
const isSame = (a: Harness, b: Harness) => a.device_id === b.device_id && isOwnRuntime(a) === isOwnRuntime(b)

const isOwnRuntime = ({ connection_id }: Harness) => connection_id.startsWith('app-server')

/** Last change of a conversation's status: its number and when it was. */
type Mark = { revision: number; at: number }

export class RuntimeStatus {
  #path: string
  #now: () => number
  #marks: Record<string, Mark>
  #active = new Map<string, { activity: Activity; timer: NodeJS.Timeout | undefined }>()
  #watchers = new Set<() => void>()

  constructor(folder: string, now: () => number) {
    this.#path = join(folder, 'runtime-status.json')
    this.#now = now
    this.#marks = readJson(this.#path, {})
  }

  /** The reply for the conversations asked for: an entry for each, also when it never ran. */
  read(agentId: string, conversations: string[]) {
    const statuses = conversations.map(conversation_id => {
      const key = `${agentId} ${conversation_id}`
      const { revision, at } = this.#marks[key] ?? { revision: 0, at: 0 }
      const { activity, timer } = this.#active.get(key) ?? { activity: { ...FREE, last_activity_at: at } }
      // Whoever holds a conversation is there all the time, though it has nothing to report.
      const isHeld = activity.active_harness !== null && timer === undefined
      return { conversation_id, revision, ...activity, ...(isHeld && { last_activity_at: this.#now() }) }
    })
    const revision = Math.max(0, ...statuses.map(status => status.revision))
    return { agent_id: agentId, snapshot_at: this.#now(), revision, statuses }
  }

  /** A runtime's word on what it does there; refused while another one is busy with the conversation. */
  report(agentId: string, conversationId: string, harness: Harness, activity: Partial<Activity>): void {
    const key = `${agentId} ${conversationId}`
    const known = this.#active.get(key)?.activity
    const other = known?.active_harness && !isSame(known.active_harness, harness)
    if (other && isBusy(known)) throw new HttpError(409, 'A conflicting listener runs this conversation.')
    // Who has nothing to do there and isn't named doesn't take the conversation from anybody.
    if (activity.state === 'IDLE' && (other || !known)) return
    this.set(agentId, conversationId, { ...activity, active_harness: harness })
  }

  /** The connection that has the conversation, busy or not. */
  owner(agentId: string, conversationId: string): string | undefined {
    return this.#active.get(`${agentId} ${conversationId}`)?.activity.active_harness?.connection_id
  }

  isBusy(agentId: string, conversationId: string): boolean {
    const activity = this.#active.get(`${agentId} ${conversationId}`)?.activity
    return activity !== undefined && isBusy(activity)
  }

  /** The conversation belongs to this connection until somebody else works on it or the connection goes. */
  hold(agentId: string, conversationId: string, harness: Harness): void {
    this.set(agentId, conversationId, { active_harness: harness }, null)
  }

  /** A connection that went away runs nothing any more. */
  forget(connectionId: string): void {
    for (const [key, { activity }] of this.#active)
      if (activity.active_harness?.connection_id === connectionId) this.#set(key, null)
  }

  /** Calls after each change. */
  watch(watcher: () => void): void {
    this.#watchers.add(watcher)
  }

  /** What is so from now on, until it lapses (`lifeMs` null: never); null frees the conversation. */
  set(agentId: string, conversationId: string, changes: Partial<Activity> | null, lifeMs?: number | null): void {
    this.#set(`${agentId} ${conversationId}`, changes, lifeMs)
  }

  #set(key: string, changes: Partial<Activity> | null, lifeMs?: number | null): void {
    const known = this.#active.get(key)
    clearTimeout(known?.timer)
    const at = this.#now()
    if (changes === null) {
      if (!this.#active.delete(key)) return
      this.#mark(key, at)
      this.#tell()
      return
    }
    const activity = { ...FREE, last_activity_at: at, ...changes }
    const same =
      known &&
      JSON.stringify({ ...known.activity, last_activity_at: 0 }) ===
        JSON.stringify({ ...activity, last_activity_at: 0 })
    if (!same) this.#mark(key, at)
    const life = lifeMs === undefined ? (isBusy(activity) ? LEASE_MS : LINGER_MS) : lifeMs
    const timer = life === null ? undefined : setTimeout(() => this.#set(key, null), life).unref()
    this.#active.set(key, { activity, timer })
    if (!same) this.#tell()
  }

  close(): void {
    for (const { timer } of this.#active.values()) clearTimeout(timer)
  }

  #tell(): void {
    for (const watcher of this.#watchers) watcher()
  }

  #mark(key: string, at: number): void {
    this.#marks[key] = { revision: (this.#marks[key]?.revision ?? 0) + 1, at }
    writeJson(this.#path, this.#marks)
  }
}
