// One run of the runtime server: how it is started, what it prints, and how it ended.
import { type ChildProcess, spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import type { Readable } from 'node:stream'
import { withoutVariables } from './child-environment.ts'
import type { LettaProgram } from './letta-program.ts'

export interface RuntimeStartOptions {
  /** Whether the agents are kept on this computer or on Ruror Oviva. */
  backend: 'local' | 'api'
  env: Record<string, string>
  /** Present when the runtime works with the person's sign-in. */
  credentials?: RuntimeCredentials
}

/** The renewable access token for a Letta program. */
interface RuntimeCredentials {
  current(): string
  /** Tells every new token; gives the operation that ends it. */
  subscribe(listener: (accessToken: string) => void): () => void
}

export type LogLevel = 'info' | 'error'

interface RuntimeReports {
  line(level: LogLevel, line: string): void
  /** The child listens on this address. */
  listening(url: string): void
  /** The child asks for its access token. */
  credentialsWanted(): void
  /** Told once, with a sentence for the person. */
  ended(reason: string): void
}

const LISTENING_LINE = /^Listening on\s+(ws:\/\/\S+)\s*$/
const TAIL_LENGTH = 4000
/** What a program wrote last often arrives after the news of its end. */
const LAST_WORDS_MS = 250

export function startRuntimeProcess(
  program: LettaProgram,
  { backend, env: extra, credentials }: RuntimeStartOptions,
  tokenFile: string,
  reports: RuntimeReports,
): ChildProcess {
  const server = ['--backend', backend, 'server', '--listen', 'ws://127.0.0.1:0']
  const access = ['--ws-auth', 'capability-token', '--ws-token-file', tokenFile]
  const env = program.runtimeChildEnv(extra)
  const child = spawn(program.executable, [program.resolveLettaCli(), ...server, ...access], {
    env: credentials ? { ...withoutVariables(env, ['LETTA_API_KEY']), LETTA_DESKTOP_CREDENTIALS_IPC: '1' } : env,
    stdio: ['ignore', 'pipe', 'pipe', ...(credentials ? (['ipc'] as const) : [])],
    windowsHide: true,
    // A process group of its own: what it started can still be found when it has crashed.
    detached: process.platform !== 'win32',
  })

  let tail = ''
  const read = (stream: Readable, level: LogLevel) =>
    createInterface({ input: stream, crlfDelay: Number.POSITIVE_INFINITY }).on('line', line => {
      tail = `${tail}${line}\n`.slice(-TAIL_LENGTH)
      if (line.trim()) reports.line(level, line)
      const url = level === 'info' && LISTENING_LINE.exec(line)?.[1]
      if (url) reports.listening(url)
    })
  read(child.stdout!, 'info')
  read(child.stderr!, 'error')

  child.on('message', message => {
    const type = typeof message === 'object' && message !== null && 'type' in message && message.type
    if (type === 'desktop_credentials_ready') reports.credentialsWanted()
  })

  let ended = false
  const end = (code: number | null, signal: NodeJS.Signals | null) => {
    if (ended) return
    ended = true
    const how = `The runtime stopped unexpectedly (code ${code ?? 'none'}, signal ${signal ?? 'none'}).`
    const lastLines = tail.trim().split('\n').slice(-5).join('\n')
    reports.ended(lastLines ? `${how}\n${lastLines}` : how)
  }
  child.on('exit', (code, signal) => {
    child.once('close', () => end(code, signal))
    setTimeout(end, LAST_WORDS_MS, code, signal)
  })
  child.on('error', error => {
    // A child that runs reports the failures of its message channel here too; whoever sends hears about those.
    if (child.pid !== undefined || ended) return
    reports.line('error', `Could not start the runtime: ${error.message}`)
    end(null, null)
  })
  return child
}
