// What git keeps of a history, looked at without starting it: a process takes longer than all the rest of a look.
import { existsSync } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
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
  if (!existsSync(absolute)) return []
  if (!(await lstat(absolute)).isDirectory()) return [{ path, bytes: await readSafe(absolute) }]
  const names = (await readdir(absolute)).sort()
  return (await Promise.all(names.map(name => filesAt(gitDir, join(path, name))))).flat()
}

/** Fails unless the folder holds nothing but plain files; tells by what its objects would show that they changed. */
export async function objectMarks(gitDir: string, path = ''): Promise<string[]> {
  const marks: string[] = []
  for (const name of (await readdir(join(gitDir, path))).sort()) {
    const inner = join(path, name)
    const status = await lstat(join(gitDir, inner), { bigint: true })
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
