// Bare git repositories, each a folder: made with a first commit, read and written file by file.
import { spawn } from 'node:child_process'
import { mkdir, readFile as readPlainFile, writeFile } from 'node:fs/promises'
import { devNull } from 'node:os'
import { join } from 'node:path'
import { isMissing } from '../../../ground/error-code.ts'

const MAIN = 'refs/heads/main'
const AUTHOR = 'Ruror Oviva <cloud@localhost>'

/** Nothing of the person's own git settings, hooks and credentials takes part. */
export const GIT_ENVIRONMENT = {
  PATH: process.env.PATH ?? '',
  ...(process.env.SystemRoot && { SystemRoot: process.env.SystemRoot }),
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_CONFIG_GLOBAL: devNull,
  GIT_TERMINAL_PROMPT: '0',
}

export type FileChange = { path: string; content: string | Buffer | null }

function git(folder: string, args: string[], input: string | Buffer = ''): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const child = spawn('git', ['--git-dir', folder, ...args], { env: GIT_ENVIRONMENT })
    const output: Buffer[] = []
    const errors: Buffer[] = []
    child.stdout.on('data', piece => output.push(piece))
    child.stderr.on('data', piece => errors.push(piece))
    child.on('error', reject)
    // git may end without having read everything; its exit status tells the story.
    child.stdin.on('error', () => {})
    child.on('close', status => {
      if (status === 0) resolve(Buffer.concat(output))
      else reject(new Error(`git ${args[0]} failed (${status}): ${Buffer.concat(errors).toString('utf8').trim()}`))
    })
    child.stdin.end(input)
  })
}

const CONFIG = `[core]
\trepositoryformatversion = 0
\tfilemode = true
\tbare = true
[http]
\treceivepack = true
[receive]
\tdenyNonFastForwards = true
`

/** An empty repository is four entries: written here, it costs no three runs of git. */
export async function createRepository(folder: string, files: FileChange[]): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await mkdir(join(folder, 'objects'))
  await mkdir(join(folder, 'refs'))
  await writeFile(join(folder, 'config'), CONFIG)
  await writeFile(join(folder, 'HEAD'), `ref: ${MAIN}\n`)
  await commit(folder, 'Begin', files, true)
}

const quoted = (path: string) => `"${path.replace(/[\\"]/g, '\\$&').replaceAll('\n', '\\n')}"`

/** One commit on main with exactly these changes; `content` null removes a file. */
export async function commit(folder: string, message: string, changes: FileChange[], first = false): Promise<void> {
  const data = (bytes: Buffer) => [Buffer.from(`data ${bytes.length}\n`), bytes, Buffer.from('\n')]
  const pieces = [
    Buffer.from(`commit ${MAIN}\ncommitter ${AUTHOR} ${Math.floor(Date.now() / 1000)} +0000\n`),
    ...data(Buffer.from(message)),
    Buffer.from(first ? '' : `from ${MAIN}^0\n`),
    ...changes.flatMap(({ path, content }) =>
      content === null
        ? [Buffer.from(`D ${quoted(path)}\n`)]
        : [Buffer.from(`M 100644 inline ${quoted(path)}\n`), ...data(Buffer.from(content))],
    ),
  ]
  await git(folder, ['fast-import', '--quiet', '--date-format=raw'], Buffer.concat(pieces))
}

/** The commit that main is at. Git moves it from its own file into a common one when it tidies up. */
export async function mainOf(folder: string): Promise<string> {
  const own = await readPlainFile(join(folder, MAIN)).catch(error => {
    if (isMissing(error)) return git(folder, ['rev-parse', MAIN])
    throw error
  })
  return own.toString('utf8').trim()
}

/** The paths of all files on main, in order. */
export async function listFiles(folder: string): Promise<string[]> {
  const listing = await git(folder, ['ls-tree', '-r', '-z', '--name-only', '--full-tree', MAIN])
  return listing.toString('utf8').split('\0').filter(Boolean)
}

export async function readFile(folder: string, path: string): Promise<Buffer | undefined> {
  try {
    return await git(folder, ['cat-file', 'blob', `${MAIN}:${path}`])
  } catch (error) {
    const names = await git(folder, ['--literal-pathspecs', 'ls-tree', '-z', '--full-tree', MAIN, '--', path])
    if (/^\d+ blob /.test(names.toString('utf8'))) throw error
    return undefined
  }
}
