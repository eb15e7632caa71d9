/*
 * Starts a private runtime from a given CLI with its home, working, temporary and config folders
 * all in one folder, so that it runs apart from the person's own setup.
 */
import { join } from 'node:path'
import { type PrivateRuntime, startPrivateRuntime } from '../native/private-runtime.ts'

const LAST_WORDS = 2000

/** Nothing leads it to the person's own home, store or git setup. */
const runtimeEnv = (home: string) => ({
  HOME: home,
  USERPROFILE: home,
  PATH: process.env.PATH ?? '',
  TMPDIR: home,
  XDG_CONFIG_HOME: join(home, 'config'),
  LETTA_LOCAL_BACKEND_EXPERIMENTAL: '1',
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_CONFIG_GLOBAL: '/dev/null',
  NO_COLOR: '1',
})

/**
 * ELECTRON_RUN_AS_NODE makes an Electron binary run a script as plain Node instead of opening an
 * app.
 */
export const startRuntime = (cliPath: string, home: string): Promise<PrivateRuntime> =>
  startPrivateRuntime({
    cliPath,
    home,
    cwd: home,
    env: { ...runtimeEnv(home), ELECTRON_RUN_AS_NODE: '1', SYSTEMROOT: process.env.SYSTEMROOT },
    startMs: 40_000,
    politeMs: 2000,
    tooSlow: output => `Local startup timeout: ${output.slice(-LAST_WORDS)}`,
    endedEarly: (code, output) => `Local startup exited ${code}: ${output.slice(-LAST_WORDS)}`,
  })
