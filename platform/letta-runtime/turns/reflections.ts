// When a companion reflects by itself: the settings, and what has been said since it last did. Both outlast a restart,
// since many people quit every day.
import type { Scope } from '../protocol/frames.ts'
import { FewAtATime } from '../system/few-at-a-time.ts'
import type { StateFile } from '../system/state-file.ts'

export interface ReflectionSettings {
  trigger: 'off' | 'step-count' | 'compaction-event'
  step_count: number
  merge: 'auto' | 'explicit'
  merge_instructions: string
}

/** For a companion whose settings were never touched. Clients show the same. */
const DEFAULTS: ReflectionSettings = { trigger: 'step-count', step_count: 25, merge: 'auto', merge_instructions: '' }

/** The first message that is still to be read, and the one that its turn began with. */
export interface Mark {
  turn: string
  message: string
}

/** By conversation. */
export type Marks = Record<string, Mark>

interface Progress {
  steps: number
  wasSummarised?: boolean
  /** The last reflection had too much to read. */
  isBehind?: boolean
  /** One has begun. Where it stays set, the runtime ended or was killed, or somebody stopped it. */
  isAtWork?: boolean
  unread: Marks
  stuck?: Stuck
}

/** What no reflection could read, by its first and its last message. */
interface Stuck {
  from: string
  to: string
  times: number
}

/** After so many tries it is passed over, so that the rest is read. */
const MOST_TRIES = 3

export type ReflectionProgress = Record<string, Progress>

interface Reply {
  /** The message that it answers. */
  id: string
  isGuest: boolean
  /** Neither stopped nor failed. */
  isWhole: boolean
  wasSummarised: boolean
}

export class Reflections {
  private readonly settings: StateFile<Record<string, ReflectionSettings>>
  private readonly progress: StateFile<ReflectionProgress>
  /** What came up since a reflection last began. */
  private readonly later = new Map<string, Marks>()
  private readonly places = new Map<string, FewAtATime>()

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

  /** Two reflections of a companion at once would note the same. */
  oneAtATime<T>(agentId: string, reflect: () => Promise<T>, signal: AbortSignal): Promise<T> {
    let place = this.places.get(agentId)
    if (!place) this.places.set(agentId, (place = new FewAtATime(1)))
    return place.run(reflect, signal)
  }

  /** Nothing was ever counted, though it is to be. */
  isNew = (agentId: string, isGuest: boolean): boolean =>
    this.of(agentId).trigger !== 'off' && this.progress.read()[keyOf(agentId, isGuest)] === undefined

  /** What guests have said is counted apart, since it is read with their rights. `earlier`: of one that is new. */
  count(
    { agent_id, conversation_id }: Scope,
    { id, isGuest, isWhole, wasSummarised }: Reply,
    earlier: Marks = {},
  ): void {
    if (this.of(agent_id).trigger === 'off') return
    const key = keyOf(agent_id, isGuest)
    const mark = { turn: id, message: id }
    const later = this.later.get(key)
    if (later) later[conversation_id] ??= mark
    this.progress.change(all => {
      const own = (all[key] ??= { steps: 0, unread: earlier })
      own.unread[conversation_id] ??= mark
      if (isWhole) own.steps++
      if (wasSummarised) own.wasSummarised = true
    })
  }

  isDue(agentId: string, isGuest: boolean): boolean {
    const { trigger, step_count } = this.of(agentId)
    const own = this.progress.read()[keyOf(agentId, isGuest)]
    if (!own || trigger === 'off') return false
    return (
      own.isBehind === true ||
      own.isAtWork === true ||
      (trigger === 'step-count' ? own.steps >= step_count : own.wasSummarised === true)
    )
  }

  /** From here on replies count for the next one. Gives what there is to read. */
  begin(agentId: string, isGuest: boolean): { unread: Marks; stuck: Stuck | undefined } {
    const key = keyOf(agentId, isGuest)
    this.later.set(key, {})
    return this.progress.change(all => {
      const { unread, stuck } = all[key]!
      all[key] = { steps: 0, isAtWork: true, unread, ...(stuck && { stuck }) }
      return { unread, stuck }
    })
  }

  /** Unless this is called, the next reply has it made up for. */
  ended(agentId: string, isGuest: boolean): void {
    this.progress.change(all => {
      delete all[keyOf(agentId, isGuest)]?.isAtWork
    })
  }

  /** Gives whether this piece is to be passed over. */
  failed(agentId: string, isGuest: boolean, from: string, to: string): boolean {
    return this.progress.change(all => {
      const own = (all[keyOf(agentId, isGuest)] ??= { steps: 0, unread: {} })
      const times = (own.stuck?.from === from ? own.stuck.times : 0) + 1
      own.stuck = { from, to, times }
      return times >= MOST_TRIES
    })
  }

  /** The reflection has read these chats as far as to the marks that are `left`, or to their ends. */
  done(agentId: string, isGuest: boolean, conversationIds: string[], left: Marks): void {
    const key = keyOf(agentId, isGuest)
    this.progress.change(all => {
      const own = all[key]
      if (!own) return
      const { unread } = own
      own.isBehind = Object.keys(left).length > 0
      for (const id of conversationIds) {
        if (!unread[id]) continue
        const next = left[id] ?? this.later.get(key)?.[id]
        if (next) unread[id] = next
        else delete unread[id]
      }
    })
  }
}

const keyOf = (agentId: string, isGuest: boolean) => (isGuest ? `${agentId}/guests` : agentId)
