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
      return { name, description, parameters: isPlain ? inPlainWords(parameters) : asOneRecord(parameters) } as Tool
    })
}

/** A tool whose definitions are written out where they are named may become so many times as long, so that all still fit. */
const LONGER = 2

interface Whole {
  schema: Schema
  /** How many definitions are written out within one another. */
  depth: number
}

/** The arguments of a tool in words that every server takes. What it leaves out, such as a pattern, the tool still minds. */
export function inPlainWords(parameters: Schema): Schema {
  const schema = asOneRecord(parameters)
  const to = (depth: number) => ({ properties: {}, ...plain(schema, { schema, depth }, [schema]) })
  const most = LONGER * JSON.stringify(schema).length
  // Definitions that hold one another have no end of ways through them.
  for (let depth = 1, written = to(depth); ; depth++) {
    const deeper = to(depth + 1)
    const length = JSON.stringify(deeper).length
    if (length > most || length === JSON.stringify(written).length) return written
    written = deeper
  }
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

/** `within`: what of the `whole` it is part of, since a description may hold itself. */
function plain(schema: unknown, whole: Whole, within: unknown[]): Schema {
  if (!isSchema(schema)) return { type: 'string' }
  const { $ref, anyOf, oneOf, allOf, ...own } = schema
  const { properties, items, required, description, enum: choices = 'const' in own ? [own.const] : undefined } = own
  const inner = (other: unknown) => plain(other, whole, within)
  const said = typeof description === 'string' ? { description } : {}
  if (typeof $ref === 'string') {
    const named = $ref.split('/').slice(1).reduce(stepInto, whole.schema)
    const isEnd = within.includes(named) || within.length > whole.depth
    return { ...(isEnd ? { type: 'object' } : plain(named, whole, [...within, named])), ...said }
  }
  const forms = [anyOf, oneOf, allOf].flat().filter(form => isSchema(form) && form.type !== 'null')
  if (forms.length > 0) return { ...forms.map(form => inner({ ...own, ...(form as Schema) })).reduce(either), ...said }
  const usual = properties ? 'object' : items ? 'array' : typeof [choices].flat()[0] === 'number' ? 'number' : 'string'
  const type = [own.type].flat().find(type => typeof type === 'string' && type !== 'null') ?? usual
  if (type === 'array') return { type, ...said, items: inner(items) }
  if (type === 'object') {
    const fields = Object.entries(properties ?? {}).map(([name, field]) => [name, inner(field)])
    // Without any it may hold whatever there is; an empty list would mean that it stays empty.
    if (fields.length === 0) return { type, ...said }
    return { type, ...said, properties: Object.fromEntries(fields), ...(Array.isArray(required) && { required }) }
  }
  const areWords = type === 'string' && Array.isArray(choices) && choices.every(choice => typeof choice === 'string')
  return { type, ...said, ...(areWords && { enum: choices }) }
}

/** What has one form or the other: of records the fields of both. */
function either(one: Schema, other: Schema): Schema {
  if (one.type !== other.type) return one
  const { required: _, enum: choices, ...kept } = one
  if (choices && other.enum) return { ...kept, enum: [...new Set([choices, other.enum].flat())] }
  if (!isSchema(one.properties) || !isSchema(other.properties)) return kept
  const properties = { ...other.properties, ...one.properties }
  for (const [name, field] of Object.entries(other.properties))
    properties[name] = either(properties[name] as Schema, field as Schema)
  return { ...kept, properties }
}

const stepInto = (schema: unknown, name: string) => (isSchema(schema) ? schema[name] : undefined)

const isSchema = (value: unknown): value is Schema => typeof value === 'object' && value !== null
