// Work that would hold up the main process runs in a thread of its own.
import { extname } from 'node:path'
import { Worker, type WorkerOptions } from 'node:worker_threads'

/**
 * Starts a file whose name ends in `.worker.ts`: `startWorker(new URL('./unpack.worker.ts', import.meta.url))`. The build
 * puts each such file beside the rest of the main process under its own name, so no two may share one. A thread can't
 * use Electron.
 */
export function startWorker(source: URL, options?: WorkerOptions): Worker {
  const ending = extname(new URL(import.meta.url).pathname)
  // What the program was told to load before its start is nothing for a thread.
  return new Worker(new URL(source.href.replace(/\.ts$/, ending)), { execArgv: [], ...options })
}
