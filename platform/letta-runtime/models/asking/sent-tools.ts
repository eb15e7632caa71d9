// The tools as a model gets them. Connectors and mods describe theirs as they like, and a provider refuses the whole
// request for one description that it doesn't take.
import type { Tool } from '@earendil-works/pi-ai'
import type { ToolDescription } from '../model.ts'

type Schema = Record<string, unknown>

/** OpenAI and Anthropic take none of these at the top. The tool itself still checks what it is given. */
const NOT_AT_THE_TOP = ['oneOf', 'anyOf', 'allOf', 'enum', 'not']
const HOLD_SCHEMAS = ['items', 'prefixItems', 'additionalProperties', 'oneOf', 'anyOf', 'allOf']
const HOLD_NAMED_SCHEMAS = ['properties', '$defs', 'definitions']

/**
 * By name: connectors come in the order in which they answered, and another order is nothing that a provider has cached.
 * `isPlain`: in words that every server takes.
 */
export function sentTools(tools: ToolDescription[], isPlain = false): Tool[] {
  return tools
    .toSorted((one, other) => (one.name < other.name ? -1 : 1))
    .map(({ name, description, parameters }) => {
      const whole = asOneRecord(parameters)
      return { name, description, parameters: isPlain ? inPlainWords(whole, whole) : whole } as Tool
    })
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

/** Descriptions may hold themselves. */
const DEEPEST = 8

/** What it leaves out, such as a pattern, the tool itself still minds. */
function inPlainWords(schema: unknown, whole: Schema, depth = 0): Schema {
  if (!isSchema(schema) || depth > DEEPEST) return { type: 'string' }
  const { $ref, anyOf, oneOf, allOf, properties, items, required, description, enum: choices } = schema
  const inner = (other: unknown) => inPlainWords(other, whole, depth + 1)
  const said = typeof description === 'string' ? { description } : {}
  const named = typeof $ref === 'string' ? $ref.split('/').slice(1).reduce(stepInto, whole) : undefined
  const forms = [named, anyOf, oneOf, allOf].flat().filter(isSchema)
  const form = forms.find(({ type }) => type !== 'null')
  if (form) return { ...inner(form), ...said }
  const usual = properties ? 'object' : items ? 'array' : 'string'
  const type = [schema.type].flat().find(type => typeof type === 'string' && type !== 'null') ?? usual
  if (type === 'array') return { type, ...said, items: inner(items) }
  if (type === 'object') {
    const fields = Object.entries(properties ?? {}).map(([name, field]) => [name, inner(field)])
    return { type, ...said, properties: Object.fromEntries(fields), ...(Array.isArray(required) && { required }) }
  }
  const areWords = type === 'string' && Array.isArray(choices) && choices.every(choice => typeof choice === 'string')
  return { type, ...said, ...(areWords && { enum: choices }) }
}

const stepInto = (schema: unknown, name: string) => (isSchema(schema) ? schema[name] : undefined)

const isSchema = (value: unknown): value is Schema => typeof value === 'object' && value !== null
