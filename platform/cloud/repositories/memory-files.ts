// The files with which an agent's memory begins.
import type { FileChange } from './git.ts'

export type MemoryBlock = { label: string; value: string; description?: string | undefined }

/**
 * Label and description each go into one line of the front matter and the index, which a line
 * break would tear apart.
 */
const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()

export function memoryFiles(blocks: MemoryBlock[]): FileChange[] {
  const files = blocks.map(({ label, value, description }) => {
    const name = oneLine(label)
    const about = oneLine(description ?? '') || `Core memory: ${name}`
    // Each run of other characters becomes one hyphen: "human / notes" gives "human-notes.md".
    // Letters of any script stay.
    const path = `${name.replace(/[^\p{L}\p{N}_-]+/gu, '-')}.md`
    return {
      path,
      line: `- [${name}](${path}): ${about}\n`,
      content: `---\nname: ${name}\ndescription: ${about}\n---\n\n${value}\n`,
    }
  })
  const index = ['# Memory\n', ...(files.length > 0 ? ['\n'] : []), ...files.map(({ line }) => line)].join('')
  return [{ path: 'MEMORY.md', content: index }, ...files.map(({ path, content }) => ({ path, content }))]
}
