// A runtime that a recovery starts for itself and throws away. Nobody restarts it, and nobody else has its token.
import type { ChildProcess } from 'node:child_process'
import { spawnTied } from '../../../ground/programs/lifeline.ts'
import { endProcessTree } from '../../../ground/programs/process-tree.ts'
import { TokenFiles } from '../../runtime/token-files.ts'
import { systemClock } from '../../system/clock.ts'
import { passingWork } from '../passing-work.ts'

const KEPT_OUTPUT = 65_536
/** With the white space after it, so that an address that has come in part isn't taken for the whole. */
const READY = /Listening on\s+(ws:\/\/\S+)\s/

export interface PrivateRuntime {
  url: string
  authToken: string
  /** Completes when it has ended; may be asked again. */
  stop(): Promise<void>
}

interface Launch {
  cliPath: string
  /** Takes its token file. */
  home: string
  cwd: string
  /** All that it gets. */
  env: NodeJS.ProcessEnv
  startMs: number
  /** How long it may take to end by itself. */
  politeMs: number
  tooSlow(output: string): string
  endedEarly(code: number | null, output: string): string
}

export async function startPrivateRuntime(launch: Launch): Promise<PrivateRuntime> {
  const { cliPath, home, cwd, env, politeMs } = launch
  const { signal } = passingWork
  signal.throwIfAborted()
  const tokens = new TokenFiles(home, error => console.warn(`[recovery] a token file stays: ${error.message}`))
  const { path, token } = tokens.create()
  const server = ['--backend', 'local', 'server', '--listen', 'ws://127.0.0.1:0']
  const access = ['--ws-auth', 'capability-token', '--ws-token-file', path]
  const { child, untie } = spawnTied(process.execPath, [cliPath, ...server, ...access], {
    cwd,
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let ending: Promise<void> | undefined
  function stop(): Promise<void> {
    signal.removeEventListener('abort', stopAtQuit)
    ending ??= passingWork.hold(endProcessTree(child, { politeMs }).then(untie))
    return ending
  }
  const stopAtQuit = () => stop().catch(error => console.warn(`[recovery] a runtime still runs: ${error.message}`))
  signal.addEventListener('abort', stopAtQuit)
  try {
    return { url: await addressOf(child, launch), authToken: token, stop }
  } catch (error) {
    await stop()
    throw error
  } finally {
    tokens.remove()
  }
}

/** What it prints after its address is read and dropped. */
function addressOf(child: ChildProcess, { startMs, tooSlow, endedEarly }: Launch): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const streams = [child.stdout, child.stderr]
  let output = ''
  function read(text: string): void {
    output = (output + text).slice(-KEPT_OUTPUT)
    const address = READY.exec(output)?.[1]
    if (address) resolve(address)
  }
  for (const stream of streams) stream?.setEncoding('utf8').on('data', read)
  child.on('error', reject)
  child.on('close', code => reject(new Error(endedEarly(code, output))))
  const cancel = systemClock.after(startMs, () => reject(new Error(tooSlow(output))))
  return promise.finally(() => {
    cancel()
    for (const stream of streams) stream?.off('data', read).resume()
  })
}
