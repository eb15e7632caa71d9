import { randomBytes } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { writeFileAtomically } from '../../ground/files/atomic-file.ts'

/** Replaces a file so that the new content outlives a power cut once this returns. Missing folders are made. */
export function writeDurable(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  writeFileAtomically(path, content, { temporary: temporaryBeside(path), flushFolder: true })
}

/** A name that no other writer uses, also on another computer that shares the folder. */
export const temporaryBeside = (path: string) => `${path}.${process.pid}.${randomBytes(4).toString('hex')}.tmp`
