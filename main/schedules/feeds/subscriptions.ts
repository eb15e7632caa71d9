// Other calendars, shown by their private links. A link works like a password: it's kept sealed and never told.
import { randomUUID } from 'node:crypto'
import { setTimeout as nextTurn } from 'node:timers/promises'
import type { CalendarSubscriptionView } from '../../../bridge/requests/calendar.ts'
import type { Settings } from '../../settings/settings-store.ts'
import type { Clock } from '../../system/clock.ts'
import type { CalendarFile, CalendarSubscription } from '../calendar/calendar-file.ts'
import { fetchIcs, normaliseUrl, UNREACHED } from './feed-download.ts'
import { parseIcs } from './feed-expansion.ts'

const STALE_MS = 3 * 3_600_000
/** A calendar that never changes has new dates all the same as time goes by. */
const EXPANDED_FOR_MS = 7 * 24 * 3_600_000

type Sealing = Pick<Settings, 'sealSecret' | 'openSecret'>

export class Subscriptions {
  readonly #file: CalendarFile
  readonly #secrets: Sealing
  readonly #clock: Clock

  constructor(file: CalendarFile, secrets: Sealing, clock: Clock) {
    this.#file = file
    this.#secrets = secrets
    this.#clock = clock
  }

  listSubscriptions(): CalendarSubscriptionView[] {
    return this.#file.load().subscriptions.map(entry => publicSubscription(entry, this.#clock.now()))
  }

  /** Waits for the first download. When that fails the subscription stays, and shows why. */
  async addSubscription(name: string, link: string): Promise<CalendarSubscriptionView> {
    const url = normaliseUrl(link)
    const host = new URL(url).hostname
    const entry: CalendarSubscription = {
      id: randomUUID(),
      name: name.trim() || host,
      host,
      url: this.#secrets.sealSecret(url),
      lastFetched: null,
      error: null,
      count: 0,
    }
    this.#change(entries => [...entries, entry])
    await this.refreshSubscription(entry.id)
    return publicSubscription(this.#find(entry.id) ?? entry, this.#clock.now())
  }

  removeSubscription(id: string): void {
    this.#change(entries => entries.filter(entry => entry.id !== id))
  }

  /** A failed download is noted on the subscription, which keeps its last good copy. Only a failed write fails. */
  refreshSubscription(id: string): Promise<void> {
    return this.#refresh([id])
  }

  async refreshAllSubscriptions(): Promise<void> {
    return this.#refresh(this.#file.load().subscriptions.map(({ id }) => id))
  }

  /** After the computer's start or its sleep the network is often late. */
  async refreshUnreached(): Promise<void> {
    const unreached = this.#file.load().subscriptions.filter(({ error }) => error === UNREACHED)
    return this.#refresh(unreached.map(({ id }) => id))
  }

  /** Writes the calendar once for all of them: it holds the events of each. */
  async #refresh(ids: string[]): Promise<void> {
    const news = new Map<CalendarSubscription, Partial<CalendarSubscription>>()
    for (const id of ids) {
      const before = this.#find(id)
      if (!before) continue
      const found = await this.#download(before).catch((failure: Error) => ({ error: failure.message }))
      if (found.error === null || found.error !== before.error) news.set(before, found)
      // Taking in thousands of entries and writing them each take a moment; others get their turn in between.
      await nextTurn()
    }
    // Anything may have happened meanwhile: what is gone stays so, and what was refreshed by itself is newer.
    if (!this.#file.load().subscriptions.some(entry => news.has(entry))) return
    this.#change(entries => entries.map(entry => (news.has(entry) ? { ...entry, ...news.get(entry) } : entry)))
  }

  async #download({ id, name, url, ...before }: CalendarSubscription): Promise<Partial<CalendarSubscription>> {
    const link = this.#secrets.openSecret(url)
    if (!link) throw new Error("The saved link can't be read on this computer. Add it again.")
    const isExpanded = this.#clock.now() - Date.parse(before.expandedAt ?? '') < EXPANDED_FOR_MS
    const { text, etag } = await fetchIcs(link, isExpanded ? before.etag : undefined)
    const snapshot = text === null ? null : await parseIcs(text, { id, name }, this.#clock.now())
    const lastFetched = new Date(this.#clock.now()).toISOString()
    const news = snapshot && { count: snapshot.length, snapshot, expandedAt: lastFetched, etag }
    return { lastFetched, error: null, ...news }
  }

  #find(id: string): CalendarSubscription | undefined {
    return this.#file.load().subscriptions.find(entry => entry.id === id)
  }

  #change(change: (entries: CalendarSubscription[]) => CalendarSubscription[]): void {
    this.#file.save({ subscriptions: change(this.#file.loadToChange().subscriptions) })
  }
}

function publicSubscription(entry: CalendarSubscription, now: number): CalendarSubscriptionView {
  const { id, name, host, lastFetched, error, snapshot } = entry
  const fetched = lastFetched && (now - Date.parse(lastFetched) > STALE_MS ? 'stale' : 'ok')
  const status = error ? 'error' : fetched || 'pending'
  return { id, name, host, lastFetched, status, error: error ?? null, count: snapshot?.length ?? 0 }
}
