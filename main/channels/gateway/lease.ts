// At most one gateway runs in a runtime home: whoever has created the lease folder, with a record of who that is.
import { randomUUID } from 'node:crypto'
import { mkdirSync, readFileSync, realpathSync, rmdirSync, rmSync, unlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { errorCode } from '../../../ground/error-code.ts'
import { writeFileAtomically } from '../../../ground/files/atomic-file.ts'
import type { Clock } from '../../system/clock.ts'

export interface OwnerRecord {
  ownerPid: number
  /** Tells this acquisition from every other. */
  startNonce: string
  /**
   * Compared with the start time of the process that has this id, to notice when the id has been
   * reused.
   */
  startedAt: string
  /**
   * Null from the acquisition until recordChild is called.
   */
  childPid: number | null
  childRecordedAt: string | null
}

export class GatewayLeaseHeldError extends Error {
  constructor(path: string) {
    super(
      `Channel gateway ownership is already held or needs recovery (${path}). Close other Tallowmere instances; an orphaned lease must be inspected before removal.`,
    )
  }
}

export const channelsFolder = (home: string) => join(home, '.letta', 'channels')

export const recordPath = (folder: string) => join(folder, 'owner.json')

/** The same for every path that reaches the folder. */
export function gatewayLeasePath(home: string): string {
  // The folder must exist before realpathSync can resolve it. Two homes that are links to one
  // folder thus give one lease path.
  mkdirSync(channelsFolder(home), { recursive: true })
  return join(realpathSync(channelsFolder(home)), '.tallowmere-gateway.owner')
}

export function acquireGatewayLease(path: string, clock: Clock): GatewayLease {
  try {
    // Creating the folder is the claim itself: of two processes that try at once, one gets EEXIST.
    // With the recursive option an existing folder would raise no error, and both would pass.
    mkdirSync(path)
  } catch (error) {
    throw errorCode(error) === 'EEXIST' ? new GatewayLeaseHeldError(path) : error
  }
  const startedAt = new Date(clock.now()).toISOString()
  const record = { ownerPid: process.pid, startNonce: randomUUID(), startedAt, childPid: null, childRecordedAt: null }
  try {
    // The wx flag refuses to overwrite a record that is already there. Such a record isn't from
    // this call, so the folder is then left in place.
    writeFileSync(recordPath(path), JSON.stringify(record), { flag: 'wx', mode: 0o600 })
  } catch (error) {
    // Without a record it would keep the bots off until somebody asks for a recovery, long after a full disk.
    if (errorCode(error) !== 'EEXIST') rmSync(path, { recursive: true, force: true })
    throw new Error(`Could not record gateway ownership (${path}): ${(error as Error).message}`)
  }
  return new GatewayLease(path, record, clock)
}

export class GatewayLease {
  readonly #path: string
  readonly #clock: Clock
  #record: OwnerRecord
  #released = false

  constructor(path: string, record: OwnerRecord, clock: Clock) {
    this.#path = path
    this.#record = record
    this.#clock = clock
  }

  recordChild(childPid: number): void {
    if (this.#released) throw new Error('Gateway ownership has already been released.')
    // A recovery may have moved the lease since it was acquired, and writing without this check
    // could overwrite the record of a new owner.
    this.#verify()
    // The startNonce is carried over, so later checks still recognise the record.
    this.#record = { ...this.#record, childPid, childRecordedAt: new Date(this.#clock.now()).toISOString() }
    writeFileAtomically(recordPath(this.#path), JSON.stringify(this.#record))
  }

  release(): void {
    if (this.#released) return
    this.#verify()
    // The record goes first, because rmdirSync removes a folder only when it is empty.
    unlinkSync(recordPath(this.#path))
    rmdirSync(this.#path)
    // Set last, so that a release refused by the check doesn't count as done; after a completed
    // one, further calls do nothing.
    this.#released = true
  }

  #verify(): void {
    // Reads the disk anew at each call. A record that is missing or isn't JSON also stops the
    // caller, with the error of the read or the parse.
    if (JSON.parse(readFileSync(recordPath(this.#path), 'utf8'))?.startNonce === this.#record.startNonce) return
    throw new Error(`Gateway ownership changed (${this.#path}); refusing to modify another owner's lease.`)
  }
}
