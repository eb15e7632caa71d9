// Which connection runs a conversation now. Runtimes report it and repeat the report while they work; one that falls
// silent loses the conversation.
import { join } from 'node:path'
import { readJson, writeJson } from './files.ts'
import { HttpError } from './router.ts'

/** A report not repeated for this long has lapsed. */
export const LEASE_MS = 60_000
/** How long the connection is still named after its work ended. */
export const LINGER_MS = 10_000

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

/** Last change of a conversation's status: its number and when it was. */
type Mark = { revision: number; at: number }

export class RuntimeStatus {
  #path: string
  #now: () => number
  #marks: Record<string, Mark>
  #active = new Map<string, { activity: Activity; timer: NodeJS.Timeout }>()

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
      return { conversation_id, revision, ...(this.#active.get(key)?.activity ?? { ...FREE, last_activity_at: at }) }
    })
    const revision = Math.max(0, ...statuses.map(status => status.revision))
    return { agent_id: agentId, snapshot_at: this.#now(), revision, statuses }
  }

  /** A runtime's word on what it does there; refused while another one is busy with the conversation. */
  report(agentId: string, conversationId: string, harness: Harness, activity: Partial<Activity>): void {
    const key = `${agentId} ${conversationId}`
    const known = this.#active.get(key)?.activity
    const other = known?.active_harness && known.active_harness.connection_id !== harness.connection_id
    if (other && (known.state !== 'IDLE' || known.active_run_ids.length > 0))
      throw new HttpError(409, 'A conflicting listener runs this conversation.')
    // Who has nothing to do there and isn't named doesn't take the conversation from anybody.
    if (activity.state === 'IDLE' && (other || !known)) return
    this.set(agentId, conversationId, { ...activity, active_harness: harness })
  }

  /** What is so from now on, until it lapses; null frees the conversation. */
  set(agentId: string, conversationId: string, changes: Partial<Activity> | null): void {
    const key = `${agentId} ${conversationId}`
    const known = this.#active.get(key)
    clearTimeout(known?.timer)
    const at = this.#now()
    if (changes === null) {
      if (known) this.#mark(key, at)
      this.#active.delete(key)
      return
    }
    const activity = { ...FREE, last_activity_at: at, ...changes }
    const same =
      known &&
      JSON.stringify({ ...known.activity, last_activity_at: 0 }) ===
        JSON.stringify({ ...activity, last_activity_at: 0 })
    if (!same) this.#mark(key, at)
    const life = activity.state === 'IDLE' ? LINGER_MS : LEASE_MS
    const timer = setTimeout(() => this.set(agentId, conversationId, null), life).unref()
    this.#active.set(key, { activity, timer })
  }

  close(): void {
    for (const { timer } of this.#active.values()) clearTimeout(timer)
  }

  #mark(key: string, at: number): void {
    this.#marks[key] = { revision: (this.#marks[key]?.revision ?? 0) + 1, at }
    writeJson(this.#path, this.#marks)
  }
}
