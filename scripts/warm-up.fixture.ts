// Runs once before the tests. Node writes what it has compiled when a program ends by itself, and the runtimes that tests
// start are killed: so one is started here that only says how it is used.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'

export function setup({ config }: TestProject): void {
  const env = { NODE_COMPILE_CACHE: config.env.NODE_COMPILE_CACHE }
  spawnSync(process.execPath, [join(import.meta.dirname, '../platform/letta-runtime/main.ts')], { env })
}
