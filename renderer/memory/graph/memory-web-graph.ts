// A memory as a web: its files are the nodes, their [[links]] the edges, their folders the categories.
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { fileName, INDEX } from '../files/memory-paths.ts'

export interface MemoryNode {
  /** The file's path. */
  id: string
  /** Its name. */
  label: string
  /** Its first heading. */
  title?: string
  /** Its category. The empty text is one too: that of the files which have no other. */
  group: string
  kind: 'core' | 'skill' | 'external'
}

/** Without a direction; `source` is the file that mentioned the other first. */
export interface MemoryLink {
  source: string
  target: string
}

/** Never changed: other files give another graph. */
export interface MemoryWebGraph {
  nodes: MemoryNode[]
  edges: MemoryLink[]
  /** The one with the most files first. */
  groups: string[]
}

export const localeOrder = new Intl.Collator().compare

const ROOT_CATEGORIES = ['persona', 'human', 'relationship']

export function groupOf(path: string): string {
  if (/^(?:system\/)?companion-guidance-[a-z0-9-]+\.md$/i.test(path)) return 'persona'
  const [first, second, third] = path.split('/') as [string, ...string[]]
  if (second === undefined) return ROOT_CATEGORIES.find(name => name === first.replace(/\.md$/, '')) ?? ''
  if (first !== 'system') return first
  return third === undefined ? second.replace(/\.md$/, '') : second
}

export function kindOf({ system, path }: MemoryFile): MemoryNode['kind'] {
  if (system) return 'core'
  return path.startsWith('skills/') ? 'skill' : 'external'
}

/** Always from the memory's root. */
function resolveReference(reference: string, paths: ReadonlySet<string>): string | undefined {
  const path = reference
    .trim()
    .replace(/^\.?\/+/, '')
    .replaceAll('\\', '/')
  return [path, `${path}.md`].find(choice => paths.has(choice))
}

/** One by one: a heading mostly stands at the top of a long text. */
function* linesOf(text: string): Generator<string> {
  for (let start = 0; start <= text.length; ) {
    const found = text.indexOf('\n', start)
    const end = found === -1 ? text.length : found
    yield text.slice(start, end)
    start = end + 1
  }
}

/** The first level-one heading outside code fences. */
export function memoryHeading(content: string): string | undefined {
  let fence: string | undefined
  for (const line of linesOf(content)) {
    const mark = /^\s{0,3}(```|~~~)/.exec(line)?.[1]
    if (mark) {
      if (!fence) fence = mark
      else if (fence === mark) fence = undefined
    } else if (!fence && /^ {0,3}#\s/.test(line)) {
      const heading = line
        .trim()
        .slice(1)
        .replace(/(?<!#)#+$/, '')
        .trim()
      if (heading) return heading
    }
  }
  return undefined
}

function linksOf(files: MemoryFile[]): MemoryLink[] {
  const paths = new Set(files.map(({ path }) => path))
  const links = new Map<string, MemoryLink>()
  for (const { path: source, references } of files) {
    for (const reference of references) {
      const target = resolveReference(reference, paths)
      if (target === undefined || target === source) continue
      const pair = [source, target].sort().join('\0')
      if (!links.has(pair)) links.set(pair, { source, target })
    }
  }
  return [...links.values()]
}

export function buildMemoryGraph(all: MemoryFile[], { hideRootIndex = false } = {}): MemoryWebGraph {
  const files = hideRootIndex ? all.filter(({ path }) => path !== INDEX) : all
  const nodes = files.map(file => {
    const title = memoryHeading(file.content)
    const { path } = file
    return { id: path, label: fileName(path), ...(title && { title }), group: groupOf(path), kind: kindOf(file) }
  })
  const groups = [...Map.groupBy(nodes, ({ group }) => group)]
    .sort(([a, ofA], [b, ofB]) => ofB.length - ofA.length || localeOrder(a, b))
    .map(([name]) => name)
  return { nodes, edges: linksOf(files), groups }
}
