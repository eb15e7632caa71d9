// Finds files by their names and by what stands in them, and says what it didn't look into.
import { stat } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path'
import { lookalikes } from '../../../ground/lookalikes.ts'
import type { HiddenSecrets } from './hidden-secrets.ts'
import { linkedFolders } from './linked-folders.ts'
import { pathFrom, realPath, withoutVariables } from './places.ts'
import { countCharacters } from './read-page.ts'
import { fits, homeIn, listFiles, plainPath, type Search, searchFiles } from './search-program.ts'
import { byteOf, textForm } from './text-form.ts'
import { flag, type Input, optional, record, string, type Tool, type ToolContext, text } from './tool.ts'

const MAX_HITS = 200
/**
 * Files and folders are counted apart against this number, so Glob may print up to twice as many
 * lines.
 */
const MAX_FILES = 500
/**
 * In bytes. It is both the width at which the search program cuts a line and the bound in cutAt
 * that tells whether the match is still in the shown beginning, so the two must stay equal.
 */
const MAX_LINE = 400

/**
 * Serves as the `path` of both tools and inside their runs, so that what a call names and what it
 * searches come from one default.
 */
const path = (input: Input) => optional(input, 'path') ?? '.'

const find: Tool = {
  name: 'Glob',
  description:
    'Finds files and folders by a pattern such as "src/**/*.ts"; one without a slash finds names in every folder below.',
  parameters: record(
    { pattern: string('The pattern'), path: string('Where to look; the working folder when absent') },
    ['pattern'],
  ),
  kind: 'look',
  path,
  async run(input, context) {
    const { cwd, signal } = context
    // Links are resolved here because wayTo compares this folder with the resolved working folder;
    // with an unresolved one, files inside it could look as if they stood outside.
    const folder = realPath(pathFrom(cwd, path(input)))
    // The search program's own failure wouldn't say that the folder is the problem.
    if (!(await stat(folder)).isDirectory()) throw new Error(`${folder} is no folder.`)
    const pattern = below(text(input, 'pattern'), context)
    const search = await listFiles(folder, pattern, { most: MAX_FILES, signal })
    const folders: string[] = []
    // Called during the walk of linkedFolders: `folders` is filled as a side effect, and is
    // complete only when that call has been awaited.
    const pass = (path: string) => fits(path, pattern) && folders.push(path)
    search.leftOut.links.push(...(await linkedFolders(folder, search, signal, pattern, pass)))
    const files = search.lines.map(line => plainPath(line.toString().replace(/\r$/, '')))
    const others = withoutFiles(folders, files)
    // Has to be set before remarks reads it, or folders would be dropped at the limit without a
    // word.
    if (others.length > MAX_FILES) search.ended = 'full'
    const way = (path: string) => wayTo(path, folder, context)
    // Sorted while all paths are still relative to the searched folder, so files and folders mix
    // in one order.
    const found = [...files, ...others.slice(0, MAX_FILES)].sort().map(way)
    return [found.join('\n') || 'No file matches.', ...remarks(search, 'files', way, folder)].join('\n')
  },
}

/** The others show in the paths of their files. */
function withoutFiles(folders: string[], files: string[]): string[] {
  // Each slash ends a folder: "src/a/b.ts" gives "src" and "src/a". With the folders "src",
  // "src/a" and "docs", only "docs/" is left to be listed.
  const shown = new Set(files.flatMap(file => Array.from(file.matchAll(/[\\/]/g), ({ index }) => file.slice(0, index))))
  return folders.filter(folder => !shown.has(folder)).map(folder => `${folder}/`)
}

