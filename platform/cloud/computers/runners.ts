// Who runs a conversation when nobody was named: the computer that has it, else a sandbox of its own.
import type { Computer, Computers } from './computers.ts'
import type { ListenerLink } from './listener-link.ts'
import type { RuntimeStatus } from './runtime-status.ts'
import type { Sandboxes } from './sandboxes.ts'

const SANDBOX_LIMIT_MS = 120_000

export type Runner = { computer: Computer; link: ListenerLink }

export class Runners {
  #computers: Computers
  #sandboxes: Sandboxes
  #status: RuntimeStatus

  constructor(computers: Computers, sandboxes: Sandboxes, status: RuntimeStatus) {
    this.#computers = computers
    this.#sandboxes = sandboxes
    this.#status = status
  }

  /**
   * An owner whose connection isn't among the computers now online counts as absent, and the
   * conversation goes to its sandbox.
   */
  async for(agentId: string, conversationId: string): Promise<Runner> {
    const owner = this.#status.owner(agentId, conversationId)
    const present = owner && this.#computers.connected(owner)
    return present || this.sandboxOf(agentId, conversationId)
  }

  /** Made when there is none; completes when it is online. */
  async sandboxOf(agentId: string, conversationId: string): Promise<Runner> {
    const { deviceId } = this.#sandboxes.for(agentId, conversationId)
    // Searches by device, since the connection id is known only once the sandbox has registered.
    const online = () => {
      const computer = this.#computers.list().find(known => known.deviceId === deviceId)
      return computer?.connectionId ? this.#computers.connected(computer.connectionId) : undefined
    }
    const { promise, resolve, reject } = Promise.withResolvers<Runner>()
    const look = () => {
      const runner = online()
      if (runner) resolve(runner)
    }
    // Watches before the first look, so no arrival falls between the two. That look serves a
    // sandbox that is already online, for which no watcher would be called.
    const end = this.#computers.watch(look)
    // Only the waiting ends here; the sandbox itself is left to its lease.
    const late = () => reject(new Error('The sandbox of this conversation did not come online.'))
    const timer = setTimeout(late, SANDBOX_LIMIT_MS).unref()
    look()
    // Success and timeout both take the watcher and the timer away.
    return promise.finally(() => {
      end()
      clearTimeout(timer)
    })
  }
}
