// The companion's own memory: Markdown files in a git repository, each change a commit.
import { replaceText } from './files.ts'
import { type Input, optional, record, string, type Tool, type ToolContext, text } from './tool.ts'

const path = string('Path of the file in the memory, such as "facts.md" or "people/ana.md"')
const reason = string('Why, in a few words')

const look: Tool = {
  name: 'Memory',
  description:
    'Looks into your memory: with path one file, with query the lines that speak of it, with neither the list of files.',
  parameters: record({ path, query: string('What to look for') }),
  kind: 'look',
  async run(input, { memory }) {
    const wanted = optional(input, 'path')
    if (wanted) return await memory.read(wanted)
    const { entries } = await memory.list()
    const query = optional(input, 'query')
    if (query === undefined) {
      const lines = entries.map(entry => `- ${entry.relative_path}${entry.description ? `: ${entry.description}` : ''}`)
      return lines.join('\n') || 'The memory is empty.'
    }
    const files = entries.filter(entry => entry.kind === 'markdown' && !entry.relative_path.startsWith('skills/'))
    const hits = files.flatMap(({ relative_path, content }) =>
      content.split('\n').map((line, index) => ({ place: `${relative_path}:${index + 1}`, line: line.trim() })),
    )
    return bestMatches(hits, query) || 'Nothing in the memory speaks of that.'
  },
}

const COMMON = new Set(
  'a an and are as at be been but by can could did do does for from had has have how i in is it its know me my of on or our remember say she he so tell that the their them they this to told was we were what when where which who why will with would you your called'.split(
    ' ',
  ),
)

const wordsOf = (text: string) =>
  (text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [])
    .filter(word => !COMMON.has(word))
    .map(word => word.replace(/s$/, ''))

/** The lines with the most words of the query. A query of common words alone ("What do you remember?") finds all. */
function bestMatches(lines: { place: string; line: string }[], query: string): string {
  const wanted = new Set(wordsOf(query))
  const written = lines.filter(({ line }) => line !== '' && !line.startsWith('#'))
  const scored = written.map(hit => ({ ...hit, score: new Set(wordsOf(hit.line)).intersection(wanted).size }))
  const best = Math.max(0, ...scored.map(({ score }) => score))
  const found = wanted.size === 0 ? scored : scored.filter(({ score }) => score > 0 && score >= best - 1)
  return found
    .sort((one, other) => other.score - one.score)
    .slice(0, 30)
    .map(({ place, line }) => `${place}: ${line}`)
    .join('\n')
}

const insert: Tool = {
  name: 'memory_insert',
  description: 'Adds text at the end of a memory file. The file is made when it is missing.',
  parameters: record({ path, text: string('What to add'), description: string('What a new file is about'), reason }, [
    'path',
    'text',
  ]),
  kind: 'memory',
  async run(input, context) {
    const file = text(input, 'path')
    const added = text(input, 'text')
    const old = await existing(file, context)
    const content =
      old === null ? newFile(file, optional(input, 'description') ?? added, added) : `${old.trimEnd()}\n${added}\n`
    return await save(file, content, input, context)
  },
}

const replace: Tool = {
  name: 'memory_replace',
  description: 'Replaces a piece of text in a memory file; an empty new text takes it out.',
  parameters: record(
    { path, old_string: string('The text as it stands'), new_string: string('The new text'), reason },
    ['path', 'old_string', 'new_string'],
  ),
  kind: 'memory',
  async run(input, context) {
    const file = text(input, 'path')
    const content = replaceText(await context.memory.read(file), text(input, 'old_string'), text(input, 'new_string'))
    return await save(file, content, input, context)
  },
}

const rewrite: Tool = {
  name: 'memory_rethink',
  description: 'Writes a whole memory file anew, its front matter included. Without content the file is deleted.',
  parameters: record({ path, content: string('The whole new text'), reason }, ['path']),
  kind: 'memory',
  async run(input, context) {
    const file = text(input, 'path')
    const content = optional(input, 'content')
    if (content !== undefined) return await save(file, content, input, context)
    await context.memory.delete(file, message(input, `Delete ${file}`, context))
    return `Deleted ${file}.`
  },
}

async function existing(file: string, { memory }: ToolContext): Promise<string | null> {
  try {
    return await memory.read(file)
  } catch (error) {
    if (String(error).includes('File not found')) return null
    throw error
  }
}

const newFile = (file: string, description: string, content: string) => {
  const name = file.split('/').at(-1)!.replace(/\.md$/, '')
  const about = description.replace(/\s+/g, ' ').trim().slice(0, 150)
  return file.endsWith('MEMORY.md') ? `${content}\n` : `---\nname: ${name}\ndescription: ${about}\n---\n\n${content}\n`
}

const message = (input: Input, otherwise: string, { commitPrefix }: ToolContext) =>
  commitPrefix + (optional(input, 'reason') ?? otherwise).split('\n')[0]!.slice(0, 200)

/** A refused text is taken out again, so that the memory stays clean. */
async function save(file: string, content: string, input: Input, context: ToolContext): Promise<string> {
  const before = await existing(file, context)
  try {
    await context.memory.write(file, content, message(input, `Update ${file}`, context))
  } catch (error) {
    await (before === null ? context.memory.delete(file) : context.memory.write(file, before)).catch(() => {})
    throw error
  }
  return `Saved ${file}.`
}

export const memoryTools: Tool[] = [look, insert, replace, rewrite]
