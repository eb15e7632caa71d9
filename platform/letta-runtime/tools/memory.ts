// The companion's own memory: Markdown files in a git repository, each change a commit.
import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import type { Memory } from '../store/store.ts'
import { listAttached, readAttached, searchArchives } from './archives.ts'
import { closestLines, writtenLines } from './closest-lines.ts'
import { replaceText } from './replace-text.ts'
import { type Input, optional, record, string, type Tool, type ToolContext, text } from './tool.ts'

const path = string('Path of the file in the memory, such as "facts.md" or "people/ana.md"')
const reason = string('Why, in a few words')

export const noSuchFile = (file: string) => `There is no file ${file} in the memory.`

const look: Tool = {
  name: 'Memory',
  description:
    'Looks into your memory: with path one file, with query the lines that speak of it, with neither the list of files. It also reaches past conversations that were imported from other apps, and repositories that are attached to you.',
  parameters: record({ path, query: string('What to look for') }),
  kind: 'look',
  async run(input, context) {
    // A link to a folder means its index.
    const wanted = optional(input, 'path')?.replace(/\/$/, '/MEMORY.md')
    if (wanted) {
      // Looking for what isn't there yet is no failure.
      return (await existing(wanted, context)) ?? (await readAttached(context.memory, wanted)) ?? noSuchFile(wanted)
    }
    const query = optional(input, 'query')
    const lines = await (query === undefined ? listFiles(context.memory) : search(query, context))
    return lines.join('\n') || (query === undefined ? 'The memory is empty.' : 'Nothing in the memory speaks of that.')
  },
}

async function listFiles(memory: Memory): Promise<string[]> {
  const notes = await memory.notes()
  return [
    ...notes.map(({ relative_path, description }) => `- ${relative_path}${description ? `: ${description}` : ''}`),
    ...(await listAttached(memory)),
  ]
}

/** The companion's own notes come first, and no amount of history crowds them out. */
async function search(query: string, { memory, signal }: ToolContext): Promise<string[]> {
  const lines = (await memory.notes())
    .filter(entry => entry.kind === 'markdown' && !entry.relative_path.startsWith('skills/'))
    .flatMap(({ relative_path, content }) => writtenLines(relative_path, content))
  const own = closestLines(lines, query).slice(0, 30)
  return [...own.map(({ place, line }) => `${place}: ${line}`), ...(await searchArchives(memory, query, signal))]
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

const changes = new WeakMap<Memory, OneAtATime>()

/** Each reads the file and then writes it: two calls at once would lose each other's change. */
const oneAfterAnother = (tool: Tool): Tool => ({
  ...tool,
  run(input, context) {
    const serial = changes.get(context.memory) ?? new OneAtATime()
    changes.set(context.memory, serial)
    return serial.run(async () => await tool.run(input, context))
  },
})

export const memoryTools: Tool[] = [look, ...[insert, replace, rewrite].map(oneAfterAnother)]
