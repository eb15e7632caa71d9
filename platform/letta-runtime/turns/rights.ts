import type { PermissionMode } from '../protocol/frames.ts'
import type { Guest } from '../protocol/requests.ts'

/** What a session that lists its allowed tools asks of the turns that it begins, and of no others. */
export interface Limits {
  allowedTools: Set<string>
  mode: PermissionMode | undefined
}

/** Who began a piece of work. Its helpers, and the turns that their reports begin, may do as much and no more. */
export interface Rights {
  /** The application behind it, also behind a schedule or a helper's report. Its are the tools and the permission mode. */
  client: string
  /** Set when it began with a message through the channel gateway. */
  guest?: Guest | undefined
  limits?: Limits | undefined
  /** What the schedule says that began it, if one did; empty for what the application began by itself. */
  scheduled?: string | undefined
  /** The companion was told that it needn't speak. */
  isOptional?: boolean | undefined
}

/** To be handed on whole: the work would have other rights without one of them. */
export const rightsOf = ({
  client,
  guest,
  limits,
  scheduled,
  isOptional,
}: Rights): { [Name in keyof Required<Rights>]: Rights[Name] } => ({ client, guest, limits, scheduled, isOptional })
