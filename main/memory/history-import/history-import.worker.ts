// The thread of one export; export-thread.ts is its other end.
import { parentPort } from 'node:worker_threads'
import type { Answer, Question } from './export-thread.ts'
import { LoadedExport } from './loaded-export.ts'

let loaded = new LoadedExport()

parentPort!.on('message', (message: Question | 'end') => void (message === 'end' ? end() : answer(message)))

async function answer({ id, method, args }: Question): Promise<void> {
  let reply: Answer
  try {
    reply = { id, value: await Reflect.apply(loaded[method], loaded, args) }
  } catch (error) {
    reply = { id, failure: (error as Error).message }
  }
  parentPort!.postMessage(reply)
}

/**
 * What a thread still holds when it ends, V8 gives back some seconds later on the main thread, which stands still for
 * it: half a second for a large export. So the thread gives it back itself. Only the inspector can ask for that.
 */
async function end(): Promise<void> {
  loaded = new LoadedExport()
  try {
    const { Session } = await import('node:inspector/promises')
    const session = new Session()
    session.connect()
    await session.post('HeapProfiler.collectGarbage')
    session.disconnect()
  } finally {
    // In a thread this ends the thread alone.
    process.exit()
  }
}
