// Proves that a copy's history is whole, and says where its references stand. Git runs in a folder of its own and reads
// the copy's objects in place: neither the copy's configuration nor its hooks take part, and nothing is written there.
import { existsSync } from 'node:fs'
import { lstat, mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { passingWork } from '../passing-work.ts'
import { safeRead } from './plain-file.ts'
import { directory } from './real-folders.ts'

const LIMITS = { timeoutMs: 60_000, maxOutputBytes: 16 * 1024 * 1024 }
const BORROWED_HISTORY = ['objects/info/alternates', 'objects/info/http-alternates', 'shallow']

export async function gitEvidence(gitDir: string): Promise<Buffer> {
  await assertPlainTree(directory(gitDir))
  if (BORROWED_HISTORY.some(path => existsSync(join(gitDir, path)))) {
    throw new Error('Recovery Git history is not self-contained')
  }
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
    await git('init', '--bare', '--template=', `--object-format=${await objectFormatOf(gitDir)}`)
    env.GIT_OBJECT_DIRECTORY = join(gitDir, 'objects')
    for (const name of ['HEAD', 'refs', 'packed-refs']) {
      if (existsSync(join(gitDir, name))) await copyTree(join(gitDir, name), join(own, name))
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

async function assertPlainTree(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const status = await lstat(join(folder, name))
    if (status.isDirectory()) await assertPlainTree(join(folder, name))
    else if (!status.isFile() || status.nlink !== 1) throw new Error('Unsafe recovery Git path')
  }
}

/** All that is taken from the copy's configuration: the objects can't be read without it. */
async function objectFormatOf(gitDir: string): Promise<string> {
  const config = join(gitDir, 'config')
  return existsSync(config) && /objectformat\s*=\s*sha256/i.test(`${await safeRead(config)}`) ? 'sha256' : 'sha1'
}

async function copyTree(from: string, to: string): Promise<void> {
  if (!(await lstat(from)).isDirectory()) return writeFile(to, await safeRead(from))
  await mkdir(to, { recursive: true })
  for (const name of await readdir(from)) await copyTree(join(from, name), join(to, name))
}
