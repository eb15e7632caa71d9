// Ends a child program together with everything that it started.
import { type ChildProcess, execFile } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, openSync, readdirSync, readSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { errorCode } from '../error-code.ts'

export interface ProcessEntry {
  pid: number
  parent: number
  /** The process group; 0 where there are none. */
  group: number
  /** Empty where it can't be read; the program's `name` may be known all the same. */
  command: string
  name?: string
}

type Kinship = Pick<ProcessEntry, 'pid' | 'parent' | 'group'>

/** Enough of a process's line in `/proc` for its name and the fields up to its flags. */
const STATE_BYTES = 256
const KERNEL_THREAD = 0x200000

interface EndingLimits {
  /** For a program that ends when its input does: how long that may take before it is asked. Windows doesn't wait. */
  inputMs?: number
  /** How long everything may take to end by itself. */
  politeMs?: number
  /** How long it may live on after it was killed. */
  forcedMs?: number
}

/**
 * Asks a program and all its descendants to end, kills what is left after `politeMs`, and fails when something
 * survives even that. A child that leads a process group of its own (`detached`) takes along what it had started and
 * what lost its parent since, also when it has ended itself.
 */
export async function endProcessTree(
  target: ChildProcess | number,
  limits: EndingLimits = {},
  platform = process.platform,
): Promise<void> {
  const { inputMs, politeMs = 3000, forcedMs = 3000 } = limits
  const child = typeof target === 'number' ? null : target
  const root = typeof target === 'number' ? target : target.pid
  if (root === undefined) return
  if (platform === 'win32') {
    if (!child || !hasEnded(child)) await endTreeOnWindows(root, politeMs, forcedMs)
  } else {
    let members = new Set([root])
    if (child && inputMs !== undefined) {
      // Noted first: what has a group of its own can't be traced once its parent is gone.
      members = await livingTree(root, members)
      child.stdin?.end()
      if (!hasEnded(child)) await Promise.race([once(child, 'exit'), sleep(inputMs, undefined, { ref: false })])
    }
    await endTree(root, members, child !== null && hasEnded(child), politeMs, forcedMs)
  }
  if (child && !hasEnded(child)) await once(child, 'exit')
}

export const hasEnded = (child: ChildProcess) => child.exitCode !== null || child.signalCode !== null

/** Each limit counts from its signal: on a crowded computer one round alone can take longer than both. */
async function endTree(
  root: number,
  known: Set<number>,
  rootEnded: boolean,
  politeMs: number,
  forcedMs: number,
): Promise<void> {
  let askedAt: number | undefined
  let killedAt: number | undefined
  const asked = new Set<number>()
  let members = known
  for (let pause = 20; ; pause = Math.min(pause * 1.5, 200)) {
    const listedAt = performance.now()
    members = await livingTree(root, members, rootEnded)
    if (members.size === 0) return
    const now = performance.now()
    askedAt ??= now
    if (now - askedAt >= politeMs) killedAt ??= now
    for (const pid of members) {
      if (killedAt !== undefined) signal(pid, 'SIGKILL')
      else if (!asked.has(pid)) signal(pid, 'SIGTERM')
      asked.add(pid)
    }
    if (killedAt !== undefined && Math.max(listedAt - killedAt, 0) >= forcedMs) {
      throw new Error(`Process ${root} did not end, not even by force.`)
    }
    const limitAt = killedAt === undefined ? askedAt + politeMs : killedAt + forcedMs
    await sleep(Math.min(pause, Math.max(limitAt - now, 0)))
  }
}

/** Those of `known` that still live, with their descendants and the members of the root's own group. */
async function livingTree(root: number, known: Set<number>, rootEnded = false): Promise<Set<number>> {
  const listed = process.platform === 'linux' ? statesFromProc() : await listProcesses()
  // On some desktops it stays the parent of the browser that it opened, which is the person's.
  const processes: Kinship[] = listed.filter(({ name }) => name !== 'xdg-open')
  // The list couldn't be had: the group stands for all that isn't known.
  if (processes.length === 0) return new Set([-root, ...known].filter(processExists))
  const members = new Set<number>()
  // Somebody else has got the ended child's id.
  if (rootEnded && processes.some(entry => entry.pid === root)) return members
  for (let before = -1; before < members.size; ) {
    before = members.size
    for (const { pid, parent, group } of processes) {
      if (known.has(pid) || members.has(parent) || group === root) members.add(pid)
    }
  }
  return members
}

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name)
  } catch {
    // It has just ended, or the next round shows that it lives on.
  }
}

/** A console program can't be asked there, only killed. */
async function endTreeOnWindows(root: number, politeMs: number, forcedMs: number): Promise<void> {
  const endsWithin = async (ms: number) => {
    for (let waited = 0; processExists(root); waited += 50) {
      if (waited >= ms) return false
      await sleep(50)
    }
    return true
  }
  const asked = await output('taskkill', ['/PID', `${root}`, '/T'])
  if (asked !== null && (await endsWithin(politeMs))) return
  await output('taskkill', ['/PID', `${root}`, '/T', '/F'])
  if (!(await endsWithin(forcedMs))) throw new Error(`Process ${root} did not end, not even by force.`)
}

