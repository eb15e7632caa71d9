// Runs once before the tests: they start the runtime as it is built, hundreds of times.
import type { TestProject } from 'vitest/node'
import { buildRuntime } from '../platform/letta-runtime/build.ts'

export async function setup(project: TestProject): Promise<void> {
  project.onTestsRerun(async () => void (await buildRuntime()))
  await buildRuntime()
}
