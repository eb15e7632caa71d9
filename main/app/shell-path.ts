import { execFileSync } from 'node:child_process'

const LIMIT_MS = 5_000

/**
 * An application started from the desktop doesn't know the PATH that the person's shell sets up, where their tools are.
 * The markers tell it from what the shell's start-up files print. Whatever fails leaves PATH as it was.
 */
export function inheritShellPath(env: NodeJS.ProcessEnv = process.env, limitMs = LIMIT_MS): void {
  try {
    const output = execFileSync(env.SHELL || '/bin/sh', ['-ilc', 'printf __PATH__%s__PATH__ "$PATH"'], {
      env,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: limitMs,
      // An interactive shell doesn't listen to a polite signal.
      killSignal: 'SIGKILL',
    })
    const path = /__PATH__(.*)__PATH__/s.exec(output)?.[1]
    if (path) env.PATH = path
  } catch {}
}
