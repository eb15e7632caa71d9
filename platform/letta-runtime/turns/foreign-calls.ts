// Calls of tools that somebody else made: connectors' and mods'. What they do with their arguments isn't known, so a call
// is taken for the worst that they may mean. One that names what programs obey is asked about each time. Where nobody can
// tell which file a program here would change, and where it runs code or an agent, "always" holds for the very same call.
import { statSync } from 'node:fs'
import { isHiddenAtHome, isObeyed, pathFrom, personsHome, placeOf, realPath } from '../tools/places.ts'
import type { Input, Tool, ToolContext } from '../tools/tool.ts'

/**
 * Not "b.git", as addresses of repositories end, nor ".github" and ".gitignore". A new HEAD makes a repository of the files
 * around it, which the same call may bring.
 */
const OBEYED =
  /(?<![\w-])(?:\.git(?:config|attributes|modules)?|git~\d)(?![\w-])|(?<![\w-])mods[. ]*(?:[\\/]|::)|[\\/]mods(?![\w-])|^\s*mods\s*$|(?<!<)[\\/]head(?![\w-])/i

/** As addresses, JSON, programs, web pages and patches write a character. */
const ESCAPED =
  /%([\da-f]{2})|\\x([\da-f]{2})|\\u([\da-f]{4})|\\u\{0*([\da-f]{1,5})\}|&#x0*([\da-f]{1,5});|&#0*(\d{1,6});|\\([0-7]{3})/gi
const BASES = [16, 16, 16, 16, 16, 10, 8]

/** A list of so many that it would take long to look where each leads is asked about. */
const MOST_LOOKS = 2000

export function mayPlant({ parameters, changesFiles }: Tool, input: Input, context: ToolContext): boolean {
  if (changesFiles === false) return false
  const named = new Set(Object.keys((parameters?.properties as object | undefined) ?? {}))
  const texts = Object.entries(input).flatMap(([key, value]) => [...(named.has(key) ? [] : [key]), ...textsIn(value)])
  const read = texts.flatMap(readings)
  return read.some(text => OBEYED.test(text)) || leadsAstray(read, context)
}

/** Names of fields too: some tools take a record of files. */
function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value]
  if (value === null || typeof value !== 'object') return []
  if (Array.isArray(value)) return value.flatMap(textsIn)
  return Object.entries(value).flatMap(([key, inner]) => [key, ...textsIn(inner)])
}

/** The text, and what it says to a program that undoes its escapes, even several times. */
function readings(text: string): string[] {
  const all = [text]
  for (let last = text, round = 0; round < 4; round++) {
    const next = last
      .replace(ESCAPED, (_, ...found) => {
        const at = found.findIndex(digits => digits !== undefined)
        return String.fromCharCode(Number.parseInt(found[at], BASES[at]!))
      })
      .normalize('NFKC')
      .replace(/\p{Default_Ignorable_Code_Point}/gu, '')
    if (next === last) break
    all.push(next)
    last = next
  }
  return all
}

/** Through links too, and where a folder and a name stand in two arguments. */
function leadsAstray(texts: string[], context: ToolContext): boolean {
  const paths = [...new Set(texts.filter(mayBePath).map(text => text.replace(/^file:\/\/(?:localhost)?/i, '')))]
  if (paths.length > MOST_LOOKS) return true
  const folders = new Set([context.cwd, ...paths.map(path => pathFrom(context.cwd, path)).filter(isFolder)])
  if (paths.length * folders.size > MOST_LOOKS) return true
  return [...folders].some(folder => paths.some(path => isAstray(pathFrom(folder, path), context)))
}

function isAstray(path: string, context: ToolContext): boolean {
  const real = realPath(path)
  // A whole folder may be put there, with mods or hidden files in it.
  if ([context.memory.folder, personsHome()].some(folder => real === realPath(folder))) return true
  const place = placeOf(real, context)
  return place === 'state' || isObeyed(real, context) || (place === 'elsewhere' && isHiddenAtHome(real))
}

const mayBePath = (text: string) =>
  text !== '' && text.length < 4096 && !/[\n\0]/.test(text) && text.split(/[\\/]/).every(name => name.length < 256)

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

/** A program looks for a relative path in a folder of its own, and a link may lie there. */
export const isUnclear = ({ parameters, changesFiles }: Tool, input: Input) =>
  changesFiles === true && namesIn(input, parameters).some(name => !isFullPath(name))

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
