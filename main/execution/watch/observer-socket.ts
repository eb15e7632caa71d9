// Who only watches a destination must not act as its owner. Every frame of such a session is reviewed before it leaves.
import type { SocketClass } from '#letta-client'
import { isRecord } from '../../../ground/is-record.ts'

const OWNER_ONLY_FRAMES = ['change_device_state', 'runtime_external_tools_update']

/** A field that is in none of the lists is refused: nobody has looked at what it would do. */
interface Narrowing {
  keep: string[]
  drop: string[]
  forced: Record<string, boolean>
}

const NARROWED = new Map<string, Narrowing>([
  [
    'runtime_start',
    {
      keep: [
        'type',
        'request_id',
        'agent_id',
        'conversation_id',
        'client_info',
        'force_device_status',
        'wait_for_replay',
      ],
      drop: ['mode', 'cwd', 'execution_settings', 'workspace_sandbox', 'skill_sources', 'bundled_skills'],
      forced: { recover_approvals: false, preserve_skill_sources: true },
    },
  ],
  [
    'sync',
    { keep: ['type', 'runtime', 'request_id', 'force_device_status'], drop: [], forced: { recover_approvals: false } },
  ],
])

/** Gives the text that may be sent in the frame's place; fails with the reason when nothing may. */
export function reviewObserverFrame(data: unknown): string {
  if (typeof data !== 'string') throw new Error('an outbound frame was not text, so it could not be reviewed')
  const frame = parse(data)
  if (!isRecord(frame)) throw new Error('an outbound frame was not a protocol command, so it could not be reviewed')
  const { type } = frame
  if (typeof type !== 'string') throw new Error('an outbound frame had no command type, so it could not be reviewed')
  if (OWNER_ONLY_FRAMES.includes(type)) {
    throw new Error(`an observer must not send "${type}" to a destination it does not own`)
  }
  const narrowing = NARROWED.get(type)
  if (!narrowing) return data
  const { keep, drop, forced } = narrowing
  const fields = Object.entries(frame).filter(([field]) => !drop.includes(field) && !Object.hasOwn(forced, field))
  const unreviewed = fields.find(([field]) => !keep.includes(field))
  if (unreviewed) throw new Error(`${type} carries an unreviewed field "${unreviewed[0]}"`)
  return JSON.stringify({ ...Object.fromEntries(fields), ...forced })
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('an outbound frame was not JSON, so it could not be reviewed')
  }
}

/** A socket that closes at its first refused frame, and tells why. */
export function observerOnlySocket(Base: SocketClass, onFault: (reason: string) => void): SocketClass {
  return class ObserverOnlySocket extends Base {
    #faulted = false

    override send(data: unknown, ...rest: unknown[]): void {
      super.send(this.#reviewed(data), ...(rest as []))
    }

    #reviewed(data: unknown): string {
      try {
        return reviewObserverFrame(data)
      } catch (refusal) {
        if (!this.#faulted) {
          this.#faulted = true
          onFault((refusal as Error).message)
          this.close()
        }
        throw refusal
      }
    }
  }
}
