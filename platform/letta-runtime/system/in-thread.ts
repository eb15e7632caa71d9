// Work that would hold up everybody else for seconds is done in a thread of its own.
import { Worker } from 'node:worker_threads'
import { FewAtATime } from './few-at-a-time.ts'

const GIVE_UP_MS = 30_000

/** A photo takes half a gigabyte, and a model looks at twenty receipts together. */
const places = new FewAtATime(2)

/** `command`: of the program itself. Gives what it posts; null when it fails, takes too long or is stopped. */
export const inThread = <Result>(command: string, data: Uint8Array, signal: AbortSignal): Promise<Result | null> =>
  places.run(() => work<Result>(command, data, signal), signal)

async function work<Result>(command: string, data: Uint8Array, signal: AbortSignal): Promise<Result | null> {
  const { promise, resolve } = Promise.withResolvers<Result | null>()
  const worker = new Worker(process.argv[1]!, { argv: [command], workerData: data })
  const nothing = () => resolve(null)
  const timer = setTimeout(nothing, GIVE_UP_MS)
  signal.addEventListener('abort', nothing)
  worker.on('message', resolve).on('error', nothing).on('exit', nothing)
  try {
    return await promise
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', nothing)
    void worker.terminate()
  }
}
