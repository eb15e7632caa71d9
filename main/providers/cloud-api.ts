// Calls to the REST interface of the person's account on Ruror Oviva.

import { isRecord } from '../../ground/is-record.ts'
import { parseJson } from '../../ground/parse-json.ts'
import type { CloudAuth } from '../settings/sign-in/letta-sign-in.ts'
import type { Clock } from '../system/clock.ts'
import { withTimeLimit } from '../system/time-limit.ts'

const LIMIT_MS = 30_000
const LONGEST_DETAIL = 300

/** The account's address and a token that can be used now. */
export type CloudAccess = () => Promise<CloudAuth>

/** A call with a limit over the whole exchange; gives whatever was answered. */
export function callCloud(
  clock: Clock,
  limitMs: number,
  { baseUrl, token }: CloudAuth,
  path: string,
  init?: RequestInit & { headers?: Record<string, string> },
) {
  return withTimeLimit(clock, limitMs, async signal => {
    const headers = {
      ...init?.headers,
      Authorization: `Bearer ${token}`,
      ...(init?.body != null && { 'Content-Type': 'application/json' }),
    }
    const response = await fetch(`${baseUrl}${path}`, { ...init, headers, signal })
    return { ok: response.ok, status: response.status, text: await response.text() }
  })
}

/** A call that got no answer, in the person's words. */
export const unanswered = (error: Error) =>
  new Error(
    error.name === 'TimeoutError'
      ? "Ruror Oviva didn't answer in time. Try again in a moment."
      : "Tallowmere couldn't reach Ruror Oviva. Check your internet connection and try again.",
    { cause: error },
  )

/** Gives the answer's JSON value, or fails with a sentence for the person. */
export type CallAccount = (method: string, path: string, body?: Record<string, string>) => Promise<unknown>

/** Opened once for each task, so that all of it happens in one account, whatever is chosen in the settings meanwhile. */
export type OpenAccount = () => Promise<CallAccount>

export const accountOpener =
  (access: CloudAccess, clock: Clock): OpenAccount =>
  async () => {
    const auth = await access()
    return (method, path, body) => callInWords(clock, auth, method, path, body)
  }

async function callInWords(
  clock: Clock,
  auth: CloudAuth,
  method: string,
  path: string,
  body?: Record<string, string>,
): Promise<unknown> {
  const init = { method, ...(body && { body: JSON.stringify(body) }) }
  const { ok, status, text } = await callCloud(clock, LIMIT_MS, auth, path, init).catch(error => {
    throw unanswered(error)
  })
  // A refusal may repeat what was sent.
  if (!ok) throw new Error(providerError(status, body?.api_key ? text.replaceAll(body.api_key, '…') : text))
  if (text === '') return {}
  try {
    return JSON.parse(text)
  } catch (error) {
    throw new Error("Ruror Oviva's answer couldn't be read. Try again in a moment.", { cause: error })
  }
}

export function providerError(status: number, text: string): string {
  const detail = detailOf(text)
  if (/provider request failed \(40[13]\)|incorrect api key|invalid api key|invalid x-api-key/i.test(detail)) {
    return 'That key was rejected. Check it and try again.'
  }
  if (status === 401) return "Your Letta sign-in isn't working. Sign in again in Settings."
  if (status === 403) return "Ruror Oviva didn't allow this. Try signing in again."
  if (!detail) return `Ruror Oviva error (${status}).`
  return detail.length > LONGEST_DETAIL ? `${detail.slice(0, LONGEST_DETAIL)}…` : detail
}

function detailOf(text: string): string {
  const body = parseJson(text)
  return isRecord(body) && typeof body.detail === 'string' ? body.detail : text
}

/** An id that came from outside, as one part of a path. These are the ones that encoding would let lead elsewhere. */
export function pathSegment(id: string): string {
  if (['', '.', '..'].includes(id)) {
    throw new Error("Ruror Oviva gave this provider a name that can't be used, so nothing was changed.")
  }
  return encodeURIComponent(id)
}
