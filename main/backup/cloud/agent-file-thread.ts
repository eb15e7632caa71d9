// An Agent File holds a whole chat as one JSON text, which can only be parsed in one go: a large one in a thread.
import { once } from 'node:events'
import { startWorker } from '../../system/worker.ts'

export type AgentFileJob = 'storedExport' | 'comparableExport' | 'fileToImport' | 'importedMessageIds' | 'agentOfFile'

/** Less is done sooner than a thread starts. */
const LARGE_BYTES = 512 * 1024

/** Gives what `work` gives for the arguments. `name` is what the thread knows the same function by. */
export async function inThreadWhenLarge<Args extends unknown[], Result>(
  name: AgentFileJob,
  work: (...args: Args) => Result,
  ...args: Args
): Promise<Result> {
  const isLarge = (arg: unknown) => (typeof arg === 'string' || arg instanceof Uint8Array) && arg.length >= LARGE_BYTES
  if (!args.some(isLarge)) return work(...args)
  const worker = startWorker(new URL('./agent-file.worker.ts', import.meta.url), { workerData: { name, args } })
  const [result] = await once(worker, 'message')
  return result
}
