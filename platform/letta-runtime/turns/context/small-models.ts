// Models at home often run with 4,096 tokens. What goes along with every message then leaves room for a talk.
import { inPlainWords } from '../../models/asking/sent-tools.ts'
import type { ToolDescription } from '../../models/model.ts'
import { estimateTokens } from '../../store/message-size.ts'
import type { Tool } from '../../tools/tool.ts'
import { CHANNEL_TOOL } from '../calls/channel-tool.ts'

/** In tokens. From here on everything has its place. */
const ROOMY = 16_000
/** Below this the person notices. */
const TIGHT = 6_000

/** Of a smaller model's size. */
const INSTRUCTIONS = 0.18
const MEMORY = 0.15
const TOOLS = 0.12
/** Of any model's size: one connector may bring more than the whole of a model at home takes. */
const MOST_TOOLS = 0.4

const isSmall = (window: number) => window < ROOMY

/** For the person, who learns of it once: `remedy` says what they can do, as the end of a sentence. */
export function littleRoom(name: string, window: number, tools: Tool[], remedy: string): string | undefined {
  if (window < TIGHT)
    return `${name} runs with ${window.toLocaleString('en')} tokens, which is little for a companion: it has fewer tools and soon needs summaries. To give it more, ${remedy}.`
  return !isSmall(window) && toolsFor(window, tools).length < tools.length
    ? `${name} has no room for all tools of your connectors, so some are missing. Switch off connectors that you don’t need, or ${remedy}.`
    : undefined
}

/** How much of a memory's core belongs into each request, in tokens. */
export const memoryShare = (window: number) => Math.floor(window * (isSmall(window) ? MEMORY : 0.25))

/** Who a companion is stands first in its instructions; how things work comes later, and gives way. */
export function instructionsFor(window: number, text: string): string {
  const budget = window * INSTRUCTIONS
  if (!isSmall(window) || estimateTokens(text) <= budget) return text
  const kept: string[] = []
  let left = budget
  for (const paragraph of text.split(/\n(?=\n|#)/)) {
    left -= estimateTokens(paragraph) + 1
    if (left < 0) break
    kept.push(paragraph)
  }
  // One paragraph alone may be too much.
  const start = kept.join('\n').trim() || text.slice(0, budget * 3).toWellFormed()
  return `${start}\n\n(More instructions don’t fit into this model.)`
}

/** What a companion needs first of all; without the first of them its bot is mute. */
const FIRST = [
  CHANNEL_TOOL,
  'Memory',
  'memory_insert',
  'conversation_search',
  'memory_replace',
  'Skill',
  'AskUserQuestion',
  'Read',
]

const rankOf = ({ name }: Tool) => (FIRST.includes(name) ? FIRST.indexOf(name) : FIRST.length)

const isLent = ({ name, kind }: Tool) => kind === 'client' && name !== CHANNEL_TOOL

/**
 * A small model gets fewer tools, and each in few words. Some large ones take only the first of them, so connectors', which
 * clients name before their own, come last. `size`: the model's own, where the person has set less.
 */
export function toolsFor(window: number, tools: Tool[], size = window): ToolDescription[] {
  if (isSmall(window)) {
    return fitting(tools.toSorted((one, other) => rankOf(one) - rankOf(other)).map(inFewWords), window * TOOLS)
  }
  const all = [...tools.filter(tool => !isLent(tool)), ...tools.filter(isLent).toReversed()]
  const most = size * MOST_TOOLS
  return fitting(all, most).length === all.length ? all : fitting(all.map(inPlain), most)
}

/** As many as take no more than so many tokens. */
function fitting<Description extends ToolDescription>(tools: Description[], tokens: number): Description[] {
  let left = tokens
  return tools.filter(tool => {
    const size = sizeOf(tool)
    if (size > left) return false
    left -= size
    return true
  })
}

const sizeOf = ({ name, description, parameters }: ToolDescription) =>
  estimateTokens(JSON.stringify({ name, description, parameters }))

/** Where that is shorter: in plain words a definition stands wherever it is named. */
function inPlain(tool: Tool): ToolDescription {
  const { name, description, parameters } = tool
  const plain = { name, description, parameters: inPlainWords(parameters) }
  return sizeOf(plain) < sizeOf(tool) ? plain : tool
}

function inFewWords({ name, description, parameters }: Tool): ToolDescription {
  const [first = ''] = /^.*?[.;](?=\s|$)/s.exec(description) ?? [description]
  return { name, description: first.slice(0, 200).toWellFormed(), parameters: plain(parameters) as typeof parameters }
}

/** A schema without its words; an argument may be named "description" all the same. */
function plain(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(plain)
  if (typeof schema !== 'object' || schema === null) return schema
  const kept = Object.entries(schema).filter(([key, value]) => key !== 'description' || typeof value !== 'string')
  return Object.fromEntries(kept.map(([key, value]) => [key, plain(value)]))
}
