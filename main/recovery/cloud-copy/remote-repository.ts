// A repository on Ruror Oviva, and the throw-away one on this computer through which it is read or written.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { RECOVERY_AUTHOR } from '../git-history.ts'
import { passingWork } from '../passing-work.ts'

export const MAIN = 'refs/heads/main'
const LIMITS = { timeoutMs: 60_000, maxOutputBytes: 8 * 1024 * 1024 }
const SETTINGS = ['-c', 'core.hooksPath=/dev/null', '-c', 'core.fsmonitor=false', '-c', 'commit.gpgSign=false']

export class RemoteRepository {
  readonly url: string
  /** Its `.git` is the repository on this computer. */
  readonly root: string
  readonly #env: NodeJS.ProcessEnv
  readonly #temporary: string

  constructor(url: string, env: NodeJS.ProcessEnv, temporary: string) {
    this.url = url
    this.root = join(temporary, 'memory')
    this.#env = { ...env, GIT_NO_REPLACE_OBJECTS: '1', GIT_ATTR_NOSYSTEM: '1', ...RECOVERY_AUTHOR }
    this.#temporary = temporary
    mkdirSync(this.root, { mode: 0o700 })
  }

  /** Fails in git's own words: only for commands that stay on this computer. */
  run(args: string[], input = '', limits = LIMITS): Promise<Buffer> {
    const command = ['--git-dir', join(this.root, '.git'), ...SETTINGS, ...args]
    return passingWork.git(command, { cwd: this.#temporary, env: this.#env, input, ...limits })
  }

  /** What git says of a failure may quote the service, so none of it is passed on. */
  async git(args: string[], input?: string): Promise<string> {
    const output = await this.run(args, input).catch(() => {
      throw new Error('Cloud recovery Git operation failed; destination retained, no automatic retry')
    })
    return output.toString().trim()
  }

  async createBare(): Promise<void> {
    await this.git(['init', '--bare', '--template='])
  }

  /** Gives the id at which `check` stands afterwards. */
  async fetch(from: string, to: string, check = to): Promise<string> {
    await this.git(['fetch', '--no-recurse-submodules', '--no-write-fetch-head', this.url, `${from}:${to}`])
    return this.resolve(check)
  }

  resolve(name: string): Promise<string> {
    return this.git(['rev-parse', '--verify', name])
  }

  /** Of all references, when none is named. */
  listing(...patterns: string[]): Promise<string> {
    return this.git(['ls-remote', '--refs', this.url, ...patterns])
  }

  async remoteHead(): Promise<string> {
    const id = /^([0-9a-f]{40}|[0-9a-f]{64})\s+refs\/heads\/main$/.exec(await this.listing(MAIN))?.[1]
    if (!id) throw new Error('Cloud destination has no unambiguous main seed')
    return id
  }
}
