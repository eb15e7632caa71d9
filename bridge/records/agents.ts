export const REASONING_EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh'] as const
export type ReasoningEffort = (typeof REASONING_EFFORTS)[number]

export interface AgentSummary {
  id: string
  name: string
  description: string | null
  model: string | null
  effort: ReasoningEffort | null
  /** It does nothing, and nothing about it can be changed. */
  locked?: Locked
  /** A recovery copy that answers the person, and has no tools, schedules or bots. */
  openedByHand?: true
}

/**
 * Why a companion is locked.
 * - "copy": a recovery copy that can be opened here.
 * - "unfinished": a copy whose restore was cut off, or is still under way.
 * - "elsewhere": a copy that another computer restored, or began to.
 * - "handed-over": a copy has taken over from it.
 */
export type Locked = 'copy' | 'unfinished' | 'elsewhere' | 'handed-over'

export interface AgentDetails extends AgentSummary {
  /** The companion's instructions as they are stored. */
  system: string | null
  contextWindow: number | null
}

export interface ModelSummary {
  /** The id that selects this model with its usual reasoning effort. */
  id: string
  /** Provider name, a slash, model name. */
  handle: string
  label: string
  contextWindow?: number
  reasoning: { id: string; effort: string }[]
  /** Where the model comes from and who pays for it. */
  source: { kind: 'letta' | 'plan' | 'key' | 'hosted' | 'unknown' | 'server'; label: string }
}

/** Pictures and colours of the person and of each companion; pictures are data URLs. */
export interface Looks {
  me: { avatar: string | null }
  agents: Record<string, AgentLook>
}

export interface AgentLook {
  avatar: string | null
  accent: string | null
  background: string | null
  blur: number
}
