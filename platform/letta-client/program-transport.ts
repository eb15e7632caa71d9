// A tool server that is a program on this computer. Such a program is often only a starter for another, so it ends
// together with everything that it started.
import { type ChildProcess, execFile } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { getDefaultEnvironment } from '@modelcontextprotocol/sdk/client/stdio.js'
import { ReadBuffer, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js'
import { spawnTied } from './lifeline.ts'

/** For each step of the ending: its input is closed, it is asked, it is killed. */
const STEP_MS = 1500

const run = promisify(execFile)

interface Program {
  command: string
  args: string[]
  env?: Record<string, string>
}

export class ProgramTransport implements Transport {
  onclose?: () => void
  onerror?: (error: Error) => void
  onmessage?: (message: JSONRPCMessage) => void

  readonly #program: Program
  readonly #received = new ReadBuffer()
  #child: ChildProcess | undefined
  #allRead: Promise<unknown> = Promise.resolve()
  #closing: Promise<void> | undefined
  #untie = () => {}
  /** Why the program is gone without having been asked to. */
  failure: Error | undefined

  constructor(program: Program) {
    this.#program = program
  }

  async start(): Promise<void> {
    const { command, args, env } = this.#program
    const { child, untie } = spawnTied(command, args, {
      env: { ...getDefaultEnvironment(), ...env },
      stdio: ['pipe', 'pipe', 'ignore'],
    })
    this.#child = child
    this.#untie = untie
    this.#allRead = new Promise(resolve => child.once('close', resolve))
    for (const stream of [child.stdin!, child.stdout!]) stream.on('error', error => this.onerror?.(error))
    child.stdout!.on('data', chunk => this.#receive(chunk))
    child.on('error', error => this.#lost(error))
    child.on('exit', (code, signal) =>
      this.#lost(new Error(`The program ended by itself (${signal ?? `exit code ${code}`}).`)),
    )
    await once(child, 'spawn')
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (this.#closing || !this.#child) throw this.failure ?? new Error('Not connected')
    this.#child.stdin!.write(serializeMessage(message))
  }

  close(): Promise<void> {
    this.#closing ??= this.#end().finally(() => {
      this.#untie()
      this.onclose?.()
    })
    return this.#closing
  }

  #lost(failure: Error): void {
    if (this.#closing) return
    this.failure = failure
    this.close().catch(error => this.onerror?.(error))
  }

  #receive(chunk: Buffer): void {
    try {
      this.#received.append(chunk)
    } catch (error) {
      this.#lost(error as Error)
      return
    }
    for (;;) {
      try {
        const message = this.#received.readMessage()
        if (message === null) return
        this.onmessage?.(message)
      } catch (error) {
        // Many programs print a greeting between their messages.
        this.onerror?.(error as Error)
      }
    }
  }

  async #end(): Promise<void> {
    const child = this.#child
    if (child?.pid === undefined) return
    await (process.platform === 'win32' ? endOnWindows(child) : endTree(child, child.pid))
    await within(STEP_MS, this.#allRead)
    child.stdout!.destroy()
  }
}

const hasEnded = (child: ChildProcess) => child.exitCode !== null || child.signalCode !== null
const within = (ms: number, work: Promise<unknown>) => Promise.race([work, sleep(ms, undefined, { ref: false })])

/** Its descendants are found only through it, so it gets no chance to leave before them. */
async function endOnWindows(child: ChildProcess): Promise<void> {
  if (hasEnded(child)) return
  await run('taskkill', ['/PID', `${child.pid}`, '/T', '/F'], { windowsHide: true }).catch(() => child.kill())
}

async function endTree(child: ChildProcess, root: number): Promise<void> {
  // Noted first: what has a group of its own can't be traced once its parent is gone.
  let members = await livingTree(root, [])
  child.stdin!.end()
  if (!hasEnded(child)) await within(STEP_MS, new Promise(resolve => child.once('exit', resolve)))
  members = await livingTree(root, members)
  for (const name of ['SIGTERM', 'SIGKILL'] as const) {
    for (const pid of members) signal(pid, name)
    for (const until = performance.now() + STEP_MS; members.length > 0 && performance.now() < until; ) {
      await sleep(30)
      members = await livingTree(root, members)
    }
  }
  if (members.length > 0) throw new Error('The program did not end, not even by force.')
}

/** The root's group, those `known` already, and their descendants. Without `ps` the group stands for them all. */
async function livingTree(root: number, known: number[]): Promise<number[]> {
  const listed = await run('ps', ['-axo', 'pid=,ppid=,pgid=,stat='], { timeout: 3000 }).catch(() => undefined)
  if (!listed) return signal(-root, 0) ? [-root] : []
  const processes = [...listed.stdout.matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+)\s+[^Z\s]/gm)].map(row => row.map(Number))
  const members = new Set<number>()
  for (let before = -1; before < members.size; ) {
    before = members.size
    for (const [, pid, parent, group] of processes) {
      if (group === root || known.includes(pid!) || members.has(parent!)) members.add(pid!)
    }
  }
  return [...members]
}

/** Gives whether somebody was there to get it. */
function signal(pid: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, name)
  } catch {
    return false
  }
}
