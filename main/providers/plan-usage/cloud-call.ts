// One question about the plan to the person's account, and its failures in words.

import { isRecord } from '../../../ground/is-record.ts'
import { parseJson } from '../../../ground/parse-json.ts'
import type { CloudAuth } from '../../settings/sign-in/letta-sign-in.ts'
import type { Clock } from '../../system/clock.ts'
import { withTimeLimit } from '../../system/time-limit.ts'
import { foreignWords } from '../../system/without-secrets.ts'
import { providerError } from '../cloud-api.ts'
import { numberUnder, textUnder } from './cloud-answers.ts'
import { failed, got, type Read } from './usage-wire.ts'

/**
 * The limit spans headers and body together, because exchange reads the whole text before
 * withTimeLimit gets its result.
 */
const REQUEST_TIMEOUT_MS = 20_000

export type Subject = 'usage' | 'resets'

export interface PlanCall {
  subject: Subject
  /** With its query. */
  path: string
  /** With one the call is a POST. */
  body?: Record<string, string>
}

/**
 * Turns whatever happens into a Read, so callers look at error and need no catch. The status is
 * judged before the JSON, so a failed call with an HTML page is still explained by its status. An
 * answer of "<html>" is told as invalid JSON, while "[]" parses but isn't a record and gets the
 * other wording.
 */
export async function callAboutPlan(
  clock: Clock,
  auth: CloudAuth,
  call: PlanCall,
): Promise<Read<Record<string, unknown>>> {
  try {
    const { response, text } = await withTimeLimit(clock, REQUEST_TIMEOUT_MS, signal => exchange(auth, call, signal))
    if (!response.ok) return cloudFailure(response, text, call.subject, auth.token)
    const answer = parseJson(text)
    if (isRecord(answer)) return got(answer)
    return failed(
      'bad_response',
      answer === undefined
        ? 'Ruror Oviva answered the ChatGPT usage request with invalid JSON.'
        : "Ruror Oviva answered the ChatGPT usage request with something that wasn't a reading.",
    )
  } catch (error) {
    return failed('network_error', unreached(error as Error, auth.token))
  }
}

/**
 * The presence of a body picks the method: with one the call is a POST with a JSON content type,
 * without one a plain GET.
 */
async function exchange({ baseUrl, token }: CloudAuth, { path, body }: PlanCall, signal: AbortSignal) {
  const headers = { Authorization: `Bearer ${token}`, Accept: 'application/json' }
  const init = body
    ? { method: 'POST', headers: { ...headers, 'Content-Type': 'application/json' }, body: JSON.stringify(body) }
    : { headers }
  const response = await fetch(`${baseUrl}${path}`, { ...init, signal })
  // Of an answer that breaks off, the status still says something.
  const text = await response.text().catch(() => '')
  // An abort during the body read also ends up in the catch above as an empty text. Without this
  // throw, exchange would return that text as if the cloud had sent it.
  signal.throwIfAborted()
  return { response, text }
}

function unreached({ name, message }: Error, token: string): string {
  if (name === 'TimeoutError') return "Ruror Oviva didn't answer the ChatGPT usage request in time."
  // "fetch failed" is the general message of Node's fetch and tells the person nothing, so it gets
  // the fixed sentence, as an empty message does.
  return message && message !== 'fetch failed'
    ? foreignWords(message, [token])
    : "Tallowmere couldn't reach Ruror Oviva."
}

function cloudFailure({ status, headers }: Response, text: string, subject: Subject, token: string) {
  const body = parseJson(text)
  // The first of the three keys with words in it wins, so a blank detail doesn't hide a useful
  // error. If none has any, said is undefined and each case below falls back to its own sentence.
  const said = ['message', 'detail', 'error'].map(key => textUnder(body, key)).find(Boolean)
  const detail = said && foreignWords(said, [token])
  switch (status) {
    case 401:
      return failed(
        'unauthorized',
        `Your Letta sign-in isn't working, so ChatGPT ${subject} couldn't be read. Sign in again in Settings.`,
      )
    case 403:
      return failed('forbidden', detail ?? `ChatGPT ${subject} aren't available for this Ruror Oviva account.`)
    case 404:
      return failed('not_connected', detail ?? 'Ruror Oviva has no ChatGPT plan connected to this account.')
    case 429:
      return failed(
        'rate_limited',
        detail ?? `ChatGPT ${subject} are rate limited. Try again later.`,
        advisedWait(body, headers),
      )
    case 400:
      return failed('bad_request', detail ?? `Ruror Oviva rejected the ChatGPT ${subject} request.`)
    default:
      // Here the detail or else the raw text is used, since a server error may not be JSON at all.
      // The token is taken out before the text goes on to be worded.
      return failed('network_error', providerError(status, foreignWords(textUnder(body, 'detail') ?? text, [token])))
  }
}

/**
 * Returns milliseconds, or null when no usable wait was given. The body's own figure goes before
 * the header, which counts in seconds: a retry-after of "30" becomes 30,000. Negative figures are
 * passed over.
 */
function advisedWait(body: unknown, headers: Headers): number | null {
  const ms = numberUnder(body, 'retry_after_ms', 'retryAfterMs')
  if (ms !== null && ms >= 0) return ms
  // Headers yields its names in lower case, so this one key matches however the server wrote it.
  const seconds = numberUnder(Object.fromEntries(headers), 'retry-after')
  return seconds !== null && seconds >= 0 ? seconds * 1000 : null
}
