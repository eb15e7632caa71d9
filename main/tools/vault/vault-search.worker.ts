import { parentPort, workerData } from 'node:worker_threads'
import { namesakesOf, recentNotes, searchVault } from './vault-search.ts'

/** Words to search for, or the path of a note that isn't there; with neither, the notes that were changed last. */
export interface VaultQuestion {
  vault: string
  query?: string
  missing?: string
}

const { vault, query, missing } = workerData as VaultQuestion
const answer = () => {
  if (missing !== undefined) return namesakesOf(vault, missing)
  return query === undefined ? recentNotes(vault) : searchVault(vault, query)
}
parentPort!.postMessage(answer())
