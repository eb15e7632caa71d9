import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeFileAtomically } from '../../../ground/files/atomic-file.ts'

/** An owner-only folder of JSON records, each named by an id and `ending`. What is written has reached the disk. */
export function recordFolder<Content>(directory: string, ending: string, invalidId: string) {
  function pathOf(id: string): string {
    if (!/^[0-9a-f-]{36}$/.test(id)) throw new Error(invalidId)
    return join(directory, `${id}${ending}`)
  }

  return {
    /** Undefined when there is no such record. */
    read(id: string): Content | undefined {
      try {
        return JSON.parse(readFileSync(pathOf(id), 'utf8'))
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
        throw error
      }
    },

    write(id: string, content: Content): void {
      const path = pathOf(id)
      mkdirSync(directory, { recursive: true, mode: 0o700 })
      writeFileAtomically(path, JSON.stringify(content), { flushFolder: true })
    },
  }
}