const grep: Tool = {
  name: 'Grep',
  description:
    'Searches the text of files with a regular expression. Gives "file:line: text", and what was left out; name such a file or folder with path to search it.',
  parameters: record(
    {
      pattern: string('A regular expression, for one line'),
      path: string('A file or folder; the working folder when absent'),
      glob: string('Only files that match this pattern, such as "*.md"'),
      ignore_case: { type: 'boolean' },
    },
    ['pattern'],
  ),
  kind: 'look',
  path,
  async run(input, context) {
    const start = realPath(pathFrom(context.cwd, path(input)))
    const found = await stat(start)
    if (!found.isDirectory() && !found.isFile()) throw new Error(`${start} is no plain file but a pipe or a device.`)
    // The program runs in a folder even for a single file, which is then passed as "./name". Every
    // path it prints is thus relative to `folder`, as hitIn and wayTo expect.
    const folder = found.isFile() ? dirname(start) : start
    const glob = optional(input, 'glob')
    // A file that is named outright is searched whatever the glob says.
    const only = glob && found.isDirectory() ? below(glob, context) : undefined
    if (holdsLineBreak(text(input, 'pattern')))
      throw new Error(
        'Every line is searched by itself: give a pattern for one line, and read what surrounds its matches.',
      )
    const { pattern, secrets } = (await context.secrets()).restoreSearch(text(input, 'pattern'))
    // hitIn depends on these: --null ends the path with a zero byte, so colons in names do no
    // harm, and line, column and byte offset follow in this order. The preview keeps the beginning
    // of a long line instead of dropping it. --regexp and "--" keep a pattern or name that begins
    // with a dash from being read as an option.
    const args = [
      ...[
        '--line-number',
        '--column',
        '--byte-offset',
        '--with-filename',
        '--no-heading',
        '--color',
        'never',
        '--null',
        '--engine',
        'auto',
        '--crlf',
      ],
      ...['--max-columns', String(MAX_LINE), '--max-columns-preview'],
      ...(flag(input, 'ignore_case') ? ['--ignore-case'] : []),
      ...['--regexp', inAllForms(pattern), '--', found.isFile() ? `./${basename(start)}` : '.'],
    ]
    const search = await searchFiles(folder, args, only, { most: MAX_HITS, signal: context.signal })
    if (found.isDirectory()) search.leftOut.links.push(...(await linkedFolders(folder, search, context.signal, only)))
    else if (isPdf(start)) search.leftOut.binary.push(basename(start))
    const hits: Hit[] = []
    // Where it stops in a file that is no text, the program says so in a line without a place.
    const isHit = (line: Buffer) => line.includes(0)
    for (const line of search.lines.filter(isHit)) hits.push(await hitIn(line, folder, context, secrets))
    // The program searches files in parallel, so its order may differ from one run to the next.
    hits.sort(byPlace)
    const way = (path: string) => wayTo(path, folder, context)
    // Such a line goes through wayTo whole, as if it were a path.
    const stops = search.lines.filter(line => !isHit(line)).map(line => way(plainPath(line.toString())))
    const lines = [...hits.map(({ path, line, text }) => `${path}:${line}: ${text}`), ...stops]
    return [lines.join('\n') || 'Nothing matches.', ...remarks(search, 'matches', way, start)].join('\n')
  },
}

interface Hit {
  path: string
  line: number
  text: string
}

/** What the search program puts behind the beginning of a line that is too long. */
const CUT = / \[\.\.\. (?:omitted end of long line|\d+ more match(?:es)?)\]$/

/** Read goes there. `before`: the bytes of the line that stand before the match. */
async function cutAt(path: string, before: { from: number; to: number }, encoding: string | undefined) {
  // The match begins within the part that is shown, so its place needs no number.
  if (before.to - before.from < MAX_LINE) return ' [… a long line]'
  // When counting fails, the number of bytes stands in, which is exact only where each character
  // takes one byte.
  const character = await countCharacters(path, before, encoding).catch(() => before.to - before.from)
  return ` [… a long line; the match is near character ${character + 1} of it]`
}

/** The other tools find it by this, whatever folder was searched. */
function wayTo(name: string, folder: string, { cwd }: ToolContext): string {
  // With the working folder /work and the folder /work/src, "a.ts" becomes "src/a.ts". What lies
  // outside is given as an absolute path. `relative` drops a slash at the end, so the mark of a
  // folder is put back.
  const way = relative(realPath(cwd), join(folder, name))
  if (way.startsWith('..')) return join(folder, name)
  return name.endsWith('/') ? `${way}/` : way
}

/**
 * Takes apart path, zero byte, "line:column:offset:" and the text. For "12:5:340:" the joined
 * numbers have 8 characters, so the text starts at byte 9. The offset is that of the line and the
 * column counts from 1, so the match begins at byte 340 + 5 - 1 = 344 of the file.
 */
async function hitIn(bytes: Buffer, folder: string, context: ToolContext, secrets: HiddenSecrets): Promise<Hit> {
  const end = bytes.indexOf(0)
  const name = plainPath(bytes.toString('utf8', 0, end))
  const rest = bytes.subarray(end + 1)
  // Latin-1 makes one character of each byte, so lengths measured here hold for the buffer too.
  const numbers = rest.toString('latin1', 0, 60).split(':').slice(0, 3)
  const [line, column, start] = numbers.map(Number) as [number, number, number]
  const said = rest.subarray(numbers.join(':').length + 1)
  const encoding = textForm(said, false)?.encoding
  // Trimmed first, since CUT only matches at the very end and a line break would hide it.
  const text = new TextDecoder(encoding).decode(said).trimEnd()
  const [cut = ''] = CUT.exec(text) ?? []
  const place = cut && (await cutAt(join(folder, name), { from: start, to: start + column - 1 }, encoding))
  // Hiding works on the text without the program's note, and `end` says that it breaks off there,
  // perhaps inside a secret.
  return {
    path: wayTo(name, folder, context),
    line,
    text: secrets.hide(text.slice(0, text.length - cut.length), { end: cut !== '' }) + place,
  }
}

