// What this computer keeps of a backup folder, a value in each line. It is only believed whole: what is deleted or no
// longer read rests on it, so one damaged digit would be too much.
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { breathe } from '../../system/breathe.ts'
import { objectHash } from '../digests.ts'
import { linesOf } from '../lines.ts'
import { writeAtomic } from './folder-files.ts'

/** False for a file that isn't there, is damaged or has another heading. */
export async function readLines(path: string, heading: string, take: (value: never) => void): Promise<boolean> {
  try {
    const bytes = await readFile(path)
    const body = bytes.subarray(0, -65)
    if (bytes.toString('latin1', body.length) !== `${await objectHash(body)}\n`) return false
    const lines = linesOf(body)
    if (lines.next().value !== heading) return false
    for (const line of lines) {
      const pause = breathe()
      if (pause) await pause
      take(JSON.parse(line) as never)
    }
    return true
  } catch {
    return false
  }
}

/** What can't be written is found out again the next time. */
export async function writeLines(path: string, heading: string, values: Iterable<unknown>): Promise<void> {
  const hash = createHash('sha256')
  const parts: Buffer[] = []
  let lines = [heading]
  const endPart = () => {
    const part = Buffer.from(`${lines.join('\n')}\n`)
    hash.update(part)
    parts.push(part)
    lines = []
  }
  for (const value of values) {
    lines.push(JSON.stringify(value))
    if (lines.length < 1000) continue
    endPart()
    await breathe()
  }
  if (lines.length > 0) endPart()
  await writeAtomic(
    path,
    (async function* () {
      yield* parts
      yield Buffer.from(`${hash.digest('hex')}\n`)
    })(),
  ).catch(() => {})
}
