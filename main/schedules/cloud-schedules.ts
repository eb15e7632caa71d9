// The schedules that Ruror Oviva keeps and fires. They are only read.

import type { Backend } from '../../bridge/records/settings.ts'
import type { CloudSchedule, ScheduleRun } from '../../bridge/requests/schedules.ts'
import { cutText } from '../../ground/cut-text.ts'
import { recordOrNull } from '../../ground/is-record.ts'
import { callCloud, unanswered } from '../providers/cloud-api.ts'
import type { CloudAuth } from '../settings/sign-in/letta-sign-in.ts'
import type { Clock } from '../system/clock.ts'
import { ANOTHER_COMPANION, boundedText, requiredId, toCloudRun, toCloudSchedule } from './cloud-schedule-records.ts'
import { byName } from './runtime-schedules.ts'

const PAGE_LIMIT = 100
/**
 * With 100 entries a page, a list can hold 10,000 entries at most; a server that keeps announcing
 * a next page can't hold the loop forever.
 */
const MAX_PAGES = 100
const RUNS_LISTED = 20
const REQUEST_TIMEOUT_MS = 15_000
const LONGEST_DETAIL = 300

export interface CloudScheduleDependencies {
  auth(): Promise<CloudAuth>
  backend(): Backend
  /** Another one means another account. */
  revision(): string
  clock: Clock
}

/**
 * Both lists take the same steps: check the ids, ask for the backend, open the account, then read
 * through it. Ids are checked first, so a malformed one throws even when the backend isn't the
 * cloud and the answer would be an empty list.
 */
export class CloudSchedules {
  readonly #needs: CloudScheduleDependencies

  constructor(needs: CloudScheduleDependencies) {
    this.#needs = needs
  }

