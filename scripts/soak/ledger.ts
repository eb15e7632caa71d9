// What was done and seen during a soak, kept outside the profile. Everything that is put into the application carries a
// mark such as "window-00012", and its answer the same with "re-" in front.
import { appendFileSync } from 'node:fs'

export const KINDS = [
  ...(['window', 'telegram', 'discord', 'reminder', 'schedule'] as const),
  ...(['checkin', 'memory', 'import', 'setting'] as const),
]
export type Kind = (typeof KINDS)[number]

export interface Entry {
  kind: Kind
  mark: string
  at: number
  /** The companion that it is meant for. */
  agentId?: string
  /** When the application showed or said that it has it. */
  confirmedAt?: number
  /** Why words that were never confirmed may be gone. */
  excuse?: string
}

export interface Backup {
  agentId: string
  began: number
  /** One that met a reply says that it can't. */
  bringsChatsBack: boolean
}

const MARK = new RegExp(`(re-)?\\b(?:${KINDS.join('|')})-\\d{5}`, 'g')

export const answerTo = (mark: string) => `re-${mark}`

/** Marks and answers, each as often as it stands there. */
export const marksIn = (text: string): string[] => text.match(MARK) ?? []

export class Ledger {
  readonly entries = new Map<string, Entry>()
  /** How often each thing happened. */
  readonly counts = new Map<string, number>()
  /** What was wrong on the spot. */
  readonly faults: string[] = []
  /** The titles of the desktop's notifications. */
  readonly notified: string[] = []
  /** The backups that were said to be done. */
  readonly backups: Backup[] = []
  readonly #file: string

  constructor(file: string) {
    this.#file = file
  }

  add(kind: Kind, agentId?: string): string {
    const mark = `${kind}-${`${this.entries.size + 1}`.padStart(5, '0')}`
    this.entries.set(mark, { kind, mark, at: Date.now(), agentId })
    this.write('made', { mark, agentId })
    return mark
  }

  confirm(mark: string): void {
    const entry = this.entries.get(mark)
    if (!entry || entry.confirmedAt) return
    entry.confirmedAt = Date.now()
    this.write('confirmed', { mark })
  }

  /** The marks that were made in that time. */
  madeBetween = (from: number, to: number) =>
    [...this.entries.values()].filter(({ at }) => from <= at && at <= to).map(({ mark }) => mark)

  /** Those of them that aren't confirmed may be gone without anybody's fault. */
  excuse(excuse: string, marks: string[]): void {
    for (const mark of marks) {
      const entry = this.entries.get(mark)
      if (entry?.kind === 'window' && !entry.confirmedAt) entry.excuse ??= excuse
    }
  }

  count(what: string, details: object = {}): void {
    this.counts.set(what, (this.counts.get(what) ?? 0) + 1)
    this.write(what, details)
  }

  fault(fault: string): void {
    this.faults.push(fault)
    this.write('fault', { fault })
  }

  write(what: string, details: object = {}): void {
    appendFileSync(this.#file, `${JSON.stringify({ at: new Date().toISOString(), what, ...details })}\n`)
  }
}
