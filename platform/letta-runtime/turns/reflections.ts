// When a companion reflects by itself: the settings, and what has been said since it last did. Both outlast a restart,
// since many people quit every day.
import type { Scope } from '../protocol/frames.ts'
import type { StateFile } from '../system/state-file.ts'

export interface ReflectionSettings {
  trigger: 'off' | 'step-count' | 'compaction-event'
  step_count: number
  merge: 'auto' | 'explicit'
  merge_instructions: string
}

/** For a companion whose settings were never touched. Clients show the same. */
const DEFAULTS: ReflectionSettings = { trigger: 'step-count', step_count: 25, merge: 'auto', merge_instructions: '' }

interface Progress {
  steps: number
  /** By conversation: what no reflection has read yet begins and ends at these times. */
  chats: Record<string, { from: number; to: number }>
}

export type ReflectionProgress = Record<string, Progress>

/** What a reflection reads: of each of these chats everything from that time on. */
export type Unread = { conversation_id: string; from: number }[]

export class Reflections {
  private readonly settings: StateFile<Record<string, ReflectionSettings>>
  private readonly progress: StateFile<ReflectionProgress>

  constructor(settings: StateFile<Record<string, ReflectionSettings>>, progress: StateFile<ReflectionProgress>) {
    this.settings = settings
    this.progress = progress
  }

  /** Undefined when they were never set. */
  stored = (agentId: string): ReflectionSettings | undefined => this.settings.read()[agentId]

  of = (agentId: string): ReflectionSettings => this.stored(agentId) ?? DEFAULTS

  set(agentId: string, settings: ReflectionSettings): void {
    this.settings.change(all => {
      all[agentId] = settings
    })
  }

  /** A stranger spoke there: what was said until then is no matter for the memory. */
  leaveOut({ agent_id, conversation_id }: Scope): void {
    this.progress.change(all => {
      for (const isGuest of [false, true]) delete all[keyOf(agent_id, isGuest)]?.chats[conversation_id]
    })
  }

  /**
   * Counts a reply that began at `from`; gives what there is to reflect on when it is time for it. What guests have said
   * is counted apart, since it is read with their rights.
   */
  count({ agent_id, conversation_id }: Scope, turn: { from: number; isGuest: boolean; wasSummarised: boolean }) {
    const { trigger, step_count } = this.of(agent_id)
    if (trigger === 'off') return null
    return this.progress.change((all): Unread | null => {
      const own = (all[keyOf(agent_id, turn.isGuest)] ??= { steps: 0, chats: {} })
      own.steps++
      own.chats[conversation_id] = { from: own.chats[conversation_id]?.from ?? turn.from, to: Date.now() }
      if (trigger === 'step-count' ? own.steps < step_count : !turn.wasSummarised) return null
      own.steps = 0
      const guests = turn.isGuest ? {} : (all[keyOf(agent_id, true)]?.chats ?? {})
      return Object.entries(own.chats).flatMap(([id, { from }]) =>
        id in guests ? [] : [{ conversation_id: id, from }],
      )
    })
  }

  /** A reflection has read what was said in these chats before these times. */
  done(agentId: string, isGuest: boolean, read: { conversation_id: string; until: number }[]): void {
    this.progress.change(all => {
      const chats = all[keyOf(agentId, isGuest)]?.chats ?? {}
      for (const { conversation_id: id, until } of read) {
        if (!chats[id]) continue
        if (chats[id].to > until) chats[id].from = until
        else delete chats[id]
      }
    })
  }
}

const keyOf = (agentId: string, isGuest: boolean) => (isGuest ? `${agentId}/guests` : agentId)
