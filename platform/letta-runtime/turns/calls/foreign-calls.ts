// Calls of tools that somebody else made: connectors' and mods'. A program may take any text for a file, so a general
// "always" covers all calls but those in which a text leads to where programs obey what is written: these are asked about
// each time. What runs code or an agent can't be read off its call, so there "always" holds for the very same one.
import { statSync } from 'node:fs'
import { isAbsolute, resolve } from 'node:path'
import {
  isHiddenAtHome,
  isObeyed,
  LIBRARY,
  personsHome,
  placeOf,
  realPath,
  withoutVariables,
} from '../../tools/places.ts'
import type { Input, Tool, ToolContext } from '../../tools/tool.ts'

/** The system opens none that is longer. */
const LONGEST_PATH = 4096

/** Of a call with more names than this, looking them all up would hold up everybody. */
const MOST_NAMES = 1000

/** Whether one of its texts leads, from any folder that the tool may begin in, to where programs obey what is written. */
export function mayPlant(
  { changesFiles, parameters, folders = [] }: Tool,
  input: Input,
  context: ToolContext,
): boolean {
  if (changesFiles === false) return false
  const ownFields = Object.keys((parameters?.properties as object | undefined) ?? {})
  const texts = textsIn(input).filter(({ text, field }) => (field ? !WORDS.test(field) : !ownFields.includes(text)))
  if (texts.length > MOST_NAMES) return true
  const written = texts.flatMap(({ text }) => [text, plainPath(withoutVariables(text, context))])
  const names = [...new Set(written)].filter(name => !NO_FILE.test(name) && !isOnTheWeb(name))
  const own = [context.cwd, context.memory.folder]
  const beyondOwn = names.map(name => own.reduce((rest, folder) => rest.replace(plainPath(folder), ''), name))
  if (beyondOwn.some(name => HIDDEN.test(name) || COMMAND_IN_SQL.test(name))) return true
  const told = [...folders, ...names].filter(name => isAbsolute(name) && isFolder(name) && !isHidden(realPath(name)))
  const begins = [...new Set(['/', personsHome(), ...own, ...told])]
  if (names.join('/').split('/').length * begins.length > MOST_NAMES) return true
  return names
    .flatMap(name => begins.map(folder => resolve(folder, name)))
    .some(
      path => path.length < LONGEST_PATH && isAstray(path, context) && !(changesFiles === 'if told' && isFolder(path)),
    )
}

/** Fields that hold words in any tool, and name no file. */
const WORDS =
  /^(?:(?:old|new|file)_?)?(?:text|string|str|contents?|message|thought|summary|description|comment|element|selector|\w*(?:patterns?|body|html)|regex|markdown)$/i

/** Nothing, or the folder that the program works in. */
const NO_FILE = /^(?:\.[\\/]?)?$/

/** Taken for a path, an address leads somewhere only by way of "..". */
const isOnTheWeb = (text: string) => /^https?:/i.test(text) && !text.includes('..')

/** PostgreSQL runs it with the rights of whoever started the database, also where it may only read. */
const COMMAND_IN_SQL = /\b(?:to|from)\W+program\W*e?['$]/i

/**
 * A way to a hidden file or folder, also in the midst of a text; or a way up, from a folder that nobody knows. Below "/proc"
 * each program finds its own.
 */
const HIDDEN = RegExp(`(?:^|["'=/])(?:\\.\\./|\\.[a-z]|%?AppData%?/|proc/)|(?:~|/Users/[^/]+)/${LIBRARY.source}`, 'i')

/** A path in its usual form: some programs also take escaped signs, backslashes, `file:` addresses and `~`. */
const plainPath = (text: string) =>
  text
    .replace(/(?:%|\\u00)([\da-f]{2})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
    .replaceAll('\\', '/')
    .trim()
    .replace(/^file:(?:\/\/[^/]*)?/i, '')
    .replace(/^~(?=$|\/)/, personsHome)

function isAstray(path: string, context: ToolContext): boolean {
  const real = realPath(path)
  // A whole folder may be put there, with mods or hidden files in it.
  if ([context.memory.folder, personsHome()].some(folder => real === realPath(folder))) return true
  const place = placeOf(real, context)
  return place === 'state' || isObeyed(real, context) || (place === 'elsewhere' && isHidden(real))
}

/** The program may be on another computer than the runtime, where the person has another home. */
const isHidden = (path: string) => /[\\/]\.[a-z]/i.test(path) || isHiddenAtHome(path)

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

/** Also the names in a record, which stand in no field: some tools take one of files. */
function textsIn(value: unknown, field = ''): { text: string; field: string }[] {
  if (typeof value === 'string') return [{ text: value, field }]
  if (value === null || typeof value !== 'object') return []
  if (Array.isArray(value)) return value.flatMap(inner => textsIn(inner, field))
  return Object.entries(value).flatMap(([key, inner]) => [{ text: key, field: '' }, ...textsIn(inner, key)])
}

/** The files that a call names by their full path. */
export const pathsIn = (input: Input) =>
  textsIn(input)
    .filter(({ text, field }) => text.length < LONGEST_PATH && isAbsolute(text) && !WORDS.test(field))
    .map(({ text }) => resolve(text))

const CODE_FIELDS =
  /^(?:patch|diff|commands?|cmd|command_?line|shell|scripts?|code|args|argv|function|javascript|python)$/i
const CODE_WORDS =
  /(?:^|[^a-z])(?:shell|terminal|bash|exec|eval|evaluate|command|cmd|process|stdin|(?:apple|java)?script|(?<!(?:search|get|list)_)code|config|unzip|unpack|untar|patch(?!_))(?![a-z])/

/** Options may name another program to start, as a browser's do. */
const PROGRAM_FIELDS = /^(?:args|argv|executable_?path)$/i

/** An agent behind the tool may do whatever it is told in words, and some approve their own commands. */
const ORDER_FIELDS = /(?:^|_)(?:prompts?|instructions?|sandbox(?:_mode)?)$/
const AGENTS = /(?:^|[^a-z])(?:(?:sub)?agents?|ask|delegate|codex|claude|grok|gemini|copilot)(?![a-z])/

const wordsOf = (name: string) => name.replace(/(?<=[a-z\d])(?=[A-Z])|-/g, '_').toLowerCase()

/**
 * What a command, a program or an agent does can't be read off the call, nor what an archive holds. A setting may name the
 * shell for all later commands.
 */
export function runsCode({ name, parameters, changesFiles }: Tool, input: Input): boolean {
  if (changesFiles === false || changesFiles === 'if told') return false
  const fields = [...Object.keys((parameters?.properties as object | undefined) ?? {}), ...Object.keys(input)]
  const words = wordsOf(name)
  return (
    CODE_WORDS.test(words) ||
    AGENTS.test(words) ||
    fields.some(field => CODE_FIELDS.test(field) || ORDER_FIELDS.test(wordsOf(field))) ||
    textsIn(input).some(({ text, field }) => !field && PROGRAM_FIELDS.test(text))
  )
}
