// A provider's own words for a failure, taken out of whatever they were wrapped in.

const LONGEST = 400
const KEY_LIKE =
  /\b(?:sk|gsk|xai)[-_][\w*.-]{6,}[\w*]|\bAIza[\w-]{20,}|\beyJ[\w-]+\.[\w=+/-]+\.[\w-]*|(?<=\bBearer )[\w.~+/=-]{8,}/g

/** One line without JSON, markup or keys; empty when the text explains nothing. */
export function explanation(text: string, secrets: (string | undefined)[] = []): string {
  let said = wordsIn(text)
  for (const secret of secrets) if (secret && secret.length >= 4) said = said.replaceAll(secret, '[key]')
  said = said.replace(KEY_LIKE, '[key]').replace(/\s+/g, ' ').trim()
  return said.length > LONGEST ? `${said.slice(0, LONGEST).trimEnd()}…` : said
}

/** "<what happened>: <why>." */
export const sentence = (what: string, why: string) => (why ? `${what}: ${why}` : what).replace(/(?<![.!?…])$/, '.')

function wordsIn(value: unknown): string {
  if (typeof value === 'string') return wordsInText(value)
  if (Array.isArray(value)) return [...new Set(value.map(wordsIn))].filter(Boolean).join('; ')
  if (!value || typeof value !== 'object') return ''
  const { metadata, error, message, error_description, detail, loc, msg, code } = value as Record<string, unknown>
  if (typeof msg === 'string' && Array.isArray(loc)) return `${msg} (${loc.filter(step => step !== 'body').join('.')})`
  // OpenRouter says only "Provider returned error", and has the reason in `raw`.
  const raw = (metadata as { raw?: unknown } | null | undefined)?.raw
  const wrapped = typeof error === 'object' ? error : undefined
  return [raw, wrapped, error_description, message, detail, msg, error, code].map(wordsIn).find(Boolean) ?? ''
}

const before = (text: string, end: number) => text.slice(0, end).replace(/(?<![\s:-])[\s:-]+$/, '')

function wordsInText(text: string): string {
  const page = text.search(/^\s*<|<(?:!doctype|html)\b/i)
  if (page >= 0) return [before(text, page), /<title>([^<]*)/i.exec(text)?.[1]].filter(Boolean).join(': ')
  const start = text.search(/(?:\[\s*)?\{\s*["}]/)
  if (start < 0) return text.replaceAll('[object Object]', '')
  const json = text.slice(start, Math.max(text.lastIndexOf('}'), text.lastIndexOf(']')) + 1)
  try {
    return wordsIn(JSON.parse(json)) || before(text, start)
  } catch {
    // Cut off, or no JSON after all.
    return /"message"\s*:\s*"((?:[^"\\]|\\.)*)/.exec(text)?.[1]?.replace(/\\(.)/g, '$1') ?? before(text, start)
  }
}
