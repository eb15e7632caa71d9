// The recent course of each limit of a ChatGPT plan, which itself only tells the present state.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type { GptUsageReading, GptUsageSnapshot } from '../../../bridge/records/plan-usage.ts'
import { CHATGPT_PROVIDER_IDS, CHATGPT_PROVIDER_NAMES } from '../../../bridge/services/chatgpt-plan.ts'
import { isMissing } from '../../../ground/error-code.ts'
import { renamePatientlySync } from '../../../ground/files/files-in-use.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { isCount } from './usage-wire.ts'

const MAX_READINGS = 240
const MAX_SCOPES = 6

interface StoredReading extends GptUsageReading {
  /** The history that it belongs to: a plan's key, "#", and that key's epoch. */
  scope: string
}

interface Stored {
  readings: StoredReading[]
  epochs: Record<string, number>
  /** Rises whenever a plan is connected or disconnected. */
  era: number
}

const NOTHING: Stored = { readings: [], epochs: {}, era: 0 }

/** Nothing here fails: neither a reading nor a connection is lost over a chart. */
export class UsageReadings {
  readonly #path: string
  #held: Stored | null = null

  constructor(path: string) {
    this.#path = path
  }

  chatGptConnectionEra(): number {
    return this.#known().era
  }

  readingScope(key: string): string {
    return scopeIn(this.#known(), key)
  }

  gptUsageReadings(scope: string): GptUsageReading[] {
    const own = this.#known().readings.filter(reading => reading.scope === scope)
    return own.map(({ at, label, usedPercent }) => ({ at, label, usedPercent }))
  }

  recordGptUsageReading(scope: string, { fetchedAt, windows }: Pick<GptUsageSnapshot, 'fetchedAt' | 'windows'>): void {
    this.#change("couldn't keep this reading", stored => {
      const at = new Date(fetchedAt).toISOString()
      const isKept = (label: string) =>
        stored.readings.some(kept => kept.at === at && kept.scope === scope && kept.label === label)
      const added = windows.flatMap(({ label, usedPercent }) =>
        usedPercent === null || isKept(label) ? [] : [{ scope, label, at, usedPercent }],
      )
      return added.length === 0 ? stored : pruned({ ...stored, readings: [...stored.readings, ...added] })
    })
  }

  /** Whoever is connected under this key next begins with an empty chart. */
  retireReadingScope(key: string): void {
    this.#change("couldn't retire this history", stored => {
      const current = scopeIn(stored, key)
      if (!stored.readings.some(({ scope }) => scope === current)) return stored
      return pruned({ ...stored, epochs: { ...stored.epochs, [key]: (stored.epochs[key] ?? 0) + 1 } })
    })
  }

  noteProviderConnectionChange(providerId: string, connectionName = ''): void {
    if (!CHATGPT_PROVIDER_IDS.includes(providerId) && !CHATGPT_PROVIDER_NAMES.includes(connectionName)) return
    this.#change("couldn't record the connection change", stored => ({ ...stored, era: stored.era + 1 }))
  }

  /** Fails while the file is there but can't be read, so that nothing is saved over it. */
  #read(): Stored {
    try {
      this.#held ??= valid(JSON.parse(readFileSync(this.#path, 'utf8')))
    } catch (error) {
      if (!(error instanceof SyntaxError) && !isMissing(error)) throw error
      this.#held = NOTHING
    }
    return this.#held
  }

  #known(): Stored {
    try {
      return this.#read()
    } catch {
      return NOTHING
    }
  }

  #change(failure: string, change: (stored: Stored) => Stored): void {
    try {
      const before = this.#read()
      const after = change(before)
      if (after === before) return
      // Not flushed: every look at the plan would wait for the disk, and a power cut costs no more than a chart.
      mkdirSync(dirname(this.#path), { recursive: true })
      writeFileSync(`${this.#path}.tmp`, JSON.stringify(after), { mode: 0o600 })
      renamePatientlySync(`${this.#path}.tmp`, this.#path)
      this.#held = after
    } catch (error) {
      console.warn(`[gpt-usage] ${failure}: ${(error as Error).message || 'error'}`)
    }
  }
}

const scopeIn = ({ epochs }: Stored, key: string) => `${key}#${epochs[key] ?? 0}`
const keyOfScope = (scope: string) => scope.split('#')[0]

function valid(file: unknown): Stored {
  if (!isRecord(file)) return NOTHING
  const rows = file.readings ?? []
  if (!Array.isArray(rows)) return NOTHING
  const epochs = Object.entries(isRecord(file.epochs) ? file.epochs : {})
  return {
    readings: rows.filter(isReading).map(({ scope, label, at, usedPercent }) => ({ scope, label, at, usedPercent })),
    epochs: Object.fromEntries(epochs.filter((entry): entry is [string, number] => isCount(entry[1]))),
    era: isCount(file.era) ? file.era : 0,
  }
}

const isReading = (row: unknown): row is StoredReading =>
  isRecord(row) &&
  typeof row.scope === 'string' &&
  typeof row.label === 'string' &&
  typeof row.at === 'string' &&
  !Number.isNaN(Date.parse(row.at)) &&
  Number.isFinite(row.usedPercent)

/** The last readings of each limit, in the histories that were read last. */
function pruned({ readings, epochs, era }: Stored): Stored {
  const timed = readings.map(reading => ({ reading, time: Date.parse(reading.at) }))
  const histories = [...Map.groupBy(timed, ({ reading }) => reading.scope)].map(([scope, all]) => {
    const limits = Map.groupBy(all, ({ reading }) => reading.label)
    const last = [...limits.values()].flatMap(limit => limit.slice(-MAX_READINGS))
    return { scope, last, latest: Math.max(...last.map(({ time }) => time)) }
  })
  const staying = histories.sort((a, b) => b.latest - a.latest).slice(0, MAX_SCOPES)
  const kept = new Set(staying.flatMap(({ last }) => last))
  const keys = staying.map(({ scope }) => keyOfScope(scope))
  const inOrder = timed.filter(entry => kept.has(entry)).sort((a, b) => a.time - b.time)
  return {
    readings: inOrder.map(({ reading }) => reading),
    epochs: Object.fromEntries(Object.entries(epochs).filter(([key]) => keys.includes(key))),
    era,
  }
}
