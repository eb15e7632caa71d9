// A tool server that is a program on this computer. Such a program is often only a starter for another, so it ends
// together with everything that it started.
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { homedir } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { stripVTControlCharacters } from 'node:util'
import { getDefaultEnvironment } from '@modelcontextprotocol/sdk/client/stdio.js'
import { deserializeMessage, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js'
import { spawnTied } from '../../ground/programs/lifeline.ts'
import { endProcessTree } from '../../ground/programs/process-tree.ts'
import { windowsProgram } from '../../ground/programs/windows-program.ts'

/** For each step of the ending: its input is closed, it is asked, it is killed. */
const STEP_MS = 1500
/** The runtime takes no larger result. */
const LARGEST_MESSAGE = 256 * 1024 * 1024
const NEW_LINE = 0x0a
/** In characters: a reason, and all that stands behind it. Axios adds 60,000 on its request. */
const KEPT_COMPLAINT = 262_144
/**
 * Without these, no program finds the person's browser on Linux, where many have them sign in; KDE has its own. And without
 * NODE_…, those that run on Node reach nothing behind a virus scanner that reads along. NoDefaultCurrentDirectoryInExePath
 * keeps them on Windows from starting what only lies in the folder that they work in.
 */
const OF_DESKTOP =
  /^(DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|DBUS_SESSION_BUS_ADDRESS|BROWSER|(XDG|KDE)_\w+|NODE_USE_SYSTEM_CA|NoDefault\w+)$/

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
  /** The beginning of a message whose line hasn't ended yet, as it came. */
  #unended: Buffer[] = []
  #unendedBytes = 0
  #child: ChildProcess | undefined
  #allRead: Promise<unknown> = Promise.resolve()
  #complaint = ''
  #closing: Promise<void> | undefined
  #untie = () => {}
  /** Why the program is gone without having been asked to. */
  failure: Error | undefined

  constructor(program: Program) {
    this.#program = program
  }

  async start(): Promise<void> {
    const { command, args } = this.#program
    const env = { ...getDefaultEnvironment(), ...desktopEnvironment(), ...this.#program.env }
    const { child, untie } = spawnTied(process.platform === 'win32' ? windowsProgram(command, env) : command, args, {
      // What it leaves there is found: companions begin there, too. The application's own folder may go with an update.
      cwd: homedir(),
      env,
      stdio: 'pipe',
    })
    this.#child = child
    this.#untie = untie
    this.#allRead = new Promise(resolve => child.once('close', resolve))
    for (const stream of [child.stdin!, child.stdout!, child.stderr!])
      stream.on('error', error => this.onerror?.(error))
    child.stdout!.on('data', chunk => this.#receive(chunk))
    child.stderr!.setEncoding('utf8').on('data', text => {
      this.#complaint = (this.#complaint + text).slice(-KEPT_COMPLAINT)
    })
    child.on('error', error => this.#lost(error))
    child.on('exit', (code, signal) => {
      const ended = `The program ended by itself (${signal ?? `exit code ${code}`})`
      const failure = new Error(`${ended}.`)
      // What it said of that is read before anybody is told.
      void this.#allRead.then(() => {
        failure.message = `${ended}${reasonIn(this.#complaint)}`
      })
      this.#lost(failure)
    })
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
    let start = 0
    for (let end = chunk.indexOf(NEW_LINE); end >= 0; end = chunk.indexOf(NEW_LINE, start)) {
      const line = Buffer.concat([...this.#unended, chunk.subarray(start, end)])
      this.#unended = []
      this.#unendedBytes = 0
      start = end + 1
      try {
        this.onmessage?.(deserializeMessage(line.toString()))
      } catch (error) {
        // Many programs print a greeting between their messages.
        this.onerror?.(error as Error)
      }
    }
    this.#unended.push(chunk.subarray(start))
    this.#unendedBytes += chunk.length - start
    if (this.#unendedBytes <= LARGEST_MESSAGE) return
    this.#unended = []
    this.#lost(new Error('The program sent a message that is too large.'))
  }

  async #end(): Promise<void> {
    const child = this.#child
    if (child?.pid === undefined) return
    await endProcessTree(child, { inputMs: STEP_MS, politeMs: STEP_MS, forcedMs: STEP_MS })
    await Promise.race([this.#allRead, sleep(STEP_MS, undefined, { ref: false })])
    child.stdout!.destroy()
    child.stderr!.destroy()
  }
}

/** Where to read more, as docker, npm and many others say last. */
const POINTER = /--help|complete log of this run|^usage:/i

/** The last error that a program named, or its last line; behind it Node and others print where that was. */
function reasonIn(complaint: string): string {
  const lines = stripVTControlCharacters(complaint)
    .split(/\r?\n/)
    // What uv found wrong stands behind an arrow. "Options:" is the title of indented lines. Of a command that failed the
    // reason is what it said itself.
    .filter(line => /^\S|╰─▶/.test(line) && !/^(?:[}\]]|Node\.js v|node:\w|\w+:$|Error: Command failed: )/.test(line))
  const reason =
    lines.findLast(line => /^[\w.]*(?:Error|Exception)\b.*: /.test(line)) ??
    lines.findLast(line => !POINTER.test(line)) ??
    lines.at(-1)
  return reason ? `: ${reason.replace(/^\s*╰─▶/, '').trim()}` : '.'
}

const desktopEnvironment = () =>
  Object.fromEntries(Object.entries(process.env).filter(([name]) => OF_DESKTOP.test(name)))
