// The computers that registered with the account, and the live connections of those that are online.
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { WebSocket } from 'ws'
import { z } from 'zod'
import { readFrame } from '../../letta-runtime/system/read-frame.ts'
import { readJson, writeJson } from '../files.ts'
import { HttpError } from '../http/router.ts'
import { ListenerLink } from './listener-link.ts'

/**
 * The device id finds the record when a computer registers again, and `id` then stays as it was.
 * `connectionId` is null exactly while the status is offline.
 */
export type Computer = {
  id: string
  deviceId: string
  name: string
  connectionName: string
  status: 'online' | 'offline'
  connectionId: string | null
  lastSeenAt: number
  connectedAt: number
  metadata: { workingDirectory: string; lettaCodeVersion: string }
}

const registration = z.object({
  type: z.literal('register'),
  device_id: z.string().regex(/^[\w:-]{1,80}$/),
  name: z.string().min(1).max(200),
  working_directory: z.string(),
  version: z.string(),
})

export class Computers {
  #path: string
  #now: () => number
  #computers: Computer[]
  /**
   * By connection id, from registration until the socket closes. For a moment it can hold two
   * links of one device, the new one and the one being ended.
   */
  #links = new Map<string, ListenerLink>()
  #watchers = new Set<(left?: string) => void>()

  constructor(folder: string, now: () => number) {
    this.#path = join(folder, 'computers.json')
    this.#now = now
    // Whoever was connected to an earlier run of the service has to come again.
    const known = readJson<Computer[]>(this.#path, [])
    // Changes memory only; the file keeps the old states until the next #put writes the whole
    // list.
    this.#computers = known.map(computer => ({ ...computer, status: 'offline', connectionId: null }))
  }

  /**
   * The live array, not a copy. Its entries are replaced rather than altered, so a computer taken
   * from it earlier keeps the state of that moment.
   */
  list(): readonly Computer[] {
    return this.#computers
  }

  device(deviceId: string): Computer {
    const computer = this.#computers.find(known => known.deviceId === deviceId)
    if (!computer) throw new HttpError(404, 'Remote environment not found')
    return computer
  }

  /**
   * Needs both halves: a connection that was replaced may still have its link, but no computer
   * names it any more, so it gives undefined.
   */
  connected(connectionId: string): { computer: Computer; link: ListenerLink } | undefined {
    const link = this.#links.get(connectionId)
    const computer = this.#computers.find(known => known.connectionId === connectionId)
    return link && computer && { computer, link }
  }

  /** Speaks with a computer that offers itself: its first frame says who it is. */
  welcome(socket: WebSocket): void {
    // Listens once, so the registration itself doesn't reach the link; the listener for later
    // frames is added only after it was accepted.
    socket.once('message', data => {
      const said = registration.safeParse(readFrame(String(data)))
      if (!said.success) return socket.close(1008, 'A registration was expected.')
      const link = new ListenerLink(socket)
      this.#enter(said.data, link)
      socket.on('message', more => {
        const frame = readFrame(String(more))
        if (frame) link.receive(frame as Parameters<ListenerLink['receive']>[0])
      })
      // Added after the listener in the link's constructor, so the link's sessions hear of the end
      // before the computer is marked offline.
      socket.on('close', () => this.#leave(link))
      socket.send(JSON.stringify({ type: 'registered', connection_id: link.connectionId }))
    })
  }

  /** Calls after each computer that comes, or goes with the connection `left`; gives the end of it. */
  watch(watcher: (left?: string) => void): () => void {
    this.#watchers.add(watcher)
    return () => this.#watchers.delete(watcher)
  }

  /** As if the device had registered with this version. */
  setVersion(deviceId: string, lettaCodeVersion: string): void {
    const computer = this.device(deviceId)
    // Keeps connection and status. Watchers aren't told, as nobody came or went.
    this.#put({ ...computer, metadata: { ...computer.metadata, lettaCodeVersion } })
  }

  drop(deviceId: string): void {
    this.#links.get(this.device(deviceId).connectionId ?? '')?.end()
  }

  #enter({ device_id, name, working_directory, version }: z.output<typeof registration>, link: ListenerLink): void {
    const at = this.#now()
    const known = this.#computers.find(({ deviceId }) => deviceId === device_id)
    // Has to be looked up before #put replaces the record, which is what names the older
    // connection.
    const before = known?.connectionId ? this.#links.get(known.connectionId) : undefined
    const computer: Computer = {
      id: known?.id ?? `env-${randomUUID()}`,
      deviceId: device_id,
      name,
      connectionName: name,
      status: 'online',
      connectionId: link.connectionId,
      lastSeenAt: at,
      connectedAt: at,
      metadata: { workingDirectory: working_directory, lettaCodeVersion: version },
    }
    // Link and record are both in place before #tell, because watchers call `connected`, which
    // needs the two.
    this.#links.set(link.connectionId, link)
    this.#put(computer)
    this.#tell()
    // One device, one listener: an older connection is a leftover.
    before?.end()
  }

  #leave(link: ListenerLink): void {
    this.#links.delete(link.connectionId)
    // Finds nothing when the device has already come back: if conn-B replaced conn-A, the close of
    // conn-A leaves the computer online with conn-B. Watchers still hear that conn-A left.
    const computer = this.#computers.find(({ connectionId }) => connectionId === link.connectionId)
    if (computer) this.#put({ ...computer, status: 'offline', connectionId: null, lastSeenAt: this.#now() })
    this.#tell(link.connectionId)
  }

  #put(computer: Computer): void {
    const place = this.#computers.findIndex(({ id }) => id === computer.id)
    if (place < 0) this.#computers.push(computer)
    else this.#computers[place] = computer
    writeJson(this.#path, this.#computers)
  }

  #tell(left?: string): void {
    // Goes over a copy, so a watcher may end its watch or add another during the call without
    // changing this round.
    for (const watcher of [...this.#watchers]) watcher(left)
  }
}
