import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { gitErrorCode, isMissing } from '../../../../ground/error-code.ts'
import { GIT_REDIRECTS } from '../../../../ground/programs/git-redirects.ts'
import { againstPrograms, asEnvironment, MEMORY_GIT } from '../../../../ground/programs/memory-git.ts'

export interface GitOptions {
  env?: Record<string, string>
  input?: string | Uint8Array
  /** Makes the repository: there are no settings of its own yet. */
  makes?: boolean
}

/** Steady output whatever the person's own settings are, and no background work. */
const SETTINGS = [
  // On Windows git stops at 260 characters otherwise, and the memory's folder alone takes most of them.
  'core.longpaths=true',
  'core.quotePath=false',
  'gc.autoDetach=false',
].flatMap(setting => ['-c', setting])

/** Runs git in a folder and gives what it printed, as bytes. */
export async function gitBytes(folder: string, args: string[], options: GitOptions = {}): Promise<Buffer> {
  const env = { ...environment(), ...options.env }
  const settings = options.makes
    ? []
    : await againstPrograms(folder, env).catch(error => {
        // Without git, or without the folder, the command itself says so.
        if (isMissing(error)) return []
        throw error
      })
  return await new Promise((resolve, reject) => {
    const child = execFile(
      'git',
      ['--literal-pathspecs', ...MEMORY_GIT, ...SETTINGS, ...args],
      {
        cwd: folder,
        env: { ...env, ...asEnvironment(settings, env) },
        encoding: 'buffer',
        maxBuffer: 256 * 1024 * 1024,
        windowsHide: true,
      },
      (error, stdout, stderr) => {
        if (!error) return resolve(stdout)
        if (isMissing(error)) return reject(new Error(missing(folder)))
        const complaint = stderr.toString().trim() || error.message
        reject(Object.assign(new Error(complaint), { status: error.code, ...gitErrorCode(complaint) }))
      },
    )
    // Git may end before it has read everything; its own failure is the one to tell.
    child.stdin?.on('error', () => {})
    child.stdin?.end(options.input)
  })
}

export async function git(folder: string, args: string[], options?: GitOptions): Promise<string> {
  return (await gitBytes(folder, args, options)).toString()
}

/** For a command that answers yes by ending with 0 and no with 1; every other end is a failure, and no answer. */
export function gitSays(folder: string, args: string[]): Promise<boolean> {
  return gitBytes(folder, args).then(
    () => true,
    error => (error.status === 1 ? false : Promise.reject(error)),
  )
}

/** Node says the same for a program and for a folder that isn't there. */
function missing(folder: string): string {
  return existsSync(folder)
    ? 'The program git is not installed. Companions keep their memory with it.'
    : `The memory folder ${folder} is missing.`
}

/** Without the variables that would lead git to another repository; reading takes no lock. */
function environment(): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = { ...process.env, GIT_OPTIONAL_LOCKS: '0', GIT_TERMINAL_PROMPT: '0', LC_ALL: 'C' }
  for (const name of GIT_REDIRECTS) delete env[name]
  return env
}
