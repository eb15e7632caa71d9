// The thread of one export; export-thread.ts is its other end.
import { parentPort } from 'node:worker_threads'
import type { Answer, Question } from './export-thread.ts'
import { LoadedExport } from './loaded-export.ts'

const loaded = new LoadedExport()

parentPort!.on('message', async ({ id, method, args }: Question) => {
  let answer: Answer
  try {
    answer = { id, value: await Reflect.apply(loaded[method], loaded, args) }
  } catch (error) {
    answer = { id, failure: (error as Error).message }
  }
  parentPort!.postMessage(answer)
})
