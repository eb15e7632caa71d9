// What a model gives to a tool, held against what the tool takes. Nobody should be asked about a call that can't work, or
// be shown an argument that changes nothing.
import { isRecord, listOf } from '../../../ground/is-record.ts'
import { parseJson } from '../../../ground/parse-json.ts'
import type { Input, Tool } from './tool.ts'

interface Schema {
  properties?: Record<string, unknown>
  required?: string[]
  additionalProperties?: unknown
}

export interface KnownInput {
  input: Input
  /** For the model: what was left out. */
  note: string | null
}

/** No system opens a longer one, and it would take long to look where it leads. */
const LONGEST_PATH = 4096

interface Value {
  type?: unknown
  anyOf?: unknown
}

const typesOf = ({ type, anyOf }: Value): unknown[] => [type, ...(listOf(anyOf) as Value[]).map(typesOf)].flat()

/** Qwen is shown its earlier calls with these. */
const PYTHONS = new Map([
  ['True', 'true'],
  ['False', 'false'],
  ['None', 'null'],
])

/** Small models write a number or a whole list as text, and some of their ways to call have nothing else. */
function asTaken(value: unknown, schema: unknown): unknown {
  const types = typesOf((schema ?? {}) as Value)
  if (typeof value !== 'string' || types.includes('string')) return value
  const meant = parseJson(PYTHONS.get(value) ?? value)
  // As a number, a long id would become that of another.
  if (typeof meant === 'number' && Math.abs(meant) > Number.MAX_SAFE_INTEGER) return value
  const type = meant === null ? 'null' : Array.isArray(meant) ? 'array' : typeof meant
  return types.includes(type) || (types.includes('integer') && Number.isInteger(meant)) ? meant : value
}

/** Before a new paragraph, a heading or an entry of a list: elsewhere the two signs may be meant, as in `C:\notes` or "\n". */
const WRITTEN_BREAK = /^[^`]*?(?<!\\r)\\n(?:\\n[\p{L}*]|#+ |[-*+>] |\d+[.)] )/u

/** Some models escape the line breaks of a note twice, and all of it would be one line. */
function withLineBreaks(value: unknown): unknown {
  if (typeof value !== 'string' || value.includes('\n') || !WRITTEN_BREAK.test(value)) return value
  return value.replace(/\\(?:[nt"\\]|u[\da-fA-F]{4})/g, sign => JSON.parse(`"${sign}"`))
}

/** Some models write "\u0000fc" for an "ü". With that sign in it a note counts as no text, and no command can be run. */
function withLetters(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withLetters)
  if (isRecord(value)) return Object.fromEntries(Object.entries(value).map(([key, its]) => [key, withLetters(its)]))
  if (typeof value !== 'string') return value
  return value.replace(/\0([a-f][\da-f])?/gi, (_, code) => (code ? String.fromCharCode(Number.parseInt(code, 16)) : ''))
}

/** Fails when something is missing, with the names that the tool has for it. */
export function knownInput({ name, kind, leaves, parameters }: Tool, written: Input): KnownInput {
  const { properties, required = [], additionalProperties } = parameters as Schema
  if (!properties) return { input: written, note: null }
  // A program may have them within its one line.
  const isLetter = name === 'Write' && /\.(?:md|txt)$/i.test(String(written.file_path))
  const isForNotes = kind === 'memory' || leaves === 'text' || isLetter
  const given = Object.fromEntries(
    Object.entries(written).map(([argument, value]) => {
      const taken = withLetters(asTaken(value, properties[argument]))
      return [argument, isForNotes ? withLineBreaks(taken) : taken]
    }),
  )
  // Tools of somebody else may take more than they say, and complain for themselves.
  if (kind === 'client' && additionalProperties !== false) return { input: given, note: null }
  const names = Object.keys(given)
  const unknown = names.filter(argument => !Object.hasOwn(properties, argument))
  const missing = required.filter(argument => given[argument] === undefined || given[argument] === null)
  const takes = `${name} takes ${listed(Object.keys(properties))}.`
  // What is left out of a note's change may be the new text itself: an empty one beside it would take out the old.
  if (leaves === 'text' ? missing.length + unknown.length > 0 : missing.length > 0 && kind !== 'client') {
    const wanted = missing.length > 0 ? [`The argument ${listed(missing)} is missing.`] : []
    const instead = unknown.length > 0 ? [`There is no argument ${listed(unknown)}.`] : []
    throw new Error([...wanted, ...instead, takes].join(' '))
  }
  for (const argument of ['file_path', 'path', 'media']) {
    if (String(given[argument] ?? '').length > LONGEST_PATH) throw new Error(`No “${argument}” can be as long as that.`)
  }
  if (unknown.length === 0) return { input: given, note: null }
  const input = Object.fromEntries(Object.entries(given).filter(([argument]) => Object.hasOwn(properties, argument)))
  return { input, note: `(${listed(unknown)} was left out: ${takes})` }
}

const listed = (names: string[]) => names.map(name => `“${name.slice(0, 40)}”`).join(', ')
