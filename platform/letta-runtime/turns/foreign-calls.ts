// Calls of tools that somebody else made: connectors' and mods'. What a program here may change is only known where its
// tool takes no file, or a call names each by its full path: so far goes a general "always", but to no place that programs
// obey. For any other call, and where the tool runs code or an agent, "always" holds for the very same one.
import { statSync } from 'node:fs'
import { isHead, isHiddenAtHome, isObeyed, pathFrom, personsHome, placeOf, realPath } from '../tools/places.ts'
import type { Input, Tool, ToolContext } from '../tools/tool.ts'

/** More than a person would look through, and than can be looked up in no time. */
const MOST_NAMED = 10_000

/** Whether it names a place, also through a link, where programs obey what is written. */
export function mayPlant(tool: Tool, input: Input, context: ToolContext): boolean {
  if (tool.changesFiles === false) return false
  const paths = tool.changesFiles === 'if told' ? savedTo(tool, input, context) : pathsIn(input)
  return paths.join('').length > MOST_NAMED || paths.some(path => isAstray(path, context))
}

/** Nobody knows from where a program looks for a relative path. These are the likeliest. */
function savedTo({ parameters }: Tool, input: Input, { cwd, memory }: ToolContext): string[] {
  const folders = ['/', personsHome(), cwd, memory.folder]
  const paths = namesIn(input, parameters)
    .filter(({ text, fields }) => text.length < LONGEST_PATH && fields.some(isForPlaces))
    .flatMap(({ text }) => folders.map(folder => pathFrom(folder, text)))
  return [...new Set(paths)].filter(path => !isFolder(path))
}

function isAstray(path: string, context: ToolContext): boolean {
  const real = realPath(path)
  // A whole folder may be put there, with mods or hidden files in it.
  if ([context.memory.folder, personsHome()].some(folder => real === realPath(folder))) return true
  const place = placeOf(real, context)
  return place === 'state' || isHead(real) || isObeyed(real, context) || (place === 'elsewhere' && isHidden(real))
}

/** Of a program on the computer of somebody who uses a server, the server doesn't know the home. */
const isHidden = (path: string) => /[\\/]\./.test(path) || isHiddenAtHome(path)

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

/** Fields that hold words in any tool, and name no file. */
const WORDS =
  /^(?:(?:old|new|file)_?)?(?:text|string|str|contents?|body|message|thought|summary|description|comment|element)$|time_?zone$/i
const ADDRESS = /^(?:url|uri|link)$/i

/** Of fields for files or folders. */
const isForPlaces = (field: string) =>
  /path|(?<!pro)file|folder|directory|dir$|^(?:cwd|source|dest|destination)$/i.test(field)

/** Without such a field, a tool is told of a file only by what reads like one. */
function isToldPlaces({ parameters }: Tool): boolean {
  let isTold = !parameters?.properties
  JSON.stringify(parameters, (field, value) => {
    isTold ||= isForPlaces(field)
    return value
  })
  return isTold
}

const isLikePath = (text: string) => /[\\/]|(?:^|[\s"'])[.~]/.test(text)

/** A program looks for a relative path in a folder of its own, and a link may lie there. */
export function isUnclear(tool: Tool, input: Input): boolean {
  if (tool.changesFiles !== true) return false
  const names = namesIn(input, tool.parameters).filter(({ text }) => !isFullPath(text))
  return isToldPlaces(tool) ? names.length > 0 : names.some(({ text }) => isLikePath(text))
}

/** The files that a call names without a doubt. */
export const pathsIn = (input: Input) =>
  textsIn(input)
    .map(({ text }) => text)
    .filter(isFullPath)

/** Every text that may be, or be part of, the name of a file. */
const namesIn = (input: Input, schema: Schema) =>
  textsIn(input, schema).filter(({ text, fields, isChoice }) => {
    const field = fields.at(-1) ?? ''
    return text && !isChoice && !WORDS.test(field) && !(ADDRESS.test(field) && /^https?:\/\//i.test(text))
  })

interface Schema {
  properties?: Record<string, Schema>
  items?: Schema
  enum?: unknown[]
}

interface Text {
  text: string
  /** Those that it stands in, the outermost first. */
  fields: string[]
  isChoice?: boolean | undefined
}

/** Names of fields that a tool doesn't have itself, too: some take a record of files. */
function textsIn(value: unknown, schema: Schema = {}, fields: string[] = []): Text[] {
  if (typeof value === 'string') return [{ text: value, fields, isChoice: schema.enum?.includes(value) }]
  if (value === null || typeof value !== 'object') return []
  if (Array.isArray(value)) return value.flatMap(inner => textsIn(inner, schema.items, fields))
  const known = schema.properties ?? {}
  return Object.entries(value).flatMap(([key, inner]) =>
    Object.hasOwn(known, key)
      ? textsIn(inner, known[key], [...fields, key])
      : [{ text: key, fields }, ...textsIn(inner, {}, [...fields, key])],
  )
}

const PLAIN_PATH = process.platform === 'win32' ? /^[a-z]:[\\/][^:%$*?"'<>|~]*$/i : /^\/[^\\%$*?"'`<>|~[\]{}\p{C}]*$/u

const LONGEST_PATH = 4096

const TOP_FOLDER = /^(?:[a-z]:)?[\\/][^\\/]+/i

/** With nothing in it that some program reads otherwise than the system does. */
const isFullPath = (text: string) =>
  text.length < LONGEST_PATH &&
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
  if (changesFiles === false || changesFiles === 'if told') return false
  const fields = [...Object.keys((parameters?.properties as object | undefined) ?? {}), ...Object.keys(input)]
  const words = wordsOf(name)
  return (
    CODE_WORDS.test(words) ||
    AGENTS.test(words) ||
    fields.some(field => CODE_FIELDS.test(field) || ORDER_FIELDS.test(wordsOf(field)))
  )
}
