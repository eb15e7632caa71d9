// Reads what git prints of one commit.
import { CHANGES_CUT } from '../../../../bridge/requests/memory.ts'

export interface DiffLine {
  kind: 'hunk' | 'add' | 'del' | 'ctx'
  text: string
}

export interface DiffFile {
  path: string
  added: number
  removed: number
  lines: DiffLine[]
  /** What follows in the commit wasn't read. */
  isCut?: true
}

const FILE_START = 'diff --git '
const HEADER = /^(?:\+\+\+ |--- |index |new file|deleted file|similarity|rename )/
const KINDS: Record<string, DiffLine['kind']> = { '+': 'add', '-': 'del', ' ': 'ctx' }
const ESCAPES: Record<string, string> = { a: '\x07', b: '\b', t: '\t', n: '\n', v: '\v', f: '\f', r: '\r' }

/** Git puts an unusual name in quotes, with each byte outside ASCII as three octal digits. */
function unquoted(name: string): string {
  if (!name.startsWith('"')) return name
  return name.slice(1, -1).replace(/((?:\\[0-7]{3})+)|\\(.)/g, (_, octal: string | undefined, letter: string) => {
    if (octal === undefined) return ESCAPES[letter] ?? letter
    const digits = octal.split('\\').slice(1)
    return new TextDecoder().decode(Uint8Array.from(digits, byte => Number.parseInt(byte, 8)))
  })
}

/** Of "a/old b/new", in which either name may itself hold " b/". */
function pathIn(names: string): string {
  const quoted = / ("b\/(?:[^"\\]|\\.)*")$/.exec(names)?.[1]
  if (quoted) return unquoted(quoted).slice(2)
  const half = names.slice(2, (names.length - 1) / 2)
  if (names === `a/${half} b/${half}`) return half
  const second = names.indexOf(' b/')
  return second === -1 ? names : names.slice(second + 3)
}

/** The path that a header line gives the file, if it gives one. */
function pathInHeader(line: string): string | undefined {
  if (line.startsWith('rename to ')) return unquoted(line.slice('rename to '.length))
  // After a name with blanks there is a tab.
  return /^\+\+\+ "?b\//.test(line) ? unquoted(line.slice(4).replace(/\t$/, '')).slice(2) : undefined
}

export function parseUnifiedDiff(text: string): DiffFile[] {
  const files: DiffFile[] = []
  let inHeader = false
  for (const line of text.split(/\r?\n/)) {
    if (line.startsWith(FILE_START)) {
      files.push({ path: pathIn(line.slice(FILE_START.length)), added: 0, removed: 0, lines: [] })
      inHeader = true
      continue
    }
    const file = files.at(-1)
    if (!file) continue
    const kind = KINDS[line.charAt(0)]
    if (line === CHANGES_CUT) file.isCut = true
    if (inHeader && HEADER.test(line)) {
      file.path = pathInHeader(line) ?? file.path
    } else if (line.startsWith('@@')) {
      file.lines.push({ kind: 'hunk', text: line })
      inHeader = false
    } else if (kind) {
      file.lines.push({ kind, text: line.slice(1) })
      if (kind === 'add') file.added++
      if (kind === 'del') file.removed++
    }
  }
  return files
}
