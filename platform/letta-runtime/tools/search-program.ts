// ripgrep: it searches beside the runtime, so that no file and no pattern can hold up a chat.
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { messageOf } from '../../../ground/message-of.ts'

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

/** Runs it in the folder; gives at most so many lines. */
export async function searchFiles(
  folder: string,
  args: string[],
  { most, signal }: { most: number; signal: AbortSignal },
): Promise<Search> {
  const program = await programPath()
  signal.throwIfAborted()
  const child = spawn(program, ['--no-config', '--debug', ...args], {
    cwd: folder,
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe'],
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

function eachLine(stream: NodeJS.ReadableStream, take: (line: Buffer) => void): void {
  let rest: Buffer = Buffer.alloc(0)
  stream.on('data', (piece: Buffer) => {
    const bytes = rest.length > 0 ? Buffer.concat([rest, piece]) : piece
    let at = 0
    for (let stop = bytes.indexOf(10); stop >= 0; stop = bytes.indexOf(10, at)) {
      take(bytes.subarray(at, stop))
      at = stop + 1
    }
    rest = bytes.subarray(at)
  })
  stream.on('end', () => rest.length > 0 && take(rest))
}

/** It tells what it passed over only in its log. */
function note(line: string, { leftOut, unreadable }: Search, failure: string[]): void {
  const passed =
    /^rg: DEBUG\|(\w+).*?: ignoring (.+?): (?:Ignore\(IgnoreMatch\((.+)|found binary data|failed to pass.*?(is_symlink: true))/.exec(
      line,
    )
  if (passed) {
    const [, , path, match, isLink] = passed
    if (isLink) leftOut.links.push(plainPath(path!))
    else if (match === undefined) leftOut.binary.push(plainPath(path!))
    // Doesn't fit the names that were asked for.
    else if (!match.includes('UnmatchedIgnore')) leftOut.ignored.push(plainPath(path!))
    return
  }
  if (/^rg: (?:DEBUG|TRACE|INFO)\|/.test(line)) return
  const refused = /^rg: (.+?): .*\(os error \d+\)$/.exec(line)
  if (refused) unreadable.push(plainPath(refused[1]!))
  else failure.push(line)
}

export const plainPath = (path: string) => path.replace(/^\.[\\/]/, '')
