// What a provider's refusal means: something to leave out next time, a chat that is too long, or a failure.
import type { AssistantMessage } from '@earendil-works/pi-ai'
import { isContextOverflow } from '@earendil-works/pi-ai/utils/overflow'
import { asksForKey, type Endpoint } from '../connections/endpoint.ts'
import type { Lessons } from '../listing/model-facts.ts'
import { ModelFailure, TooLong } from '../model.ts'
import { explanation, sentence } from './explanation.ts'

export interface Refusal {
  /** Absent when it came in the middle of an answer. */
  status?: number
  body: string
  retryAfter?: number | undefined
}

/** Of the refused request. */
export interface Sent {
  api: string
  hasTools: boolean
  hasPictures: boolean
  /** The optional fields that it had. */
  fields: string[]
}

export const READABLE_REASONING = 'reasoning.summary'

const NO_TOOLS =
  /not support (?:tool|function)|(?:tool|function)[ _-]?(?:s|use|calling|calls|choice)\W* (?:is |are )?(?:currently )?(?:not |un)(?:supported|enabled)|support tool use|tool choice requires|tools param requires/i
const TOO_MANY_TOOLS =
  /\btools\W{1,5}(?:array too long.{0,60}maximum length|maximum number of items is) (\d+)|\bmaximum of (\d+) (?:tools|functions)/i
/** The last number is what it takes. */
const TOO_MANY_PICTURES = /too (?:many|much) (?:images|media)\b.{0,100}?(\d+)\D*$|at most (\d+) image|single image per/i
/** Anthropic takes none above 2,000 pixels once there are more than 20, as with the screenshots of a few days. */
const MANY_PICTURES = /many-image requests/i
/** Of a tool's arguments: a pattern, a length or a kind that it doesn't know, or one that its template misses. */
const BAD_TOOL =
  /schema|grammar|jinja template(?!.*call ids?)|function_declarations|\btools?\b\S{0,30}\b(?:function|parameters)/i
const NO_PICTURES =
  /image_url is only supported|not support (?:image|vision|multimodal)|(?:image|vision)(?:s| inputs?)? (?:is |are )?not (?:supported|enabled)|support image input|not a multimodal|unknown variant `image_url`|missing data required for image|content.{0,3} must be a string/i
const NO_SUCH_FIELD =
  /extra.(?:inputs|forbidden)|unknown|unrecogni[sz]ed|unsupported|not (?:support|permitted|allowed|enabled)/i

/** How the same question may be put so that it is taken; undefined when the refusal is about something else. */
export function lessonIn({ status, body }: Refusal, sent: Sent, known: Lessons): Lessons | undefined {
  if (status === 401 || status === 429) return undefined
  const said = explanation(body)
  if (!known.api && sent.api === 'openai-completions' && said.includes('v1/responses')) {
    return { api: 'openai-responses' }
  }
  if (sent.hasTools && NO_TOOLS.test(said)) return { tools: false }
  const mostTools = sent.hasTools && numberIn(said, TOO_MANY_TOOLS)
  if (mostTools && mostTools !== known.mostTools) return { mostTools }
  if (sent.hasTools && !known.plainTools && BAD_TOOL.test(said) && !BAD_CALL.test(body)) return { plainTools: true }
  const mostPictures = mostPicturesIn(said)
  // A gateway may name a request's id last, which is another each time.
  if (sent.hasPictures && mostPictures < (known.mostPictures ?? Infinity)) return { mostPictures }
  if (sent.hasPictures && NO_PICTURES.test(said)) return { pictures: false }
  // An address that stands in for OpenAI may have the older interface alone.
  const isNoSuchPath = [404, 405, 501].includes(status ?? 0) && !/model|item/i.test(said)
  if (!known.api && sent.api === 'openai-responses' && isNoSuchPath) {
    return { api: 'openai-completions' }
  }
  if (sent.fields.includes(READABLE_REASONING) && /reasoning.summar/i.test(body)) {
    return { without: [...(known.without ?? []), READABLE_REASONING] }
  }
  const text = said.replace(/think value|support thinking/, 'support reasoning_effort')
  const named = NO_SUCH_FIELD.test(text) ? sent.fields.filter(field => new RegExp(`\\b${field}\\b`).test(text)) : []
  return named.length > 0 ? { without: [...(known.without ?? []), ...named] } : undefined
}

