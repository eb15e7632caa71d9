// A note on disk of every turn that runs, so that the next start can close off what a killed process left open:
// calls without a result, a reply that was half streamed, messages that still waited in the queue.
import { randomUUID } from 'node:crypto'
import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '../../../ground/message-of.ts'
import type { Scope } from '../protocol/frames.ts'
import { type AssistantMessage, NotFound, type Store, type StoredMessage, type UserMessage } from '../store/store.ts'
import { isAlive } from '../system/live-process.ts'
import { writeWhole } from '../system/state-file.ts'
import { CLOSED, closeOpenCalls, closeUnanswered, LATEST, leaveAtThat } from './closing-off.ts'
import { isReport, NOT_AWAITED } from './strangers-words.ts'

const BROKE_OFF = { stopReason: 'aborted', errorMessage: CLOSED.message }

interface Note {
  pid: number
  /** Tells the stores of several runtimes apart. */
  place: string
  scope: Scope
  queued: UserMessage[]
  draft: AssistantMessage | null
  /** The id of the message that the turn answers, when it had come by itself. */
  unasked?: string | undefined
  /** The report of work that goes on beside the chat; until it comes, one that says that it was cut off. */
  report?: UserMessage
}

const SAVE_EVERY_MS = 250

export class OpenTurns {
  private readonly folder: string
  private readonly place: string

  constructor(folder: string, place: string) {
    this.folder = folder
    this.place = place
  }

  /** `queued`: messages whose senders were told that they are safe, though no transcript has them yet. */
  open(scope: Scope, queued: UserMessage[] = [], unasked?: string): OpenTurn {
    const note = { pid: process.pid, place: this.place, scope, queued, draft: null, unasked }
    return new OpenTurn(join(this.folder, `${randomUUID()}.json`), note)
  }

  /** The chat was promised a report: this one, unless the work ends before the runtime does. */
  expect(scope: Scope, report: UserMessage): OpenTurn {
    const note = { pid: process.pid, place: this.place, scope, queued: [], draft: null, report }
    return new OpenTurn(join(this.folder, `${randomUUID()}.json`), note)
  }

  /**
   * Stores what the runtime that died had taken, and removes its notes. `isAlone`: nobody else can be answering the last
   * message of such a chat by now.
   */
  async closeOff(store: Store, report: (line: string) => void, isAlone: boolean): Promise<void> {
    for (const { path, note } of this.left()) {
      try {
        const chat = note.scope
        const messages = await store.activeMessages(chat, LATEST)
        const stored = new Set(messages.map(({ id }) => id))
        const otids = new Set(
          messages.flatMap(message => (message.role === 'user' && message.otid ? [message.otid] : [])),
        )
        const results = closeOpenCalls(messages, store, 'The runtime was closed before this tool had finished.')
        const draft = note.draft && !stored.has(note.draft.id) ? [{ ...note.draft, ...BROKE_OFF }] : []
        const queued = note.queued.filter(({ id, otid }) => !stored.has(id) && !(otid && otids.has(otid)))
        const ended: StoredMessage[] = [...results, ...draft]
        const asked = messages.findLast(message => message.role === 'user' && !isReport(message))
        const isUnasked = asked !== undefined && asked.id === note.unasked
        const left = isUnasked ? leaveAtThat([...messages, ...ended], store, NOT_AWAITED) : []
        const missing = [...ended, ...left, ...queued]
        if (note.report) {
          if (!stored.has(note.report.id)) missing.push({ ...note.report, timestamp: Date.now() })
        } else if (isAlone)
          missing.push(...closeUnanswered([...messages, ...ended, ...queued], store, BROKE_OFF.errorMessage))
        if (missing.length > 0) await store.appendMessages(chat, missing)
        await store.reportActivity?.(chat, { status: 'WAITING_ON_INPUT', active_run_ids: [] })
      } catch (error) {
        if (!(error instanceof NotFound)) {
          report(`An interrupted turn could not be closed off yet: ${messageOf(error)}`)
          continue
        }
      }
      rmSync(path, { force: true })
    }
  }

  private left(): { path: string; note: Note }[] {
    let names: string[] = []
    try {
      names = readdirSync(this.folder)
    } catch {} // No turn was ever interrupted.
    const left = names.flatMap(name => {
      const path = join(this.folder, name)
      try {
        const note = JSON.parse(readFileSync(path, 'utf8')) as Note
        const isRunning = note.pid !== process.pid && isAlive(note.pid, statSync(path).mtimeMs)
        return note.place === this.place && !isRunning ? [{ path, note }] : []
      } catch {
        return []
      }
    })
    // A report comes behind the reply that was running.
    return left.sort((one, other) => Number(one.note.report !== undefined) - Number(other.note.report !== undefined))
  }
}

export class OpenTurn {
  private readonly path: string
  private readonly note: Note
  private timer: NodeJS.Timeout | null = null
  private closed = false

  constructor(path: string, note: Note) {
    this.path = path
    this.note = note
    this.save()
  }

  queue(messages: UserMessage[]): void {
    this.note.queued = messages
    this.save()
  }

  report(message: UserMessage): void {
    this.note.report = message
    this.save()
  }

  draft(message: AssistantMessage | null): void {
    this.note.draft = message && { ...message, content: message.content.filter(part => part.type !== 'toolCall') }
    if (message) this.timer ??= setTimeout(() => this.saveDraft(), SAVE_EVERY_MS).unref()
  }

  get drafted(): AssistantMessage | null {
    return this.note.draft
  }

  close(): void {
    this.closed = true
    clearTimeout(this.timer ?? undefined)
    rmSync(this.path, { force: true })
  }

  private saveDraft(): void {
    try {
      this.save()
    } catch {} // The turn says so itself when its reply can't be stored.
  }

  private save(): void {
    clearTimeout(this.timer ?? undefined)
    this.timer = null
    if (!this.closed)
      writeWhole(this.path, JSON.stringify(this.note), this.note.queued.length > 0 || this.note.report !== undefined)
  }
}
