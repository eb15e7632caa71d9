/*
 * Puts one question about the vault to a worker thread of its own and gives the first message that
 * comes back.
 */
import { once } from 'node:events'
import { startWorker } from '../../system/worker.ts'
import type { VaultQuestion } from './vault-search.worker.ts'

export async function askInThread(workerData: VaultQuestion, signal?: AbortSignal): Promise<string> {
  const worker = startWorker(new URL('./vault-search.worker.ts', import.meta.url), { workerData })
  try {
    const [answer] = await once(worker, 'message', { signal })
    return answer
  } finally {
    // Also after an error or an abort, or the thread could live on.
    void worker.terminate()
  }
}
