// This computer's record of the chats that only keep older history. A lost record would let a person write into one, so
// it is rebuilt from the receipts; while it can be neither read nor rebuilt, no question gets an answer.
import { mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { z } from 'zod'
import { isMissing } from '../../ground/error-code.ts'
import { writeFileAtomically } from '../../ground/files/atomic-file.ts'
import { parseJson } from '../../ground/parse-json.ts'

/** Of a history volume as the conversion names it. */
const HISTORY_ARCHIVE_ID = /^history-[0-9a-f]{24}$/
/**
 * The reason given when there was no file, so that reading found no problem to name, but the
 * receipts or the save failed.
 */
const NOT_REPAIRED = "the recovery receipts couldn't be read or the repaired record couldn't be saved"

/**
 * An empty agent or conversation ID makes the whole file count as damaged, which sends it to the
 * rebuild.
 */
const stored = z.object({ version: z.literal(1), agents: z.record(z.string().min(1), z.array(z.string().min(1))) })

/** The history volumes of each recovery copy. */
type Volumes = ReadonlyMap<string, ReadonlySet<string>>

/** One for each receipt. */
export interface HistoryEvidence {
  agentId: string
  conversationIds: string[]
}

class HistoryRegistryUnavailable extends Error {
  override readonly name = 'HistoryRegistryUnavailable'

  constructor(reason: string) {
    super(
      `The record of read-only history chats can't be read (${reason}), so nothing is sent until it can. Restart Tallowmere; if this keeps happening, restore from a backup again.`,
    )
  }
}

/**
 * The test is on the original ID, but the destination ID is returned, since that is what the
 * registry is asked about.
 */
export const historyVolumesFromMappings = (mappings: { kind: string; originalId: string; destinationId: string }[]) =>
  mappings
    .filter(({ kind, originalId }) => kind === 'conversation' && HISTORY_ARCHIVE_ID.test(originalId))
    .map(({ destinationId }) => destinationId)

export class HistoryRegistry {
  /**
   * While this is null, questions are answered from an empty map and saving throws.
   */
  #file: string | null = null
  #evidence: () => HistoryEvidence[] = () => []
  #cached: Volumes | null = null
  /**
   * Once set, it makes each question and each non-empty recording throw the same reason until the
   * registry is configured again.
   */
  #unavailable: string | null = null

  /**
   * Reads nothing yet: it drops the cache and any earlier failure, so the next question loads the
   * new file.
   */
  configureHistoryRegistry(file: string, evidence: () => HistoryEvidence[]): void {
    this.#file = file
    this.#evidence = evidence
    this.#cached = null
    this.#unavailable = null
  }

  isRecordedHistoryVolume(conversationId: string): boolean {
    return [...this.#volumes().values()].some(ids => ids.has(conversationId))
  }

  /**
   * Goes through `#volumes` first, so a record that can't be read is never overwritten by a new
   * entry. An empty list returns before that check.
   */
  recordHistoryVolumes(agentId: string, conversationIds: string[]): void {
    if (conversationIds.length > 0) this.#save(merged(this.#volumes(), [{ agentId, conversationIds }]))
  }

  #volumes(): Volumes {
    if (this.#unavailable !== null) throw new HistoryRegistryUnavailable(this.#unavailable)
    this.#cached ??= this.#file === null ? new Map() : this.#load(this.#file)
    return this.#cached
  }

  /**
   * Joins the file with the receipts. Without a readable file the receipts alone must do, and a
   * failure there or in the save is remembered.
   */
  #load(file: string): Volumes {
    const { volumes, problem } = read(file)
    try {
      const known = merged(volumes ?? new Map(), this.#evidence())
      // A missing file is written only if the receipts know something; a damaged one is replaced
      // even by an empty record. What the receipts add to a readable file stays in memory until
      // the next save.
      if (!volumes && (problem || known.size > 0)) this.#save(known)
      return known
    } catch {
      // With a readable file only the receipts can have failed here, and the file's own volumes
      // still give an answer.
      if (volumes) return volumes
      this.#unavailable = problem ?? NOT_REPAIRED
      throw new HistoryRegistryUnavailable(this.#unavailable)
    }
  }

  #save(volumes: Volumes): void {
    if (this.#file === null) throw new Error('History registry is not configured.')
    const agents = Object.fromEntries([...volumes].map(([agentId, ids]) => [agentId, [...ids]]))
    mkdirSync(dirname(this.#file), { recursive: true, mode: 0o700 })
    writeFileAtomically(this.#file, JSON.stringify({ version: 1, agents }), { flushFolder: true })
    // Set after the write, so a failed save leaves the earlier cache in place.
    this.#cached = volumes
  }
}

/** The volumes, or why they can't be read; neither when there is no file. */
function read(file: string): { volumes?: Volumes; problem?: string } {
  let value: unknown
  try {
    value = parseJson(readFileSync(file, 'utf8'))
  } catch (error) {
    // A missing file is no problem in itself: both fields stay undefined, and `#load` tells this
    // apart from damage.
    return isMissing(error) ? {} : { problem: "it couldn't be read" }
  }
  if (value === undefined) return { problem: "it isn't valid JSON" }
  const { data } = stored.safeParse(value)
  if (!data) return { problem: "it doesn't have the expected shape" }
  return { volumes: new Map(Object.entries(data.agents).map(([agentId, ids]) => [agentId, new Set(ids)])) }
}

/**
 * Builds new sets instead of adding to the old ones, so the cached volumes don't change before a
 * save succeeds. For example, `copy: [old]` with evidence `[new, old]` gives `copy: [old, new]`.
 */
function merged(volumes: Volumes, evidence: HistoryEvidence[]): Volumes {
  const all = new Map(volumes)
  for (const { agentId, conversationIds } of evidence) {
    if (conversationIds.length > 0) all.set(agentId, new Set([...(all.get(agentId) ?? []), ...conversationIds]))
  }
  return all
}
