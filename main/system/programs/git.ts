// The one way in which the main process runs git.
import { spawn } from 'node:child_process'
import { errorCode, gitErrorCode } from '../../../ground/error-code.ts'
import { endProcessTree } from '../../../ground/programs/process-tree.ts'
import { type Clock, systemClock } from '../clock.ts'

const KEPT_ERROR_BYTES = 64 * 1024

export interface GitOptions {
  cwd: string
  /** All that git gets: nothing of the application's own environment is added. */
  env: NodeJS.ProcessEnv
  /** More standard output than this stops the command. */
  maxOutputBytes: number
  /** Without one, git takes as long as it needs. */
  timeoutMs?: number
  signal?: AbortSignal
  /** Without one, the input is closed at once. */
  input?: string | Uint8Array
  /** How long a stopped command has to take its lock files away; 0 ends it by force. */
  politeMs?: number
  clock?: Clock
}

type Reason = 'not-started' | 'status' | 'time' | 'output' | 'aborted'

/** Its message is the end of what git complained of, or else a sentence on why it didn't finish. */
export class GitFailure extends Error {
  readonly reason: Reason
  /** What git ended with, when it ended by itself. */
  readonly status: number | null
  /** May name addresses and paths. */
  readonly errorOutput: string
  /** Of a command that gave too much, as much as was allowed. */
  beginning?: Buffer

  constructor(message: string, reason: Reason, status: number | null = null, errorOutput = '') {
    super(message)
    this.reason = reason
    this.status = status
    this.errorOutput = errorOutput
  }
}

/**
 * Gives the standard output of a command that ended with status 0; everything else is a `GitFailure`. A command that
 * is stopped fails only once it has ended with all that it started.
 */
export function runGit(args: readonly string[], options: GitOptions): Promise<Buffer> {
  const { cwd, env, maxOutputBytes, timeoutMs, signal, input, politeMs = 1000, clock = systemClock } = options
  return new Promise((resolve, reject) => {
    const aborted = () => new GitFailure('git was stopped.', 'aborted')
    if (signal?.aborted) return reject(aborted())
    let child: ReturnType<typeof start>
    try {
      child = start(args, cwd, env)
    } catch (error) {
      return reject(notStarted(error))
    }

    let isOver = false
    /** True for the first of the ways in which a run can end. */
    function ends(): boolean {
      if (isOver) return false
      isOver = true
      cancelTimer?.()
      signal?.removeEventListener('abort', abort)
      return true
    }
    function stop(failure: GitFailure): void {
      if (!ends()) return
      endProcessTree(child, { politeMs })
        .catch(error => console.warn(`[tallowmere] git couldn't be stopped: ${error.message}`))
        .then(() => reject(failure))
    }
    const abort = () => stop(aborted())
    const timeUp = () => stop(new GitFailure('git took too long and was stopped.', 'time'))
    const cancelTimer = timeoutMs === undefined ? undefined : clock.after(timeoutMs, timeUp)
    signal?.addEventListener('abort', abort)
    child.on('error', error => ends() && reject(notStarted(error)))
    if (child.pid === undefined) return

    const output: Buffer[] = []
    let outputBytes = 0
    let complaint = Buffer.alloc(0)
    child.stdout.on('data', (part: Buffer) => {
      outputBytes += part.length
      if (outputBytes <= maxOutputBytes) return void output.push(part)
      const failure = new GitFailure('git gave more output than Tallowmere reads and was stopped.', 'output')
      if (!isOver) failure.beginning = Buffer.concat(output)
      stop(failure)
    })
    child.stderr.on('data', (part: Buffer) => {
      complaint = Buffer.concat([complaint, part]).subarray(-KEPT_ERROR_BYTES)
    })
    // Git may end without reading its input; its status then says why.
    child.stdin.on('error', () => {})
    child.stdin.end(input)
    child.on('close', (status, endedBy) => {
      if (!ends()) return
      if (status === 0) return resolve(Buffer.concat(output))
      const errorOutput = complaint.toString()
      const message = lastLines(errorOutput) || `git ended with ${status === null ? endedBy : `status ${status}`}.`
      reject(Object.assign(new GitFailure(message, 'status', status, errorOutput), gitErrorCode(errorOutput)))
    })
  })
}

/** In a process group of its own, so that its helpers can be ended with it, and none can ask at the terminal. */
const start = (args: readonly string[], cwd: string, env: NodeJS.ProcessEnv) =>
  spawn('git', [...settingsOn(process.platform), ...args], {
    cwd,
    env,
    windowsHide: true,
    detached: process.platform !== 'win32',
  })

/** Windows' git stops at 260 characters otherwise, and a memory's folder alone takes most of them. */
const settingsOn = (platform: NodeJS.Platform) => (platform === 'win32' ? ['-c', 'core.longpaths=true'] : [])

const notStarted = (error: unknown) =>
  new GitFailure(`git couldn't be started (${errorCode(error)}). Is it installed?`, 'not-started')

const lastLines = (text: string) =>
  text
    .trim()
    .split('\n')
    .slice(-3)
    .map(line => line.trim())
    .join(' ')
