// Moves of a running conversation: its source finishes what it took on, then it belongs to the target.
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { readJson, writeJson } from '../files.ts'
import { HttpError } from '../http/router.ts'
import type { Computers } from './computers.ts'
import type { RuntimeStatus } from './runtime-status.ts'
import type { Sandboxes } from './sandboxes.ts'

export type Receipt = {
  id: string
  agentId: string
  conversationId: string
  sourceConnectionId: string
  targetConnectionId: string
  targetDeviceId: string
  targetConnectionName: string
  status: 'waiting_for_source' | 'starting_destination' | 'completed' | 'failed'
  error: string | null
  createdAt: number
}

/** What becomes of moves on demand: they stay in "starting_destination", or fail for this reason. */
export type MoveFault = 'stay starting' | { error: string }

const isOpen = ({ status }: Receipt) => status === 'waiting_for_source' || status === 'starting_destination'

export class Teleports {
  #path: string
  #computers: Computers
  #sandboxes: Sandboxes
  #status: RuntimeStatus
  #now: () => number
  #moves: { key: string; receipt: Receipt }[]
  #fault: MoveFault | null = null

  constructor(
    folder: string,
    parts: { computers: Computers; sandboxes: Sandboxes; status: RuntimeStatus },
    now: () => number,
  ) {
    this.#path = join(folder, 'teleports.json')
    this.#computers = parts.computers
    this.#sandboxes = parts.sandboxes
    this.#status = parts.status
    this.#now = now
    this.#moves = readJson(this.#path, [])
    this.#status.watch(() => this.#advance())
    this.#computers.watch(() => this.#advance())
  }

  /** A repeated key starts nothing and gets the first receipt. */
  begin(agentId: string, conversationId: string, targetConnectionId: string, key: string): Receipt {
    const known = this.#moves.find(move => move.key === key)
    if (known) return known.receipt
    const target = this.#computers.connected(targetConnectionId)
    if (!target) throw new HttpError(404, 'The destination is offline.')
    const source = this.#status.owner(agentId, conversationId)
    if (!source) throw new HttpError(409, 'Nobody runs this conversation, so there is nothing to move.')
    const receipt: Receipt = {
      id: `teleport-${randomUUID()}`,
      agentId,
      conversationId,
      sourceConnectionId: source,
      targetConnectionId,
      targetDeviceId: target.computer.deviceId,
      targetConnectionName: target.computer.connectionName,
      status: 'waiting_for_source',
      error: null,
      createdAt: this.#now(),
    }
    this.#moves.push({ key, receipt })
    this.#save()
    // The receipt as it was taken is the answer; the next reading tells how far it came.
    const answer = { ...receipt }
    this.#advance()
    return answer
  }

  read(agentId: string, conversationId: string, id: string): Receipt {
    const move = this.#moves.find(
      ({ receipt }) => receipt.id === id && receipt.agentId === agentId && receipt.conversationId === conversationId,
    )
    if (!move) throw new HttpError(404, `Teleport ${id} not found.`)
    return move.receipt
  }

  /** Holds for the moves that are under way too, until it is taken back with null. */
  setFault(fault: MoveFault | null): void {
    this.#fault = fault
    this.#advance()
  }

  #advance(): void {
    for (const { receipt } of this.#moves) {
      if (!isOpen(receipt)) continue
      const { agentId, conversationId, targetConnectionId, targetDeviceId, targetConnectionName } = receipt
      if (!this.#computers.connected(targetConnectionId)) {
        this.#set(receipt, 'failed', 'The destination went offline.')
      } else if (this.#fault === 'stay starting') {
        this.#set(receipt, 'starting_destination', null)
      } else if (this.#fault) {
        this.#set(receipt, 'failed', this.#fault.error)
      } else if (!this.#status.isBusy(agentId, conversationId)) {
        // Ended before the status tells its watchers, this one among them.
        this.#set(receipt, 'completed', null)
        this.#status.hold(agentId, conversationId, {
          connection_id: targetConnectionId,
          device_id: targetDeviceId,
          connection_name: targetConnectionName,
          managed_sandbox: this.#sandboxes.isSandbox(targetDeviceId),
        })
      }
    }
  }

  #set(receipt: Receipt, status: Receipt['status'], error: string | null): void {
    Object.assign(receipt, { status, error })
    this.#save()
  }

  #save(): void {
    writeJson(this.#path, this.#moves)
  }
}
