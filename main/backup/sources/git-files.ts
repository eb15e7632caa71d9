// What git keeps of a history, looked at without starting it: a process takes longer than all the rest of a look.
import { lstatSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { breathe } from '../../system/breathe.ts'
import { readSafe } from '../native/safe-read.ts'

const REFERENCES = ['HEAD', 'refs', 'packed-refs']

export interface Reference {
  path: string
  bytes: Buffer
}

/** The files that say where the history's names lead. */
export async function referencesIn(gitDir: string): Promise<Reference[]> {
  return (await Promise.all(REFERENCES.map(name => filesAt(gitDir, name)))).flat()
}

async function filesAt(gitDir: string, path: string): Promise<Reference[]> {
  const absolute = join(gitDir, path)
  const status = lstatSync(absolute, { throwIfNoEntry: false })
  if (!status) return []
  if (!status.isDirectory()) return [{ path, bytes: await readSafe(absolute) }]
  const files: Reference[] = []
  for (const name of readdirSync(absolute).sort()) files.push(...(await filesAt(gitDir, join(path, name))))
  return files
}

/** Fails unless the folder holds nothing but plain files; tells by what its objects would show that they changed. */
export async function objectMarks(gitDir: string, path = ''): Promise<string[]> {
  const marks: string[] = []
  // There may be thousands, and a look that is awaited costs several times as much.
  for (const name of readdirSync(join(gitDir, path)).sort()) {
    const pause = breathe()
    if (pause) await pause
    const inner = join(path, name)
    const status = lstatSync(join(gitDir, inner), { bigint: true })
    if (status.isDirectory()) marks.push(...(await objectMarks(gitDir, inner)))
    else if (!status.isFile() || status.nlink !== 1n) throw new Error('Unsafe recovery Git path')
    else if (inner.startsWith('objects')) {
      marks.push([inner, status.ino, status.size, status.mtimeNs, status.ctimeNs].join(' '))
    }
  }
  return marks
}

/** An object that changes is another file; the references are small enough to be compared themselves. */
export const comparable = (references: Reference[]) =>
  references.map(({ path, bytes }) => [path, bytes.toString('base64')])
