// `calendar.json`: read once, kept in memory, and written whole, with the version before it beside it.
import { copyFileSync, readFileSync, rmSync, statSync } from 'node:fs'
import type { CalendarEvent, CalendarOccurrence } from '../../../bridge/requests/calendar.ts'
import { isMissing } from '../../../ground/error-code.ts'
import { writeFileAtomically } from '../../../ground/files/atomic-file.ts'
import { isRecord } from '../../../ground/is-record.ts'
import type { SealedText } from '../../settings/stored-settings.ts'
import type { Clock } from '../../system/clock.ts'

export interface CalendarSubscription {
  id: string
  name: string
  host: string
  url: SealedText
  lastFetched: string | null
  error: string | null
  count: number
  /** From the last download that succeeded. */
  snapshot?: CalendarOccurrence[]
  /** When that was read. It reaches a little more than a year ahead. */
  expandedAt?: string
  etag?: string
}

export interface CalendarStore {
  version: 1
  /** In the order in which they were last saved. */
  events: CalendarEvent[]
  subscriptions: CalendarSubscription[]
  /** Reminders that were dealt with, and when. */
  delivered: Record<string, string>
  /** The companions that may see and add to the calendar. */
  agentAccess: string[]
}

const EMPTY: CalendarStore = { version: 1, events: [], subscriptions: [], delivered: {}, agentAccess: [] }

export class CalendarFile {
  readonly path: string
  readonly #clock: Clock
  #cache: CalendarStore | undefined
  /** What this run wrote last: while the file still holds it, it needn't be read to be known good. */
  #written: { content: Buffer; stamp: string | null } | undefined
  /** Why nothing may be written over the file. */
  #refusal: string | undefined

  constructor(path: string, clock: Clock) {
    this.path = path
    this.#clock = clock
  }

  /** Never fails: what can't be read shows as its backup, or as an empty calendar. */
  load(): CalendarStore {
    if (this.#cache) return this.#cache
    this.#refusal = undefined
    try {
      this.#cache = readStore(this.path) ?? EMPTY
      return this.#cache
    } catch (failure) {
      return this.#recover(String(failure))
    }
  }

  /** The calendar as it really is, or the reason why it can't be changed. Nothing may be awaited before `save`. */
  loadToChange(): CalendarStore {
    const store = this.load()
    if (this.#refusal) throw new Error(this.#refusal)
    return store
  }

  /** Replaces some of its parts. A failure leaves file and memory as they were. */
  save(change: Partial<CalendarStore>): void {
    const next = { ...this.loadToChange(), ...change }
    const lastGood = this.#goodContent()
    if (lastGood !== null) replace(`${this.path}.bak`, lastGood)
    const content = Buffer.from(JSON.stringify(next, null, 2))
    replace(this.path, content)
    this.#written = { content, stamp: orNull(() => stampOf(this.path)) }
    this.#cache = next
  }

  /** A damaged file never takes the place of a good backup. */
  #goodContent(): Buffer | null {
    return orNull(() => {
      if (this.#written?.stamp === stampOf(this.path)) return this.#written.content
      const content = readFileSync(this.path)
      parseStore(content.toString())
      return content
    })
  }

  #recover(failure: string): CalendarStore {
    const backup = orNull(() => readStore(`${this.path}.bak`))
    const copy = `${this.path}.damaged-${new Date(this.#clock.now()).toISOString().replace(/[:.]/g, '-')}`
    try {
      copyFileSync(this.path, copy)
    } catch {
      // It may only be busy, and hold what the backup lacks: the next operation tries it again.
      this.#refusal = `Tallowmere couldn't read your calendar file (${failure}). Nothing was changed.`
      return backup ?? EMPTY
    }
    // A file that was only busy for a moment is whole in its copy.
    const whole = orNull(() => readStore(copy))
    if (whole) orNull(() => rmSync(copy))
    else if (backup)
      console.warn(`[calendar] calendar.json couldn't be read (${failure}); recovered from calendar.json.bak`)
    else {
      this.#refusal = `Tallowmere couldn't read your calendar file (${failure}), and its backup couldn't be used either. Nothing was changed; the files are in Tallowmere's data folder.`
      console.warn(`[calendar] ${this.#refusal}`)
    }
    this.#cache = whole ?? backup ?? EMPTY
    return this.#cache
  }
}

function stampOf(path: string): string {
  const { ino, size, mtimeMs } = statSync(path)
  return `${ino} ${size} ${mtimeMs}`
}

function replace(path: string, content: Buffer): void {
  const temporary = `${path}.tmp`
  rmSync(temporary, { force: true })
  writeFileAtomically(path, content, { temporary })
}

/** Null when there is no such file. */
function readStore(path: string): CalendarStore | null {
  try {
    return parseStore(readFileSync(path, 'utf8'))
  } catch (failure) {
    if (isMissing(failure)) return null
    throw failure
  }
}

function parseStore(text: string): CalendarStore {
  const stored: unknown = JSON.parse(text)
  if (!isRecord(stored) || (stored.events !== undefined && !Array.isArray(stored.events))) {
    throw new Error('not a calendar file')
  }
  const records = <Entry>(list: unknown) => (Array.isArray(list) ? list.filter(isRecord) : []) as Entry[]
  return {
    version: 1,
    events: records(stored.events),
    subscriptions: records(stored.subscriptions),
    delivered: isRecord(stored.delivered) ? (stored.delivered as CalendarStore['delivered']) : {},
    agentAccess: Array.isArray(stored.agentAccess) ? stored.agentAccess : [],
  }
}

function orNull<Result>(attempt: () => Result): Result | null {
  try {
    return attempt()
  } catch {
    return null
  }
}
