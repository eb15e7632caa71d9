// What a model gives to a tool, held against what the tool takes. Nobody should be asked about a call that can't work, or
// be shown an argument that changes nothing.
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

/** Fails when something is missing, with the names that the tool has for it. */
export function knownInput({ name, kind, parameters }: Tool, given: Input): KnownInput {
  const { properties, required = [], additionalProperties } = parameters as Schema
  // Tools of somebody else may take more than they say, and complain for themselves.
  if (!properties || (kind === 'client' && additionalProperties !== false)) return { input: given, note: null }
  const names = Object.keys(given)
  const unknown = names.filter(argument => !Object.hasOwn(properties, argument))
  const missing = required.filter(argument => given[argument] === undefined || given[argument] === null)
  const takes = `${name} takes ${listed(Object.keys(properties))}.`
  if (missing.length > 0 && kind !== 'client') {
    const instead = unknown.length > 0 ? ` There is none named ${listed(unknown)}.` : ''
    throw new Error(`The argument ${listed(missing)} is missing.${instead} ${takes}`)
  }
  for (const argument of ['file_path', 'path', 'media']) {
    if (String(given[argument] ?? '').length > LONGEST_PATH) throw new Error(`No “${argument}” can be as long as that.`)
  }
  if (unknown.length === 0) return { input: given, note: null }
  const input = Object.fromEntries(Object.entries(given).filter(([argument]) => Object.hasOwn(properties, argument)))
  return { input, note: `(${listed(unknown)} was left out: ${takes})` }
}

const listed = (names: string[]) => names.map(name => `“${name.slice(0, 40)}”`).join(', ')
