// A tool server that is a program on this computer. Such a program is often only a starter for another, so it ends
// together with everything that it started.
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { getDefaultEnvironment } from '@modelcontextprotocol/sdk/client/stdio.js'
import { ReadBuffer, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js'
import { spawnTied } from '../../ground/lifeline.ts'
import { endProcessTree } from '../../ground/process-tree.ts'

/** For each step of the ending: its input is closed, it is asked, it is killed. */
const STEP_MS = 1500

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
    await endProcessTree(child, { inputMs: STEP_MS, politeMs: STEP_MS, forcedMs: STEP_MS })
    await Promise.race([this.#allRead, sleep(STEP_MS, undefined, { ref: false })])
    child.stdout!.destroy()
  }
}
