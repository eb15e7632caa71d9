// The record of the helpers that companions send off beside their replies. It hears of them from the sockets of the
// agents' clients, tells the window, and outlives a restart of the application.
import { mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { isHelperAtWork } from '../../bridge/chat/helper-status.ts'
import { describeError } from '../../bridge/describe-error.ts'
import type { ChatHelper } from '../../bridge/records/chat.ts'
import { writeFileAtomically } from '../../ground/files/atomic-file.ts'
import { isRecord } from '../../ground/is-record.ts'
import type { HelperRecords } from '../runtime/helper-aware-socket.ts'
import { type Clock, systemClock } from '../system/clock.ts'
import { foldEntry, foldStep, newHelper, speaksOfWork } from './helper-feed-steps.ts'

const MAX_HELPERS_PER_CHAT = 40
const SAVE_DELAY_MS = 1000
/** A helper's words come in many small pieces, and each news has the whole list. */
const NEWS_DELAY_MS = 40
const UNOBSERVED = 'Live status is no longer connected. This helper may still be running on the selected computer.'

type ChangeListener = (chatId: string, helpers: ChatHelper[]) => void

export class HelperFeed implements HelperRecords {
  readonly #clock: Clock
  #helpers = new Map<string, ChatHelper[]>()
  #path: string | null = null
  #listener: ChangeListener = () => {}
  #generation = 0
  #cancelSave: (() => void) | null = null
  /** Chats whose change the listener hasn't been told yet. */
  readonly #news = new Set<string>()

  constructor(clock: Clock = systemClock) {
    this.#clock = clock
  }

  /** Goes on with what the file has. Nobody watched meanwhile, so what seemed to run there is in doubt. */
  initHelperFeed(path: string, listener: ChangeListener): void {
    this.#generation++
    this.#cancelSave?.()
    this.#cancelSave = null
    this.#path = path
    this.#listener = listener
    this.#helpers = readHelpers(path)
    for (const chatId of this.#helpers.keys()) this.markHelpersUnobserved(chatId)
  }

  /** Rises when the feed starts anew: whoever fed the one before stops. */
  helperFeedGeneration(): number {
    return this.#generation
  }

  helpersFor(chatId: string): ChatHelper[] {
    return this.#helpers.get(chatId) ?? []
  }

  countAtWork(chatId: string): number {
    return this.helpersFor(chatId).filter(isHelperAtWork).length
  }

  chatsAtWork(): string[] {
    return [...this.#helpers.keys()].filter(chatId => this.hasRunningHelpers(chatId))
  }

  hasRunningHelpers(chatId: string): boolean {
    return this.helpersFor(chatId).some(isHelperAtWork)
  }

  lastHelperActivity(chatId: string): number | null {
    const running = this.helpersFor(chatId).filter(isHelperAtWork)
    return running.length > 0 ? Math.max(...running.map(helper => helper.updatedAt ?? 0)) : null
  }

  forgetHelpers(chatId: string): void {
    if (this.#helpers.delete(chatId)) this.#announce(chatId)
  }

  markHelpersUnobserved(chatId: string): void {
    this.#endRunning(chatId, () => true, { status: 'unobserved', error: UNOBSERVED })
  }

  applySnapshot(chatId: string, entries: unknown[]): void {
    const now = this.#clock.now()
    const helpers = [...this.helpersFor(chatId)]
    for (const entry of entries) {
      if (!isRecord(entry) || typeof entry.subagent_id !== 'string' || entry.subagent_id === '') continue
      foldEntry(findOrAdd(helpers, entry.subagent_id, now), entry, now)
    }
    helpers.sort((one, other) => other.startedAt - one.startedAt)
    this.#helpers.set(chatId, helpers.slice(0, MAX_HELPERS_PER_CHAT))
    this.#announce(chatId)
  }

  settleFromSnapshot(chatId: string, entries: unknown[]): void {
    if (!entries.every(namesHelper)) return
    this.applySnapshot(chatId, entries)
    const listed = new Set(entries.map(entry => entry.subagent_id))
    this.#endRunning(chatId, ({ id }) => !listed.has(id), { status: 'ended' })
  }

  applyStep(chatId: string, helperId: string, delta: Record<string, unknown>): void {
    if (!speaksOfWork(delta)) return
    const now = this.#clock.now()
    const helpers = this.helpersFor(chatId)
    const helper = findOrAdd(helpers, helperId, now)
    this.#helpers.set(chatId, helpers)
    if (foldStep(helper, delta, now)) this.#announce(chatId)
  }

  #endRunning(chatId: string, concerns: (helper: ChatHelper) => boolean, end: Partial<ChatHelper>): void {
    const ending = this.helpersFor(chatId).filter(helper => isHelperAtWork(helper) && concerns(helper))
    for (const helper of ending) Object.assign(helper, end, { updatedAt: this.#clock.now() })
    if (ending.length > 0) this.#announce(chatId)
  }

  #announce(chatId: string): void {
    this.#cancelSave ??= this.#clock.after(SAVE_DELAY_MS, () => this.#save())
    if (this.#news.has(chatId)) return
    this.#news.add(chatId)
    this.#clock.after(NEWS_DELAY_MS, () => {
      this.#news.delete(chatId)
      this.#listener(chatId, this.helpersFor(chatId))
    })
  }

  /** At the quit: a helper that ended within the last second would else be in doubt at the next start. */
  saveNow(): void {
    if (!this.#cancelSave) return
    this.#cancelSave()
    this.#save()
  }

  #save(): void {
    this.#cancelSave = null
    if (this.#path === null) return
    try {
      mkdirSync(dirname(this.#path), { recursive: true })
      writeFileAtomically(this.#path, JSON.stringify(Object.fromEntries(this.#helpers)))
    } catch (error) {
      console.warn(`[helpers] couldn't save the helper list: ${describeError(error)}`)
    }
  }
}

function findOrAdd(helpers: ChatHelper[], id: string, now: number): ChatHelper {
  const known = helpers.find(helper => helper.id === id)
  if (known) return known
  const helper = newHelper(id, now)
  helpers.unshift(helper)
  return helper
}

/** An entry of a complete list: one without an id would leave it open who has ended. */
export const namesHelper = (entry: unknown): entry is { subagent_id: string } =>
  isRecord(entry) && typeof entry.subagent_id === 'string' && entry.subagent_id.trim() !== ''

/** A damaged file, or a damaged part of it, is as if it weren't there. */
function readHelpers(path: string): Map<string, ChatHelper[]> {
  try {
    const stored: unknown = JSON.parse(readFileSync(path, 'utf8'))
    if (!isRecord(stored)) return new Map()
    const lists = Object.entries(stored).filter((entry): entry is [string, unknown[]] => Array.isArray(entry[1]))
    return new Map(lists.map(([chatId, helpers]) => [chatId, helpers.filter(isHelper).map(completed)]))
  } catch {
    return new Map()
  }
}

const isHelper = (value: unknown): value is ChatHelper =>
  isRecord(value) && typeof value.id === 'string' && typeof value.status === 'string' && Array.isArray(value.steps)

const completed = (stored: ChatHelper): ChatHelper => ({
  ...newHelper(stored.id, 0),
  ...stored,
  steps: stored.steps.filter(isRecord),
})
