// The files with which an agent's memory begins.
import type { FileChange } from './git.ts'

export type MemoryBlock = { label: string; value: string; description?: string }

/**
 * Without blocks there is still MEMORY.md. A block labelled `persona` without a description
 * becomes `persona.md` with `description: persona`.
 */
export function memoryFiles(blocks: MemoryBlock[]): FileChange[] {
  return [
    { path: 'MEMORY.md', content: '# Memory\n' },
    ...blocks.map(({ label, value, description }) => ({
      path: `${label}.md`,
      content: `---\nname: ${label}\ndescription: ${description ?? label}\n---\n${value}\n`,
    })),
  ]
}
