// Every user of the computer can knock at a port on loopback. This tells whether somebody who did is the person's own
// program.
import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'

type Ports = { theirs: number; ours: number }

const run = promisify(execFile)
const QUICK = { timeout: 10_000, windowsHide: true, maxBuffer: 16 * 1024 * 1024 }

/** What can't be found out counts as foreign. */
export async function isOwnConnection(
  { remoteAddress, remotePort, localPort }: Socket,
  platform: NodeJS.Platform = process.platform,
): Promise<boolean> {
  // 127.0.0.2 is this computer as well, and the same port there is somebody else's.
  if (remoteAddress !== '127.0.0.1' || !remotePort || !localPort) return false
  const ports = { theirs: remotePort, ours: localPort }
  const look = platform === 'linux' ? fromProc : platform === 'win32' ? fromNetstat : fromLsof
  return await look(ports).catch(() => false)
}

async function fromProc({ theirs, ours }: Ports): Promise<boolean> {
  const written = (port: number) => `0100007F:${port.toString(16).toUpperCase().padStart(4, '0')}`
  return (await readFile('/proc/net/tcp', 'utf8')).split('\n').some(line => {
    const [, local, remote, , , , , user, , socket] = line.trim().split(/\s+/)
    // One that its program has closed is nobody's, and listed as root's.
    if (local !== written(theirs) || remote !== written(ours) || socket === '0') return false
    return Number(user) === process.getuid!()
  })
}

async function fromLsof({ theirs, ours }: Ports): Promise<boolean> {
  const program = process.platform === 'darwin' ? '/usr/sbin/lsof' : 'lsof'
  // It ends with 1 when it finds nothing.
  const { stdout } = await run(program, ['-nP', `-iTCP:${theirs}`, '-Fun'], QUICK)
  return lsofShowsOwn(stdout, { theirs, ours }, process.getuid!())
}

/** For each process a line with "u" and its user, then for each of its sockets one with "n" and both addresses. */
export function lsofShowsOwn(listing: string, { theirs, ours }: Ports, own: number): boolean {
  let user: number | null = null
  return listing.split('\n').some(line => {
    if (line.startsWith('p')) user = null
    if (line.startsWith('u')) user = Number(line.slice(1))
    return user === own && line === `n127.0.0.1:${theirs}->127.0.0.1:${ours}`
  })
}

async function fromNetstat(ports: Ports): Promise<boolean> {
  const program = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'netstat.exe')
  const pid = netstatProcess((await run(program, ['-ano', '-p', 'TCP'], QUICK)).stdout, ports)
  // Fails for a process of another user.
  return pid !== null && process.kill(pid, 0)
}

/** Its words are in the system's language; the columns aren't. */
export function netstatProcess(listing: string, { theirs, ours }: Ports): number | null {
  for (const line of listing.split('\n')) {
    const [, local, remote, ...rest] = line.trim().split(/\s+/)
    if (local === `127.0.0.1:${theirs}` && remote === `127.0.0.1:${ours}`) return Number(rest.at(-1)) || null
  }
  return null
}
