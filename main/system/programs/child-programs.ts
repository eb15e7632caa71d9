// Runs other people's programs to their end, and sees to it that one which is stopped is really gone.
import { type ChildProcess, spawn } from 'node:child_process'
import { endProcessTree } from '../../../ground/programs/process-tree.ts'
import { systemClock } from '../clock.ts'
import { settledWithin } from '../settled-within.ts'

/** What a program wrote last may come after its end, and what it started may keep its output open for good. */
const LAST_WORDS_MS = 1000

export interface CommandLine {
  command: string
  args: string[]
  env?: NodeJS.ProcessEnv
  cwd?: string
}

interface Watch {
  signal: AbortSignal
  onOutput(piece: string, stream: 'stdout' | 'stderr'): void
  onStart?(pid: number | undefined): void
}

export class ChildPrograms {
  /** Those that were told to end and may still run. */
  readonly #stopped = new Set<ChildProcess>()

  /**
   * Gives the exit code, null after a signal. Fails when the program can't be started, and at once when `signal` is
   * aborted: it then goes with all that it started, which `whenEnded` waits for.
   */
  run({ command, args, ...place }: CommandLine, { signal, onOutput, onStart }: Watch): Promise<number | null> {
    return new Promise((resolve, reject) => {
      signal.throwIfAborted()
      const child = spawn(command, args, {
        ...place,
        stdio: ['ignore', 'pipe', 'pipe'],
        windowsHide: true,
        // A process group of its own: what it started can still be found when it has ended.
        detached: process.platform !== 'win32',
      })
      const stop = () => {
        this.#stopped.add(child)
        this.#end(child).catch(error => console.warn(`[tallowmere] ${error.message}`))
        reject(signal.reason)
      }
      signal.addEventListener('abort', stop, { once: true })
      child.on('error', error => {
        signal.removeEventListener('abort', stop)
        reject(error)
      })
      const closed = new Promise(done => child.once('close', done))
      child.once('exit', async code => {
        signal.removeEventListener('abort', stop)
        await settledWithin(systemClock, closed, LAST_WORDS_MS)
        child.stdout.destroy()
        child.stderr.destroy()
        resolve(code)
      })
      for (const stream of ['stdout', 'stderr'] as const) {
        child[stream].setEncoding('utf8').on('data', piece => onOutput(piece, stream))
      }
      onStart?.(child.pid)
    })
  }

  /** Completes when every program that was stopped is gone; fails when one lives on. */
  async whenEnded(): Promise<void> {
    await Promise.all([...this.#stopped].map(child => this.#end(child)))
  }

  async #end(child: ChildProcess): Promise<void> {
    await endProcessTree(child)
    this.#stopped.delete(child)
  }
}
