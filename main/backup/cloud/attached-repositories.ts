// The git repositories of a companion on Ruror Oviva: its memory, and those attached to it.
import { type AttachedRepository, createRestClient } from '#letta-client'
import { readWithRetry } from '../../memory/cloud-failures.ts'
import type { Settings } from '../../settings/settings-store.ts'
import { type LettaSignIn, lettaCloudApiUrl } from '../../settings/sign-in/letta-sign-in.ts'
import { fetchUntil } from '../../system/fetch-until.ts'
import { BackupSourceError, backupSourceFailure } from '../source-error.ts'
import {
  captureCloudGit,
  MAX_REPOSITORY_BYTES,
  MAX_REPOSITORY_FILES,
  type RepositoryContent,
} from './capture-cloud-git.ts'

/**
 * A failed repository has the same members, emptied, and only it has `error`, which tells the two
 * apart.
 */
export type RepositoryCapture = AttachedRepository &
  (RepositoryContent | { revision: null; gitBundle: null; files: []; error: string })

export interface CloudAccount {
  settings: Settings
  lettaSignIn: Pick<LettaSignIn, 'cloudToken'>
}

/** The limits are for all repositories together. One that fails gets an `error`, and the next is still tried. */
export async function attachedRepositoryFiles(
  { settings, lettaSignIn }: CloudAccount,
  agentId: string,
  signal?: AbortSignal,
  limits = { files: MAX_REPOSITORY_FILES, bytes: MAX_REPOSITORY_BYTES },
): Promise<RepositoryCapture[]> {
  const config = settings.getConnectionConfig()
  // Without the cloud backend there is nothing to ask, which is no failure. Missing credentials
  // and a failed listing do reject the whole call.
  if (config.backend !== 'cloud') return []
  const token = await lettaSignIn.cloudToken(config)
  if (!token) throw new Error('Repository capture unavailable: Cloud credentials are missing.')
  const baseUrl = config.apiBaseUrl || lettaCloudApiUrl()
  // The client doesn't retry by itself, since readWithRetry below already does.
  const { repositories } = createRestClient({ apiKey: token, baseUrl, maxRetries: 0, fetch: fetchUntil(signal) })
  const listed = await readWithRetry(() => repositories.listOfAgent(agentId), { ...(signal && { signal }) })

  const captures: RepositoryCapture[] = []
  let files = 0
  let bytes = 0
  // A function, so that the count is the one at the time of the failure.
  const overLimit = () => new BackupSourceError({ operation: 'repository.read', count: files }, 'capture_limit')
  for (const { id, name, isPrimary, permissions } of listed) {
    const listing = { id, name, isPrimary, permissions }
    // Outside the try, so an abort seen here rejects the whole call instead of becoming one
    // repository's error.
    signal?.throwIfAborted()
    try {
      if (files >= limits.files || bytes >= limits.bytes) throw overLimit()
      // After 4,990 of 5,000 files, the next repository may bring 10. The check above keeps a
      // used-up limit from starting git at all.
      const left = { maxFiles: limits.files - files, maxBytes: limits.bytes - bytes }
      const content = await captureCloudGit({ baseUrl, token, agentId, name, isPrimary, ...left, signal })
      files += content.files.length
      bytes += content.files.reduce((sum, file) => sum + file.bytes.length, content.gitBundle.length)
      // Files and bundle are each held to what is left, but their sum can be more: with 200 left,
      // 120 and 90 make 210. The totals stay raised after this failure, so later repositories are
      // refused as well.
      if (bytes > limits.bytes) throw overLimit()
      captures.push({ ...listing, ...content })
    } catch (failure) {
      const error = backupSourceFailure(failure, { operation: 'repository.read' }).message
      captures.push({ ...listing, revision: null, gitBundle: null, files: [], error })
    }
  }
  return captures
}
