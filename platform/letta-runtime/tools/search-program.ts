// ripgrep: it searches beside the runtime, so that no file and no pattern can hold up a chat.
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, dirname, join, matchesGlob, relative } from 'node:path'
import { lookalikes, looksOf } from '../../../ground/lookalikes.ts'
import { messageOf } from '../../../ground/message-of.ts'
import { isInside, personsHome, realPath } from './places.ts'

const MOST_MS = 60_000

export interface Search {
  /** Each without its line break. */
  lines: Buffer[]
  /** Folders and files that it passed over, by why. */
  leftOut: { ignored: string[]; binary: string[]; links: string[] }
  unreadable: string[]
  ended: 'whole' | 'full' | 'late'
}

/** Beside the script when it is built, else among the packages. */
async function programPath(): Promise<string> {
  const beside = join(dirname(import.meta.dirname), process.platform === 'win32' ? 'rg.exe' : 'rg')
  return existsSync(beside) ? beside : (await import('@vscode/ripgrep')).rgPath
}

/** Hidden files are searched too. Of these folders the last ones hold the runtime's keys. */
const PLACES = ['--hidden', ...['node_modules', '.git', '.letta'].flatMap(name => ['--iglob', `!${name}`])]

/** On macOS, documents in iCloud and other clouds lie in "Library". */
const LIBRARIES: Partial<Record<NodeJS.Platform, string>> = {
  darwin: '/Library/{[!cm],c[!l],m[!o]}*',
  win32: '/AppData',
  linux: '/snap',
}

/**
 * What programs keep for themselves in the person's home: keys, and many times more files than the person has. The names of
 * the files right there are found.
 */
function ofPrograms(what: 'names' | 'text', home: string): string[] {
  // In a pattern these signs of a name would mean more than themselves.
  const place = home && `/${home.replaceAll('\\', '/').replace(/[*?[\]{}]/g, '[$&]')}`
  const kept = [what === 'names' ? '/.*/' : '/.*', LIBRARIES[process.platform] ?? []].flat()
  return kept.flatMap(at => ['--iglob', `!${place}${at}`])
}

/** The way from the folder to the person's home, if that lies in it; nothing for the home itself. */
export function homeIn(folder: string): string | null {
  const home = realPath(personsHome())
  return isInside(folder, home) ? relative(folder, home) : null
}

/** Where Linux shows its own workings as files, nobody keeps any, and to look through them takes most of a minute. */
const WORKINGS = ['--iglob', '!/proc', '--iglob', '!/sys']

function placesIn(folder: string, what: 'names' | 'text'): string[] {
  const home = homeIn(folder)
  const places = folder === '/' ? [...PLACES, ...WORKINGS] : PLACES
  return home === null ? places : [...places, ...ofPrograms(what, home)]
}

interface Wish {
  /** How many lines at most. */
  most: number
  signal: AbortSignal
}

/** Lists the files below the folder that fit the pattern. */
export const listFiles = (folder: string, only: string, wish: Wish) => searchThose(folder, ['--files', '.'], only, wish)

/** `args` end with what is searched. */
export const searchFiles = (folder: string, args: string[], only: string | undefined, wish: Wish) =>
  only === undefined
    ? run(folder, ['--debug', ...placesIn(folder, 'text'), ...args], wish)
    : searchThose(folder, args, only, wish, ['--text', '--files-with-matches', '--regexp', '\\x00', '.'])

/**
 * Its log would have a line for every file that doesn't fit, and take many times as long as the search. So what it passes
 * over is looked up beside it. `binary`: how to find those that it doesn't search to the end.
 */
async function searchThose(
  folder: string,
  args: string[],
  only: string,
  wish: Wish,
  binary?: string[],
): Promise<Search> {
  const enough = new AbortController()
  const signal = AbortSignal.any([wish.signal, enough.signal])
  const allowed = placesIn(folder, binary ? 'text' : 'names')
  const places = ['--iglob', inAllForms(only), ...allowed]
  // What fails here fails in the search as well.
  const beside = (args: string[], most: number) => run(folder, args, { most, signal }).catch(() => null)
  const looking = beside(['--debug', ...allowed, '--files', '.'], 0)
  const lookingInside = binary && beside([...places, ...binary], wish.most)
  try {
    const search = await run(folder, [...places, ...args], wish)
    if (search.ended !== 'whole') return search
    const { ignored = [], links = [] } = (await looking)?.leftOut ?? {}
    // A file that fits is found although it is ignored elsewhere.
    const found = await Promise.all(ignored.map(path => stat(join(folder, path)).catch(() => null)))
    search.leftOut = {
      ignored: ignored.filter((_, index) => found[index]?.isDirectory()),
      binary: (await lookingInside)?.lines.map(line => plainPath(line.toString())) ?? [],
      links: links.filter(path => fits(path, only)),
    }
    return search
  } finally {
    enough.abort()
  }
}

