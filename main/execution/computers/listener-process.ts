// One run of the program that offers this computer to the account: how it is started, and what it says.
import { type ChildProcess, spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import type { Readable } from 'node:stream'
import type { ComputerStatus } from '../../../bridge/records/connection.ts'
import { isRecord } from '../../../ground/is-record.ts'
import type { RuntimeBackend } from '../../live/cloud-link.ts'
import type { ComputerIdentity } from '../../live/higher-rooms.ts'
import { withoutVariables } from '../../runtime/child-environment.ts'
import type { LettaProgram } from '../../runtime/letta-program.ts'

export type ListenerProgram = Pick<LettaProgram, 'executable' | 'resolveLettaCli' | 'runtimeChildEnv'>

type State = ComputerStatus['state']

interface ListenerReports {
  state(state: State): void
  /** A line of its standard error. */
  complaint(line: string): void
  credentialsWanted(): void
  failed(error: Error): void
  /** Told once; `code` is null when a signal ended it. */
  exited(code: number | null): void
}

/** The listener runs no bots, and its standard error is shown to the person. */
const NOT_INHERITED = [
  'LETTA_RESTORE_ENABLED_CHANNELS',
  'LETTA_RESTORE_ENABLED_CHANNELS_AGENT_SCOPE',
  'LETTA_RESTORE_CHANNEL_AGENT_SCOPE',
  'LETTA_DEBUG',
  'DEBUG',
]
const STATES = new Map<unknown, State>([
  ['connected', 'connected'],
  ['idle', 'connected'],
  ['working', 'working'],
  ['reconnecting', 'reconnecting'],
  ['error', 'error'],
])
/** What a program wrote last often arrives after the news of its end. */
const LAST_WORDS_MS = 250

export function startListenerProcess(
  program: ListenerProgram,
  backend: RuntimeBackend,
  { name, deviceId }: ComputerIdentity,
  reports: ListenerReports,
): ChildProcess {
  const args = [program.resolveLettaCli(), 'server', '--computer-name', name, '--lifecycle-output', 'jsonl']
  const child = spawn(program.executable, args, {
    env: listenerEnv(program.runtimeChildEnv(backend.env), deviceId, backend.credentials !== undefined),
    // Nothing is written to it: the end of its input tells it that the application is gone.
    stdio: ['pipe', 'pipe', 'pipe', ...(backend.credentials ? (['ipc'] as const) : [])],
    windowsHide: true,
    // A process group of its own: what it started can still be found when it has crashed.
    detached: process.platform !== 'win32',
  })
  readLines(child.stdout, line => {
    const state = lifecycleState(line)
    if (state) reports.state(state)
  })
  readLines(child.stderr, reports.complaint)
  child.on('message', message => {
    if (isRecord(message) && message.type === 'desktop_credentials_ready') reports.credentialsWanted()
  })
  child.on('error', reports.failed)
  child.once('exit', code => {
    const tell = () => {
      clearTimeout(timer)
      child.off('close', tell)
      reports.exited(code)
    }
    const timer = setTimeout(tell, LAST_WORDS_MS)
    child.on('close', tell)
  })
  return child
}

function listenerEnv(inherited: NodeJS.ProcessEnv, deviceId: string | null, isSignedIn: boolean): NodeJS.ProcessEnv {
  return {
    ...withoutVariables(inherited, isSignedIn ? [...NOT_INHERITED, 'LETTA_API_KEY'] : NOT_INHERITED),
    ...(deviceId && { LETTA_RUNTIME_ENVIRONMENT_DEVICE_ID: deviceId }),
    ...(isSignedIn && { LETTA_DESKTOP_CREDENTIALS_IPC: '1' }),
  }
}

function readLines(input: Readable | null, take: (line: string) => void): void {
  if (!input) return
  createInterface({ input, crlfDelay: Number.POSITIVE_INFINITY }).on('line', line => {
    if (line.trim()) take(line.trim())
  })
}

function lifecycleState(line: string): State | undefined {
  if (!line.startsWith('{')) return undefined
  try {
    const { lettaLifecycleProtocol, state } = JSON.parse(line)
    return lettaLifecycleProtocol === 1 ? STATES.get(state) : undefined
  } catch {
    return undefined
  }
}
