// The tools as a model gets them. Connectors and mods describe theirs as they like, and a provider refuses the whole
// request for one description that it doesn't take.
import type { Tool } from '@earendil-works/pi-ai'
import type { ToolDescription } from '../model.ts'

type Schema = Record<string, unknown>

/** OpenAI and Anthropic take none of these at the top. The tool itself still checks what it is given. */
const NOT_AT_THE_TOP = ['oneOf', 'anyOf', 'allOf', 'enum', 'not']
const HOLD_SCHEMAS = ['items', 'prefixItems', 'additionalProperties', 'oneOf', 'anyOf', 'allOf']
const HOLD_NAMED_SCHEMAS = ['properties', '$defs', 'definitions']

/** By name: connectors come in the order in which they answered, and another order is nothing that a provider has cached. */
export function sentTools(tools: ToolDescription[]): Tool[] {
  return tools
    .toSorted((one, other) => (one.name < other.name ? -1 : 1))
    .map(({ name, description, parameters }) => ({ name, description, parameters: asOneRecord(parameters) }) as Tool)
}

function asOneRecord(parameters: Schema): Schema {
  const forms = [parameters.oneOf, parameters.anyOf, parameters.allOf, parameters].flat().filter(isSchema)
  const properties = Object.assign({}, ...forms.map(form => form.properties))
  const rest = Object.entries(parameters).filter(([key]) => !NOT_AT_THE_TOP.includes(key))
  return withItems({ ...Object.fromEntries(rest), type: 'object', properties }) as Schema
}

/** OpenAI and Gemini refuse a list that doesn't say what it holds. */
function withItems(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(withItems)
  if (!isSchema(schema)) return schema
  const mended = { ...schema }
  for (const key of HOLD_SCHEMAS) if (key in schema) mended[key] = withItems(schema[key])
  for (const key of HOLD_NAMED_SCHEMAS) {
    if (!isSchema(schema[key])) continue
    mended[key] = Object.fromEntries(Object.entries(schema[key]).map(([name, inner]) => [name, withItems(inner)]))
  }
  if ([schema.type].flat().includes('array')) mended.items ??= {}
  return mended
}

const isSchema = (value: unknown): value is Schema => typeof value === 'object' && value !== null