/** A folder may be called "[id]", which is a set of letters here; and what looks the same counts as the same. */
const inAllForms = (pattern: string) =>
  pattern
    .replace(/\[+[\w.-]+\]+/g, name => `{${name},${name.replace(/[[\]]/g, '[$&]')}}`)
    .normalize()
    .replace(/\[[^\]]*\]|[ '"]|[^\0-\x7f]/gu, part => {
      if (part.startsWith('[')) return part
      const forms = lookalikes(part)
      return forms.length > 1 ? `{${forms.join(',')}}` : part
    })

/** As the search program sees it, which knows no difference between large and small letters here. */
export function fits(path: string, pattern: string): boolean {
  const [name, wanted] = [path, pattern.replace(/^\//, '')].map(text => looksOf(text).toLowerCase()) as [string, string]
  if (pattern.startsWith('!') || name === wanted) return true
  return matchesGlob(pattern.includes('/') ? name : basename(name), wanted)
}

async function run(folder: string, args: string[], { most, signal }: Wish): Promise<Search> {
  const program = await programPath()
  signal.throwIfAborted()
  const child = spawn(program, ['--no-config', ...args], {
    cwd: folder,
    windowsHide: true,
    stdio: ['ignore', most > 0 ? 'pipe' : 'ignore', 'pipe'],
  })
  const search: Search = { lines: [], leftOut: { ignored: [], binary: [], links: [] }, unreadable: [], ended: 'whole' }
  const failure: string[] = []
  const end = (why: Search['ended']) => {
    if (search.ended === 'whole') search.ended = why
    child.kill('SIGKILL')
  }
  const stop = () => end('late')
  const timer = setTimeout(stop, MOST_MS)
  signal.addEventListener('abort', stop)
  eachLine(child.stdout, line => {
    if (search.lines.length < most) search.lines.push(line)
    else end('full')
  })
  eachLine(child.stderr, line => note(line.toString(), search, failure))
  try {
    const code = await new Promise<number | null>((resolve, reject) => {
      child.on('error', error => reject(new Error(`The search program could not be started: ${messageOf(error)}`)))
      child.on('close', resolve)
    })
    signal.throwIfAborted()
    if (code === 2 && search.unreadable.length === 0) throw new Error(failure.join('\n') || 'The search failed.')
    return search
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', stop)
  }
}

function eachLine(stream: NodeJS.ReadableStream | null, take: (line: Buffer) => void): void {
  let rest: Buffer = Buffer.alloc(0)
  stream?.on('data', (piece: Buffer) => {
    const bytes = rest.length > 0 ? Buffer.concat([rest, piece]) : piece
    let at = 0
    for (let stop = bytes.indexOf(10); stop >= 0; stop = bytes.indexOf(10, at)) {
      take(bytes.subarray(at, stop))
      at = stop + 1
    }
    rest = bytes.subarray(at)
  })
  stream?.on('end', () => rest.length > 0 && take(rest))
}

/** It tells what it passed over only in its log. */
function note(line: string, { leftOut, unreadable }: Search, failure: string[]): void {
  const passed =
    /^rg: DEBUG\|.*?: ignoring (.+?): (?:(Ignore\(IgnoreMatch\()|found binary data|failed to pass.*?(is_symlink: true))/.exec(
      line,
    )
  if (passed) {
    const [, path, isIgnored, isLink] = passed
    const paths = isLink ? leftOut.links : isIgnored ? leftOut.ignored : leftOut.binary
    paths.push(plainPath(path!))
    return
  }
  if (/^rg: (?:DEBUG|TRACE|INFO)\|/.test(line)) return
  const refused = /^rg: (.+?): .*\(os error \d+\)$/.exec(line)
  if (refused) unreadable.push(plainPath(refused[1]!))
  else failure.push(line)
}

export const plainPath = (path: string) => path.replace(/^\.[\\/]/, '')
