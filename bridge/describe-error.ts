import { parseJson } from '../ground/parse-json.ts'

const DEEPEST = 8

/**
 * The most specific sentence in a failure. Services wrap their own JSON body in a status line, often several times;
 * the person should read what the innermost says.
 */
export function describeError(error: unknown): string {
  const message = textOf(error).trim()
  return innermost(message, 0) || message || 'Something went wrong.'
}

function textOf(error: unknown): string {
  if (error === undefined || error === null) return ''
  try {
    return String(error instanceof Error ? error.message : error)
  } catch {
    return ''
  }
}

function innermost(value: unknown, depth: number): string {
  if (depth > DEEPEST) return ''
  if (typeof value === 'string') {
    const text = value.trim()
    const body = readJson(text)
    return body === undefined ? text : innermost(body, depth + 1)
  }
  if (typeof value !== 'object' || value === null) return ''
  const field = ['error', 'detail', 'message'].find(name => name in value)
  return field ? innermost((value as Record<string, unknown>)[field], depth + 1) : ''
}

/** The JSON that begins at the first brace or bracket and runs to the end. */
function readJson(text: string): unknown {
  const start = text.search(/[{[]/)
  return start < 0 ? undefined : parseJson(text.slice(start))
}
