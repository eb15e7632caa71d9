// Lines for whoever started the runtime, and with LETTA_DEBUG a detailed log in a file. Neither ever holds a secret:
// of requests only their names and times are told.
import { createWriteStream } from 'node:fs'

export interface Log {
  (line: string): void
  detail(line: string): void
}

export function openLog(env: NodeJS.ProcessEnv): Log {
  const file =
    env.LETTA_DEBUG === '1' && env.LETTA_DEBUG_FILE
      ? createWriteStream(env.LETTA_DEBUG_FILE, { flags: 'a', mode: 0o600 })
      : null
  file?.on('error', error => console.error(`The detailed log can't be written: ${error.message}`))
  const detail = (line: string) => file?.write(`${new Date().toISOString()} ${line}\n`)
  const log = (line: string) => {
    console.error(line)
    detail(line)
  }
  return Object.assign(log, { detail })
}
