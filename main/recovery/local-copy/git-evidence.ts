// Proves that a copy's history is whole, and says where its references stand. Git runs in a folder of its own and reads
// the copy's objects in place: neither the copy's configuration nor its hooks take part, and nothing is written there.
import { existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { comparable, objectMarks, type Reference, referencesIn } from '../../backup/sources/git-files.ts'
import { jsonDigest } from '../../system/sha256.ts'
import { passingWork } from '../passing-work.ts'
import { safeRead } from './plain-file.ts'
import { directory } from './real-folders.ts'

const LIMITS = { timeoutMs: 60_000, maxOutputBytes: 16 * 1024 * 1024 }
const BORROWED_HISTORY = ['objects/info/alternates', 'objects/info/http-alternates', 'shallow']

/** What was proven last for each history. Proving takes seven processes, and a handover looks a dozen times. */
const proven = new Map<string, { mark: string; evidence: Buffer }>()

export async function gitEvidence(gitDir: string): Promise<Buffer> {
  const objects = await objectMarks(directory(gitDir))
  if (BORROWED_HISTORY.some(path => existsSync(join(gitDir, path)))) {
    throw new Error('Recovery Git history is not self-contained')
  }
  const format = await objectFormatOf(gitDir)
  const references = await referencesIn(gitDir)
  const mark = jsonDigest([format, objects, comparable(references)])
  const known = proven.get(gitDir)
  if (known?.mark === mark) return known.evidence
  const evidence = await prove(gitDir, format, references)
  proven.set(gitDir, { mark, evidence })
  return evidence
}

async function prove(gitDir: string, format: string, references: Reference[]): Promise<Buffer> {
  const own = passingWork.makeFolder('tallowmere-local-readback-')
  const env: NodeJS.ProcessEnv = {
    PATH: process.env.PATH,
    HOME: own,
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: '/dev/null',
    GIT_NO_REPLACE_OBJECTS: '1',
    GIT_OPTIONAL_LOCKS: '0',
  }
  async function git(...args: string[]): Promise<string> {
    const command = ['--git-dir', own, '-c', 'core.hooksPath=/dev/null', '-c', 'core.fsmonitor=false', ...args]
    return (await passingWork.git(command, { cwd: own, env, ...LIMITS })).toString().trim()
  }

  try {
    await git('init', '--bare', '--template=', `--object-format=${format}`)
    env.GIT_OBJECT_DIRECTORY = join(gitDir, 'objects')
    for (const { path, bytes } of references) {
      await mkdir(dirname(join(own, path)), { recursive: true })
      await writeFile(join(own, path), bytes)
    }
    await git('fsck', '--connectivity-only', '--no-reflogs')
    const head = await git('rev-parse', '--verify', 'HEAD^{commit}')
    const refs = (await git('for-each-ref', '--format=%(objectname) %(refname)')).split('\n').sort()
    const headTarget = (await readFile(join(own, 'HEAD'), 'utf8')).trim()
    return Buffer.from(JSON.stringify({ head, headTarget, refs }))
  } finally {
    await passingWork.removeFolder(own)
  }
}

/** All that is taken from the copy's configuration: the objects can't be read without it. */
async function objectFormatOf(gitDir: string): Promise<string> {
  const config = join(gitDir, 'config')
  return existsSync(config) && /objectformat\s*=\s*sha256/i.test(`${await safeRead(config)}`) ? 'sha256' : 'sha1'
}
