import { mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { z } from 'zod'
import { isMissing } from '../../ground/error-code.ts'
import { writeFileAtomically } from '../../ground/files/atomic-file.ts'

const fence = z.looseObject({
  /** When the copy was locked; kept when the person may chat with it. */
  since: z.string(),
  /** Absent: locked. */
  mode: z.enum(['locked', 'manual-only']).optional(),
})

type RecoveryFence = z.output<typeof fence>
const fences = z.record(z.string(), fence)

/**
 * Which companions are recovery copies that mustn't work by themselves, by agent id. A locked one does nothing at all;
 * with a manual-only one the person may chat, without tools. Every operation reads the file afresh, and a damaged file
 * lets nobody start.
 */
export class RecoveryFences {
  readonly #path: string
  readonly #isForeignCopy: (agentId: string) => boolean

  /** `isForeignCopy` knows copies that have their fence on another computer: they are locked here. */
  constructor(path: string, isForeignCopy: (agentId: string) => boolean = () => false) {
    this.#path = path
    this.#isForeignCopy = isForeignCopy
  }

  fenceAgentForRecovery(agentId: string): void {
    if (agentId === '') throw new Error('Invalid recovery agent ID')
    const known = this.#load()
    const own = known.get(agentId)
    if (own && own.mode !== 'manual-only') return
    this.#save(known.set(agentId, { since: new Date().toISOString(), mode: 'locked' }))
  }

  unfenceAgentForRecovery(agentId: string): void {
    const known = this.#load()
    if (known.delete(agentId)) this.#save(known)
  }

  /** Lets the person chat with a copy before it has been handed over. */
  allowManualRecovery(agentId: string): void {
    const { since } = this.fenceOfCopy(agentId)
    this.#save(this.#load().set(agentId, { since, mode: 'manual-only' }))
  }

  /** Refuses a companion that has none. */
  fenceOfCopy(agentId: string): RecoveryFence {
    const own = this.#load().get(agentId)
    if (!own) throw new Error('This is not a fenced recovery copy.')
    return own
  }

  /** For a change of a fence that has to be taken back. */
  putFenceBack(agentId: string, earlier: RecoveryFence): void {
    this.#save(this.#load().set(agentId, earlier))
  }

  isManualOnlyRecovery(agentId: string): boolean {
    return this.#load().get(agentId)?.mode === 'manual-only'
  }

  /** Whether it has a fence here, of whichever kind. */
  isFenced(agentId: string): boolean {
    return this.#load().has(agentId)
  }

  isAgentRecoveryFenced(agentId: string): boolean {
    const own = this.#load().get(agentId)
    return own ? own.mode !== 'manual-only' : this.#isForeignCopy(agentId)
  }

  /** Refuses a reply that nobody asked for in person. */
  assertRecoveryAutomationAdmission(agentId: string): void {
    if (this.isFenced(agentId) || this.#isForeignCopy(agentId))
      throw new Error('Automatic turns are disabled for this recovery copy.')
  }

  /** Refuses any work of a locked copy. */
  assertRecoveryAdmission(agentId: string): void {
    if (!this.isAgentRecoveryFenced(agentId)) return
    if (!this.isFenced(agentId)) {
      throw new Error(
        'This is a recovery copy that was restored on another computer, or never finished. Open it where it was restored. Nothing was started here.',
      )
    }
    throw new Error(
      'This companion is fenced for recovery. Use the recovery handover or rollback controls before starting work.',
    )
  }

  #load(): Map<string, RecoveryFence> {
    try {
      return new Map(Object.entries(fences.parse(JSON.parse(readFileSync(this.#path, 'utf8')))))
    } catch (cause) {
      if (isMissing(cause)) return new Map()
      throw new Error('Recovery admission state cannot be read; refusing to start a turn.', { cause })
    }
  }

  #save(known: Map<string, RecoveryFence>): void {
    mkdirSync(dirname(this.#path), { recursive: true })
    writeFileAtomically(this.#path, JSON.stringify(Object.fromEntries(known)), { flushFolder: true })
  }
}
