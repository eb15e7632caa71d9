// Looks at one process, to tell whether an id that was written down earlier still means the same program.
import { readFile } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { commandLine, powerShell, ps } from '../../../ground/programs/process-tree.ts'

/** Linux counts a process's start in these since the boot. */
const TICK_MS = 10
const ENDING_MS = 300

export interface ProcessProbe {
  presence: 'alive' | 'gone' | 'unknown'
  /** Null where it can't be read, as is the start time. */
  command: string | null
  createdAt: number | null
}

type Details = Omit<ProcessProbe, 'presence'>

const NO_DETAILS = { command: null, createdAt: null }

export async function probeProcess(pid: number, platform = process.platform): Promise<ProcessProbe> {
  const first = await look(pid, platform)
  if (first.presence !== 'alive' || first.command !== null) return first
  // One that is just ending has no command line any more, and is gone a moment later.
  await wait(ENDING_MS)
  return look(pid, platform)
}

async function look(pid: number, platform: NodeJS.Platform): Promise<ProcessProbe> {
  try {
    process.kill(pid, 0)
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    // One that mayn't be signalled is somebody else's, and there.
    if (code !== 'EPERM') return { presence: code === 'ESRCH' ? 'gone' : 'unknown', ...NO_DETAILS }
  }
  const read = platform === 'linux' ? fromProc : platform === 'win32' ? fromWindows : fromPs
  const details = await read(pid).catch(() => NO_DETAILS)
  return details ? { presence: 'alive', ...details } : { presence: 'gone', ...NO_DETAILS }
}

/** Null for one that has ended and only waits for its parent's notice. */
async function fromProc(pid: number): Promise<Details | null> {
  const [stat, system] = await Promise.all([readFile(`/proc/${pid}/stat`, 'utf8'), readFile('/proc/stat', 'utf8')])
  const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
  if (fields[0] === 'Z' || fields[0] === 'X') return null
  const createdAt = Number(/^btime (\d+)/m.exec(system)?.[1]) * 1000 + Number(fields[19]) * TICK_MS
  return { command: (await commandLine(pid)) || null, createdAt: createdAt || null }
}

async function fromPs(pid: number): Promise<Details> {
  const line = (await ps(['-ww', '-o', 'lstart=,command=', '-p', `${pid}`])) ?? ''
  return { command: line.slice(24).trim() || null, createdAt: Date.parse(line.slice(0, 24).trim()) || null }
}

async function fromWindows(pid: number): Promise<Details> {
  const fields = "@{ command = $_.CommandLine; created = $_.CreationDate.ToUniversalTime().ToString('o') }"
  const query = `Get-CimInstance Win32_Process -Filter 'ProcessId=${pid}' | ForEach-Object { ${fields} } | ConvertTo-Json -Compress`
  const { command, created } = JSON.parse((await powerShell(query)) || '{}')
  return { command: command?.trim() || null, createdAt: Date.parse(created) || null }
}