/** For an id read from a file: 0 and less would mean whole groups of processes. */
export const isPid = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0

export function processExists(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return errorCode(error) === 'EPERM'
  }
}

/** Every process that still runs; those that have ended and wait for their parent's notice don't count. */
export async function listProcesses(platform = process.platform): Promise<ProcessEntry[]> {
  if (platform === 'linux') return listFromProc()
  if (platform === 'win32') return listOnWindows()
  const lines = (await ps(['-axww', '-o', 'pid=,ppid=,pgid=,stat=,command='])) ?? ''
  return lines.split('\n').flatMap(line => {
    const [, pid, parent, group, state, command] = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\S+)\s+(.*)$/.exec(line) ?? []
    if (!state || state.startsWith('Z')) return []
    return [{ pid: Number(pid), parent: Number(parent), group: Number(group), command: command! }]
  })
}

async function listFromProc(): Promise<ProcessEntry[]> {
  const entries = statesFromProc().map(async ({ name, isKernels, ...entry }) => {
    // Unlike the state, this may have to wait for a process that hangs.
    const command = isKernels ? '' : await readFile(`/proc/${entry.pid}/cmdline`, 'utf8').catch(() => null)
    return command === null ? [] : [{ ...entry, command: unseparated(command), ...(command === '' && { name }) }]
  })
  return (await Promise.all(entries)).flat()
}

/** Read in one go: the kernel has these at hand, and waiting for each of hundreds takes ten times as long. */
function statesFromProc() {
  const room = Buffer.allocUnsafe(STATE_BYTES)
  return readdirSync('/proc').flatMap(pid => {
    const stat = /^\d+$/.test(pid) ? beginningOf(`/proc/${pid}/stat`, room) : ''
    // The name in brackets may itself hold brackets and blanks.
    const [state, parent, group, , , , flags] = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    if (!state || state === 'Z' || state === 'X') return []
    const name = stat.slice(stat.indexOf('(') + 1, stat.lastIndexOf(')'))
    const isKernels = (Number(flags) & KERNEL_THREAD) !== 0
    return [{ pid: Number(pid), parent: Number(parent), group: Number(group), name, isKernels }]
  })
}

/** Empty for a process that has just ended. */
function beginningOf(path: string, room: Buffer): string {
  let file: number | undefined
  try {
    file = openSync(path, 'r')
    return room.toString('utf8', 0, readSync(file, room))
  } catch {
    return ''
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

async function listOnWindows(): Promise<ProcessEntry[]> {
  const query =
    'Get-CimInstance Win32_Process | Select-Object ProcessId,ParentProcessId,Name,CommandLine | ConvertTo-Json'
  const text = await powerShell(query)
  const rows: { ProcessId: number; ParentProcessId: number; Name?: string; CommandLine: string | null }[] = JSON.parse(
    text || '[]',
  )
  return rows.map(row => ({
    pid: row.ProcessId,
    parent: row.ParentProcessId,
    group: 0,
    command: row.CommandLine ?? '',
    ...(row.Name && { name: row.Name }),
  }))
}

/** A process's command line; null when it can't be read. */
export async function commandLine(pid: number, platform = process.platform): Promise<string | null> {
  if (platform === 'win32') {
    const query = `(Get-CimInstance Win32_Process -Filter "ProcessId=${pid}").CommandLine`
    // Of a process that isn't ours to look at it prints nothing.
    return (await powerShell(query)) || null
  }
  const fromProc = await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => null)
  return fromProc === null ? ps(['-ww', '-o', 'command=', '-p', `${pid}`], 5000) : unseparated(fromProc)
}

const unseparated = (command: string) => command.replaceAll('\0', ' ').trim()

/** Left to itself it prints in the console's code page, where a Japanese letter may end in the byte of a backslash. */
export function powerShell(query: string): Promise<string | null> {
  const inUtf8 = `[Console]::OutputEncoding = [Text.Encoding]::UTF8; ${query}`
  return output('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', inUtf8])
}

/** What is started from the Dock has no locale, and `ps` then garbles every letter beyond ASCII. */
export const ps = (args: string[], timeout?: number) =>
  output('ps', args, timeout, { ...process.env, LC_ALL: 'en_US.UTF-8' })

/** What a program printed, trimmed; null when it failed or took too long. */
function output(program: string, args: string[], timeout = 8000, env = process.env): Promise<string | null> {
  const options = { timeout, env, windowsHide: true, maxBuffer: 16 * 1024 * 1024 }
  return new Promise(resolve => {
    execFile(program, args, options, (error, stdout) => resolve(error ? null : stdout.trim()))
  })
}
