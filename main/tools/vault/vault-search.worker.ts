import { parentPort, workerData } from 'node:worker_threads'
import { recentNotes, searchVault } from './vault-search.ts'

/** Without a query it asks for the notes that were changed last. */
export interface VaultQuestion {
  vault: string
  query?: string
}

const { vault, query } = workerData as VaultQuestion
parentPort!.postMessage(query === undefined ? recentNotes(vault) : searchVault(vault, query))