  /** One that can't be read is left out; answers that contradict each other fail the whole list. */
  async listCloudSchedules(agentId: string): Promise<CloudSchedule[]> {
    const path = schedulesPath(agentId)
    if (this.#needs.backend() !== 'cloud') return []
    const read = await this.#openAccount()
    // Kept across pages, so that an id which comes back on a later page is noticed too.
    const schedules = new Map<string, CloudSchedule>()
    let firstFailure: unknown
    let cursor: string | undefined
    for (let page = 0; page < MAX_PAGES; page++) {
      const query = new URLSearchParams({ limit: String(PAGE_LIMIT), ...(cursor && { after: cursor }) })
      const { has_next_page: hasNext, scheduled_messages: entries } = await read(`${path}?${query}`)
      if (typeof hasNext !== 'boolean' || !Array.isArray(entries) || entries.length > PAGE_LIMIT) {
        throw new Error('Ruror Oviva returned an invalid schedule list.')
      }
      for (const entry of entries) {
        const owner = recordOrNull(entry)?.agent_id
        // Has to stand before the `try`: toCloudSchedule throws the same message, but there it
        // would be caught and the entry merely left out, instead of failing the list.
        if (typeof owner === 'string' && owner !== agentId) throw new Error(ANOTHER_COMPANION)
        let schedule: CloudSchedule
        try {
          schedule = toCloudSchedule(entry, agentId, this.#needs.clock.now())
        } catch (failure) {
          firstFailure ??= failure
          console.warn(
            `[schedules] left out a Ruror Oviva schedule that could not be read: ${(failure as Error).message}`,
          )
          continue
        }
        if (schedules.has(schedule.id)) throw new Error('Ruror Oviva returned the same schedule twice.')
        schedules.set(schedule.id, schedule)
      }
      if (!hasNext) {
        // If nothing could be read, the first reason is reported; one readable schedule is enough
        // to keep the list. An account without entries gives an empty list.
        if (schedules.size === 0 && firstFailure) throw firstFailure
        return [...schedules.values()].sort(byName)
      }
      // The cursor is the id of the page's last raw entry, even if that one was left out. An
      // unchanged cursor would fetch the same page again, and an empty page has none to give, so
      // both fail.
      const last = recordOrNull(entries.at(-1))?.id
      if (typeof last !== 'string' || last === '' || last === cursor) {
        throw new Error('Ruror Oviva returned an invalid schedule cursor.')
      }
      cursor = last
    }
    throw new Error('Ruror Oviva returned too many schedule pages.')
  }

  async listCloudScheduleRuns(agentId: string, scheduleId: string): Promise<ScheduleRun[]> {
    const path = schedulesPath(agentId)
    // Encoding leaves these two as they are, and they would lead elsewhere.
    const id = requiredId(['.', '..'].includes(scheduleId) ? null : scheduleId)
    if (this.#needs.backend() !== 'cloud') return []
    const read = await this.#openAccount()
    const { history } = await read(`${path}/${encodeURIComponent(id)}/history?limit=${RUNS_LISTED}&offset=0`)
    if (!Array.isArray(history) || history.length > RUNS_LISTED) {
      throw new Error('Ruror Oviva returned invalid schedule history.')
    }
    // Unlike in the list of schedules, one unfit run fails the whole history, since toCloudRun's
    // throw isn't caught.
    return history.map(entry => toCloudRun(entry, id, this.#needs.clock.now()))
  }

  /** Reads in the account that is in use now, and fails once it isn't: nothing of one is shown for another. */
  async #openAccount(): Promise<(path: string) => Promise<Record<string, unknown>>> {
    const { backend, revision, clock } = this.#needs
    // Noted before the sign-in is awaited, so that a switch during that wait is noticed as well.
    const expected = revision()
    function assertSameAccount() {
      if (backend() === 'cloud' && revision() === expected) return
      throw new Error('The Letta connection changed while schedules were loading. Refresh to try again.')
    }
    const auth = await this.#needs.auth()
    assertSameAccount()
    return async path => {
      const answer = await request(auth, path, clock)
      assertSameAccount()
      // JSON that isn't an object becomes an empty one, so callers can destructure it and their
      // own checks refuse it.
      return recordOrNull(answer) ?? {}
    }
  }
}

function schedulesPath(agentId: string): string {
  // The id goes into the path unencoded; the pattern admits no slash, dot or percent sign that
  // could change where it leads.
  if (!/^agent-[A-Za-z0-9-]+$/.test(agentId)) throw new Error('Invalid companion id.')
  return `/v1/agents/${agentId}/schedule`
}

async function request(auth: CloudAuth, path: string, clock: Clock): Promise<unknown> {
  const init = { headers: { Accept: 'application/json' } }
  const { ok, status, text } = await callCloud(clock, REQUEST_TIMEOUT_MS, auth, path, init).catch(cause => {
    if (cause.name !== 'TimeoutError') throw unanswered(cause)
    throw new Error("Ruror Oviva didn't answer the schedule request in time.", { cause })
  })
  // A refusal may repeat what was sent.
  if (!ok) throw new Error(cloudError(status, text.replaceAll(auth.token, '…')))
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('Ruror Oviva returned invalid schedule data.')
  }
}

function cloudError(status: number, body: string): string {
  if (status === 401) return "Your Letta sign-in isn't working. Sign in again in Settings."
  if (status === 403) return "Ruror Oviva didn't allow these schedules to be read."
  if (status === 404 || status === 405) return 'This Letta server does not provide Cloud schedules.'
  // An empty detail counts as none because of `||`, and the status is reported instead.
  return detailOf(body) || `Ruror Oviva schedule request failed (${status}).`
}

/**
 * Refusals in JSON give `detail` before `message`, and a text over 300 characters is passed over
 * whole. A body that isn't JSON is used itself, cut to that length.
 */
function detailOf(body: string): string | null {
  try {
    const said = recordOrNull(JSON.parse(body))
    return boundedText(said?.detail, LONGEST_DETAIL) ?? boundedText(said?.message, LONGEST_DETAIL)
  } catch {
    return cutText(body, LONGEST_DETAIL)
  }
}