const byPlace = (one: Hit, other: Hit) =>
  one.path === other.path ? one.line - other.line : one.path < other.path ? -1 : 1

/**
 * Going by parts tells a line break from an escaped backslash before an n: `\\n` splits into `\\`
 * and `n`, and passes.
 */
const holdsLineBreak = (pattern: string) =>
  [...pattern.matchAll(PARTS)].some(([part]) => part === '\n' || part === '\\n')

/** An escape, a set, or one character. */
const PARTS = /\\.|\[\^?\]?(?:\\.|[^\]\\])*\]|./gsu

/** What looks the same is found too, and letters that older files hold as one byte. Escapes and sets stay as they are. */
function inAllForms(pattern: string): string {
  // The search program's second engine, which these need, can't match bytes.
  const matchesBytes = !/\(\?[=!<]|\\[1-9]/.test(pattern)
  // Composed first, so that a letter and its accent are one part where Unicode has a single
  // character for them.
  return pattern.normalize().replace(PARTS, part => {
    if (!/^(?:[ '"]|[^\0-\x7f])$/u.test(part)) return part
    const forms = lookalikes(part)
    const bytes = matchesBytes ? forms.flatMap(form => byteOf(form) ?? []) : []
    // A byte such as 0xe4 becomes `(?-u:\xe4)`: without Unicode mode it matches the raw byte,
    // which is no valid UTF-8 by itself. The group around all forms lets a following `+` or `?`
    // apply to each of them.
    const all = [...forms, ...bytes.map(byte => `(?-u:\\x${byte.charCodeAt(0).toString(16)})`)]
    return all.length > 1 ? `(?:${all.join('|')})` : part
  })
}

function below(given: string, context: ToolContext): string {
  const pattern = withoutVariables(given, context)
  // Checked after the variables are replaced, as one may hold an absolute path, and before "./"
  // becomes "/", which would look absolute. Only a whole ".." between slashes counts; "a..b"
  // passes.
  if (isAbsolute(pattern) || /^~[\\/]/.test(pattern) || pattern.split(/[\\/]/).includes('..'))
    throw new Error('The pattern must stay below its folder; name another folder with "path".')
  return (
    pattern
      // The search program knows no "./".
      .replace(/^(!?)(?:\.[\\/])+/, '$1/')
      .replace(/(?<=.)\/$/, '')
      // As in a command.
      .replace(/\\(?=[ '"])/g, '')
  )
}

const isPdf = (path: string) => /\.pdf$/i.test(path)

/** There are dozens, and what is looked for may be in any of them. */
const HIDDEN_AT_HOME =
  'Hidden files and folders of the home, such as ~/.config, are only searched when path names them.'

function remarks(
  { leftOut, unreadable, ended }: Search,
  what: string,
  way: (path: string) => string,
  searched: string,
): string[] {
  const home = homeIn(searched)
  const atHome = home ? home + sep : ''
  // With the home at "me" below the searched folder, "me/.config" is tested as ".config". If the
  // home itself is searched, the prefix is empty.
  const isOfPrograms = (path: string) =>
    path.startsWith(atHome) && /^(?:\.|Library|AppData)/.test(path.slice(atHome.length))
  // What is dropped here is covered by the one sentence of HIDDEN_AT_HOME.
  const ignored = home === null ? leftOut.ignored : leftOut.ignored.filter(path => !isOfPrograms(path))
  const parts = [
    ...(ended === 'full' ? [`There are more ${what}; narrow the search.`] : []),
    ...(ended === 'late' ? ['The search was stopped after a minute; there may be more.'] : []),
    ...listed('Not searched', ignored, way),
    ...(home === null ? [] : [HIDDEN_AT_HOME]),
    ...listed('PDFs, whose text only Read gives', leftOut.binary.filter(isPdf), way),
    ...listed(
      'Binary, and so not searched to the end',
      leftOut.binary.filter(path => !isPdf(path)),
      way,
    ),
    ...listed('Links, and so not followed', leftOut.links, way),
    ...listed('Unreadable', unreadable, way),
  ]
  return parts.length > 0 ? [`(${parts.join(' ')})`] : []
}

/** The highest first: they say most. There may be a hundred thousand. */
function listed(title: string, paths: string[], way: (path: string) => string): string[] {
  if (paths.length === 0) return []
  const depth = (path: string) => path.split(/[\\/]/).length
  // A sorted copy, so the search's own list keeps its order.
  const sorted = paths.toSorted((one, other) => depth(one) - depth(other) || (one < other ? -1 : 1))
  const more = paths.length > 8 ? ` and ${paths.length - 8} more` : ''
  // `way` resolves the working folder at each call, so it runs only for the eight that are shown.
  // Of 11 paths the rest reads "and 3 more".
  return [`${title}: ${sorted.slice(0, 8).map(way).join(', ')}${more}.`]
}

export const searchTools: Tool[] = [find, grep]
