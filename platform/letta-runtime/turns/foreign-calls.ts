// Calls of tools that somebody else made: connectors' and mods'. What a program here may change is only known where its
// tool takes no file, or a call names each by its full path: so far goes a general "always", but to no place that programs
// obey. For any other call, and where the tool runs code or an agent, "always" holds for the very same one.
import { statSync } from 'node:fs'
import { isHead, isHiddenAtHome, isObeyed, personsHome, placeOf, realPath } from '../tools/places.ts'
import type { Input, Tool, ToolContext } from '../tools/tool.ts'

/** Whether it names a place, also through a link, where programs obey what is written. */
export const mayPlant = ({ changesFiles }: Tool, input: Input, context: ToolContext) =>
  changesFiles !== false && pathsIn(input).some(path => isAstray(path, context))

/** Names of fields too: some tools take a record of files. */
function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value]
  if (value === null || typeof value !== 'object') return []
  if (Array.isArray(value)) return value.flatMap(textsIn)
  return Object.entries(value).flatMap(([key, inner]) => [key, ...textsIn(inner)])
}

function isAstray(path: string, context: ToolContext): boolean {
  const real = realPath(path)
  // A whole folder may be put there, with mods or hidden files in it.
  if ([context.memory.folder, personsHome()].some(folder => real === realPath(folder))) return true
  const place = placeOf(real, context)
  return place === 'state' || isHead(real) || isObeyed(real, context) || (place === 'elsewhere' && isHiddenAtHome(real))
}

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

/** Fields that hold words in any tool, and name no file. */
const WORDS = /^(?:(?:old|new|file)_?)?(?:text|string|str|contents?|body|message|query|thought)$/i
const ADDRESS = /^(?:url|uri|link)$/i

interface Schema {
  properties?: Record<string, Schema>
  items?: Schema
  enum?: unknown[]
}

/** The name of a field for files or folders. Without one, a tool is told of a file only by what can't be anything else. */
const PLACES = /"(?:\w*(?:path|(?<!pro)file|folder|directory)\w*|\w*dir|cwd|source|destination)":/i

/** A blank makes it a sentence, unless it leads up or into what is hidden. */
const isLikePath = (text: string) => /^[.~]|[\\/]\./.test(text) || (/[\\/]/.test(text) && !/\s/.test(text))

const isToldPlaces = ({ parameters }: Tool) => !parameters?.properties || PLACES.test(JSON.stringify(parameters))

/** A program looks for a relative path in a folder of its own, and a link may lie there. */
export function isUnclear(tool: Tool, input: Input): boolean {
  if (tool.changesFiles !== true) return false
  const names = namesIn(input, tool.parameters).filter(name => !isFullPath(name))
  return isToldPlaces(tool) ? names.length > 0 : names.some(isLikePath)
}

/** The files that a call names without a doubt. */
export const pathsIn = (input: Input) => textsIn(input).filter(isFullPath)

/** Every text that may be, or be part of, the name of a file. */
function namesIn(value: unknown, schema: Schema = {}, field = ''): string[] {
  if (typeof value === 'string') {
    const isNone = value === '' || WORDS.test(field) || schema.enum?.includes(value)
    return isNone || (ADDRESS.test(field) && /^https?:\/\//i.test(value)) ? [] : [value]
  }
  if (value === null || typeof value !== 'object') return []
  if (Array.isArray(value)) return value.flatMap(inner => namesIn(inner, schema.items, field))
  const known = schema.properties ?? {}
  return Object.entries(value).flatMap(([key, inner]) =>
    Object.hasOwn(known, key) ? namesIn(inner, known[key], key) : [key, ...namesIn(inner)],
  )
}

const PLAIN_PATH = process.platform === 'win32' ? /^[a-z]:[\\/][^:%$*?"'<>|~]*$/i : /^\/[^\\%$*?"'`<>|~[\]{}\p{C}]*$/u

const TOP_FOLDER = /^(?:[a-z]:)?[\\/][^\\/]+/i

/** With nothing in it that some program reads otherwise than the system does. */
const isFullPath = (text: string) =>
  text.length < 4096 &&
  PLAIN_PATH.test(text) &&
  !/(?:^|[\\/])\s|[\s.](?:[\\/]|$)/.test(text) &&
  // Some programs take a folder of their own for the root.
  isFolder(TOP_FOLDER.exec(text)?.[0] ?? '')

const CODE_FIELDS =
  /^(?:patch|diff|commands?|cmd|command_?line|shell|scripts?|code|args|argv|expression|function|javascript|python)$/i
const CODE_WORDS =
  /(?:^|[^a-z])(?:shell|terminal|bash|exec|eval|evaluate|command|cmd|process|stdin|script|code|unzip|unpack|untar|patch)(?![a-z])/

/** An agent behind the tool may do whatever it is told in words, and some approve their own commands. */
const ORDER_FIELDS = /(?:^|_)(?:prompts?|instructions?|sandbox(?:_mode)?)$/
const AGENTS = /(?:^|[^a-z])(?:(?:sub)?agents?|ask|delegate|codex|claude|grok|gemini|copilot)(?![a-z])/

const wordsOf = (name: string) => name.replace(/(?<=[a-z\d])(?=[A-Z])|-/g, '_').toLowerCase()

/** What a command, a program or an agent does can't be read off the call, nor what an archive holds. */
export function runsCode({ name, parameters, changesFiles }: Tool, input: Input): boolean {
  if (changesFiles === false) return false
  const fields = [...Object.keys((parameters?.properties as object | undefined) ?? {}), ...Object.keys(input)]
  const words = wordsOf(name)
  return (
    CODE_WORDS.test(words) ||
    AGENTS.test(words) ||
    fields.some(field => CODE_FIELDS.test(field) || ORDER_FIELDS.test(wordsOf(field)))
  )
}
