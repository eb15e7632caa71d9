// Computers that the service itself lends to a conversation: runtimes started here, ended when nobody renews them and
// their conversation is idle.
import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { endProcessTree } from '../../../ground/programs/process-tree.ts'
import { HttpError } from '../http/router.ts'

const FIRST_LEASE_MINUTES = 5
const WORKING_LEASE_MINUTES = 1

export type SandboxProgram = {
  /** The runtime's program and what stands before its own arguments. */
  command: string[]
  /** Gives the program its way into the account. */
  environment(): Record<string, string>
  /** Told when the program that had this environment has ended. */
  ended(environment: Record<string, string>): void
}

export type Sandbox = { id: string; agentId: string; conversationId: string; deviceId: string; name: string }
type Running = Sandbox & { child?: ChildProcess; timer?: NodeJS.Timeout }

/** Also of a sandbox that has long ended. */
export const isSandboxDevice = (deviceId: string) => deviceId.startsWith('device-sandbox-')

export class Sandboxes {
  #folder: string
  #program: SandboxProgram | undefined
  #isBusy: (agentId: string, conversationId: string) => boolean
  #running = new Map<string, Running>()

  constructor(
    folder: string,
    program: SandboxProgram | undefined,
    isBusy: (agentId: string, conversationId: string) => boolean,
  ) {
    this.#folder = join(folder, 'sandboxes')
    this.#program = program
    this.#isBusy = isBusy
  }

  /** The conversation's sandbox; a new one needs some seconds until its computer is online. */
  for(agentId: string, conversationId: string): Sandbox {
    const known = [...this.#running.values()].find(
      sandbox => sandbox.agentId === agentId && sandbox.conversationId === conversationId,
    )
    if (known) return known
    const id = `sandbox-${randomUUID()}`
    const sandbox: Running = { id, agentId, conversationId, deviceId: `device-${id}`, name: 'Ruror Oviva sandbox' }
    this.#running.set(id, sandbox)
    this.#start(sandbox)
    this.refresh(id, FIRST_LEASE_MINUTES)
    return sandbox
  }

  refresh(id: string, minutes: number): void {
    const sandbox = this.#running.get(id)
    if (!sandbox) throw new HttpError(404, `Sandbox ${id} not found.`)
    clearTimeout(sandbox.timer)
    sandbox.timer = setTimeout(() => this.#leaseIsOver(sandbox), minutes * 60_000).unref()
  }

  isSandbox(deviceId: string): boolean {
    return [...this.#running.values()].some(sandbox => sandbox.deviceId === deviceId)
  }

  async close(): Promise<void> {
    await Promise.all([...this.#running.values()].map(sandbox => this.#end(sandbox)))
  }

  /** Without a program the sandbox never comes online by itself. */
  #start(sandbox: Running): void {
    if (!this.#program) return
    const home = join(this.#folder, sandbox.id)
    mkdirSync(home, { recursive: true, mode: 0o700 })
    const [program = '', ...first] = this.#program.command
    const args = ['--backend', 'api', 'server', '--computer-name', sandbox.name, '--lifecycle-output', 'jsonl']
    const environment = this.#program.environment()
    const { ended } = this.#program
    const child = spawn(program, [...first, ...args], {
      cwd: home,
      detached: process.platform !== 'win32',
      stdio: 'ignore',
      env: {
        PATH: process.env.PATH,
        ...environment,
        HOME: home,
        USERPROFILE: home,
        LETTA_RUNTIME_ENVIRONMENT_DEVICE_ID: sandbox.deviceId,
      },
    })
    child.on('error', error => console.error('[cloud] A sandbox could not be started:', error.message))
    // What ended by itself is made anew when it is next asked for.
    child.on('close', () => {
      this.#running.delete(sandbox.id)
      ended(environment)
    })
    sandbox.child = child
  }

  /** Whoever only opened a session there renews nothing, and its reply may take long or wait for the person. */
  #leaseIsOver(sandbox: Running): void {
    if (this.#isBusy(sandbox.agentId, sandbox.conversationId)) this.refresh(sandbox.id, WORKING_LEASE_MINUTES)
    else void this.#end(sandbox)
  }

  async #end(sandbox: Running): Promise<void> {
    clearTimeout(sandbox.timer)
    this.#running.delete(sandbox.id)
    const { child } = sandbox
    if (child) await endProcessTree(child)
  }
}
