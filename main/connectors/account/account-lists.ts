// The lists of the person's account on Ruror Oviva. One counts only when it has proved to be complete.

import { isRecord } from '../../../ground/is-record.ts'
import { messageOf } from '../../../ground/message-of.ts'
import { callCloud, pathSegment, unanswered } from '../../providers/cloud-api.ts'
import type { CloudAuth } from '../../settings/sign-in/letta-sign-in.ts'
import type { Clock } from '../../system/clock.ts'
import { redactCloudError } from '../../system/without-secrets.ts'

const CALL_LIMIT_MS = 30_000
const PAGE_SIZE = 200
/**
 * The empty page that proves the end is one of the twenty, so at 200 a page at most 3,800 tools
 * can be listed completely.
 */
const MOST_PAGES = 20

export type AccountRecord = Record<string, unknown> & { id: string }

/** The tools, or why they aren't known. */
export type ToolList = { tools: AccountRecord[]; error?: undefined } | { tools?: undefined; error: string }

export type Cloud = (method: 'GET' | 'PATCH', path: string) => Promise<unknown>

/**
 * Turns an unanswered call, a refusing status and unreadable JSON into errors. The token is
 * removed from the texts of the latter two, since the service may repeat it.
 */
export const cloudCalls =
  (clock: Clock, auth: CloudAuth): Cloud =>
  async (method, path) => {
    const { ok, status, text } = await callCloud(clock, CALL_LIMIT_MS, auth, path, { method }).catch(error => {
      throw unanswered(error)
    })
    if (!ok) throw new Error(`Ruror Oviva said ${status}: ${redactCloudError(text, [auth.token])}`)
    try {
      // An empty body becomes an empty object, which suits a change without an answer; the lists
      // still reject it, as it isn't an array.
      return text === '' ? {} : JSON.parse(text)
    } catch (error) {
      // The parser quotes what it couldn't read.
      throw new Error(redactCloudError(messageOf(error), [auth.token]))
    }
  }

/**
 * One item without a usable id rejects the whole list, because ids serve as cursors and keys. An
 * empty array passes, and `attached` needs that to find the end.
 */
const isRecordList = (answer: unknown): answer is AccountRecord[] =>
  Array.isArray(answer) && answer.every(item => isRecord(item) && typeof item.id === 'string' && item.id.trim() !== '')

export class AccountLists {
  readonly #cloud: Cloud
  readonly #isCurrent: () => boolean

  /** `isCurrent` tells whether anybody still waits for this listing. */
  constructor(cloud: Cloud, isCurrent: () => boolean) {
    this.#cloud = cloud
    this.#isCurrent = isCurrent
  }

  async servers(): Promise<AccountRecord[]> {
    // Unlike the two tool lists, a failure here is thrown: without servers there is nothing to
    // show.
    const answer = await this.#cloud('GET', '/v1/mcp-servers/')
    if (!isRecordList(answer)) throw new Error("Ruror Oviva's list of tool servers couldn't be read.")
    return answer
  }

  catalog(serverId: string): Promise<ToolList> {
    return orUnavailable(() => this.#tools(`/v1/mcp-servers/${pathSegment(serverId)}/tools`))
  }

  /** The service may cut a page short, so only an empty one ends the list. */
  attached(agentId: string): Promise<ToolList> {
    return orUnavailable(async () => {
      // Keyed by id, so pages that overlap don't count a tool twice.
      const tools = new Map<string, AccountRecord>()
      const cursors = new Set<string>()
      let after = ''
      for (let pages = 0; pages < MOST_PAGES; pages++) {
        const page = await this.#tools(`/v1/agents/${pathSegment(agentId)}/tools?limit=${PAGE_SIZE}${after}`)
        // undefined only for an empty page, which ends the list. Pages [1], [2], [3] and [] give
        // three tools after four calls.
        const cursor = page.at(-1)?.id
        if (cursor === undefined) return [...tools.values()]
        // Either sign means no progress: a cursor seen before would ask for the same page again,
        // and a page of known tools adds nothing.
        if (cursors.has(cursor) || page.every(({ id }) => tools.has(id))) {
          throw new Error('The attachment list did not advance. Please retry.')
        }
        for (const tool of page) tools.set(tool.id, tool)
        cursors.add(cursor)
        after = `&after=${encodeURIComponent(cursor)}`
      }
      throw new Error('The attachment list exceeded the bounded discovery limit; completeness could not be verified.')
    })
  }

  async #tools(path: string): Promise<AccountRecord[]> {
    // Asked before each call, so an overtaken listing stops at its next page. An answer already
    // under way isn't checked here; the caller has to do that at the end.
    if (!this.#isCurrent()) throw new Error('Discovery changed.')
    const answer = await this.#cloud('GET', path)
    if (!isRecordList(answer)) throw new Error('The tool list was not a valid catalog.')
    return answer
  }
}

/**
 * Makes the failure a value, so one unreadable catalog doesn't reject the Promise.all that gathers
 * them.
 */
async function orUnavailable(read: () => Promise<AccountRecord[]>): Promise<ToolList> {
  try {
    return { tools: await read() }
  } catch (error) {
    return { error: messageOf(error) }
  }
}