function mostPicturesIn(said: string): number {
  if (MANY_PICTURES.test(said)) return 20
  return TOO_MANY_PICTURES.test(said) ? (numberIn(said, TOO_MANY_PICTURES) ?? 1) : Infinity
}

/**
 * Reasoning that was sealed under another key, or for another beginning of the chat; or ids of calls, for which some
 * templates have a form that their own server doesn't know.
 */
export const refusesReasoning = ({ status, body }: Refusal) =>
  (status === 400 || status === 404 || status === 500) &&
  /call ids? (?:should|must|has to)|encrypted.content|signature|id 'rs_|'reasoning' item|of type 'reasoning'/i.test(
    body,
  )

/** One picture is too large or can't be read; it would be in every request from now on. */
export const refusesPicture = ({ status, body }: Refusal, sent: Sent) =>
  (status === 400 || status === 422 || status === 500) && sent.hasPictures && /image/i.test(body)

const TOO_LONG =
  /exceed_context_size|context (?:the )?overflows|exceeds? (?:the )?context|context size has been exceeded|>= n_ctx|payload size exceeds/i
/** More than the key may use in a whole minute, so that no waiting helps; OpenAI says it with 429, Groq with 413. */
const MORE_THAN_A_MINUTE = /request too large for .{1,300} per min.{0,300}?limit ([\d,]+)/i
/** Anthropic says the same of a minute that is used up, and of a request that no minute has room for. */
const USED_UP_OR_MORE = /rate limit.{0,100}? of ([\d,]+) input tokens per minute/i
const SIZE = [
  MORE_THAN_A_MINUTE,
  USED_UP_OR_MORE,
  /"n_ctx"\s*:\s*(\d+)|n_ctx:? (\d+)/,
  /> ([\d,]+) maximum|with ([\d,]+) maximum|context limit: .{0,300} > ([\d,]+)/,
  /(?:context (?:length|size|window)|prompt length|input length|tokens allowed|token limit|limit of) ?(?:is|of|:)? ?(?:only )?\(?([\d,]{4,})(?! tokens? over)/i,
]
const NEEDED =
  /"n_prompt_tokens"\s*:\s*(\d+)|(?:too long:|resulted in|requested(?: about)?|contains|prompt has|token count|keep the first|n_keep:) \(?([\d,]{4,})/i

function numberIn(text: string, pattern: RegExp): number | undefined {
  const found = pattern.exec(text)?.slice(1).find(Boolean)
  return found ? Number(found.replaceAll(',', '')) : undefined
}

const LOADING = /\bloading (?:the )?model|model .{0,80}\b(?:is|still) .{0,20}loading|model (?:was |has been )?unloaded/i
/** "Error loading model: out of memory" is no matter of time. */
const LOADING_FAILED = /\b(?:error|fail|unable|memory|corrupt)/i
/** On a server at home neither more time nor another try makes room. */
const NO_MEMORY =
  /requires more (?:system )?memory|out of memory|unable to allocate|cannot be allocated|insufficient (?:system )?(?:resources|memory)/i
/** It is started anew with the next question. */
const CRASHED = /unloaded or crashed|model (?:has )?crashed|runner (?:process|has unexpectedly stopped)/i
/** What the model wrote can't be read as a call; the next time it mostly can. */
const BAD_CALL = /tool_use_failed|failed to (?:call a function|parse (?:the )?tool call)|parsing (?:the )?tool call/i
const NO_CREDIT =
  /insufficient_quota|usage_limit_reached|reached your (?:\w+ ){1,3}usage limit|key limit exceeded|usage_not_included|credit balance|insufficient (?:balance|credits)/i
/** Its list of models comes without a key, so a missing sign-in first shows when the model is asked. */
const NOT_SIGNED_IN =
  'Ollama passes this model on to its own service, and isn’t signed in there. Run “ollama signin” in a terminal, then try again.'
/** In ms. Whoever waits longer wants to know it now: some limits are for a day. */
const LONGEST_WAIT = 120_000
const PASSES =
  /overload|rate.?limit|time.?out|timed out|server.error|api_error|unavailable|try again|network_error|"code":"?(?:408|429|5\d\d)\b/i

/** `asked`: how much the request was, in tokens. */
export function failureOf(refusal: Refusal, endpoint: Endpoint, key: string | undefined, asked = 0): ModelFailure {
  const { title, vendor } = endpoint
  const { status, body, retryAfter = waitNamedIn(body) } = refusal
  // Anthropic only names a model that it has no more.
  const said = explanation(body, [key]).replace(/^model: (\S+)$/, 'it has no model “$1”. Choose another')
  if (isTooLong(refusal, asked)) {
    // "input length 9000 exceeds" gives the length of the request, which must not be taken for the model's size.
    const text = body.replace(/input length \(?[\d,]+\)? exceeds/i, '')
    const size = SIZE.map(pattern => numberIn(text, pattern)).find(Boolean)
    const told = { why: said, size, needed: numberIn(body, NEEDED) }
    return new TooLong(sentence(`${title} refused the chat as too long`, said), told)
  }
  if (status === 402 || NO_CREDIT.test(body)) {
    const resetsAt = numberIn(body, /"resets_at"\s*:\s*(\d+)/)
    const form = { dateStyle: 'medium', timeStyle: 'short' } as const
    const until = resetsAt ? ` until ${new Date(resetsAt * 1_000).toLocaleString('en-GB', form)}` : ''
    return new ModelFailure(sentence(`${title} has no credit or usage left for you${until}`, said))
  }
  if (LOADING.test(said) && !LOADING_FAILED.test(said)) {
    return new ModelFailure(`${title} was still loading the model.`, { retryable: true, isLoading: true })
  }
  const isFull = vendor === undefined && NO_MEMORY.test(said)
  const isPassing = !isFull && (CRASHED.test(said) || BAD_CALL.test(body))
  const isSoon = !((retryAfter ?? 0) > LONGEST_WAIT)
  if (status === undefined) {
    return new ModelFailure(sentence(`${title} could not finish its answer`, said), {
      retryable: isSoon && (isPassing || (!isFull && PASSES.test(body))),
      retryAfter,
    })
  }
  if (status === 401 && !key) return new ModelFailure(endpoint.name === 'ollama' ? NOT_SIGNED_IN : asksForKey(endpoint))
  if (status === 401) {
    const what =
      vendor === 'openai-codex'
        ? 'no longer takes the sign-in, so disconnect it in the settings and sign in again'
        : 'refused the key'
    return new ModelFailure(sentence(`${title} ${what}`, said))
  }
  const retryable = isSoon && (isPassing || (!isFull && (status === 408 || status === 429 || status >= 500)))
  const what = status === 429 ? 'asks to slow down' : status >= 500 ? 'failed' : 'refused the request'
  return new ModelFailure(sentence(`${title} ${what}${said ? '' : ` (status ${status})`}`, said), {
    retryable,
    retryAfter,
    isOfQuestion: [400, 403, 422].includes(status),
  })
}

/** In ms. Gemini has no header for it, and neither has a refusal in the middle of an answer. */
function waitNamedIn(body: string): number | undefined {
  const [, hours = 0, minutes = 0, seconds] =
    /(?:retry|try again) in (?:(\d+)h)?(?:(\d+)m)?([\d.]+)s\b/i.exec(body) ?? []
  return Math.ceil((Number(hours) * 3_600 + Number(minutes) * 60 + Number(seconds)) * 1_000) || undefined
}

function isTooLong({ status, body }: Refusal, asked: number): boolean {
  const aMinute = numberIn(body, USED_UP_OR_MORE) ?? Infinity
  if (MORE_THAN_A_MINUTE.test(body) || asked > aMinute) return true
  if (status === 429) return false
  const failed = { stopReason: 'error', errorMessage: `${status ?? ''} ${body}`.trim() } as AssistantMessage
  return isContextOverflow(failed) || TOO_LONG.test(body)
}
