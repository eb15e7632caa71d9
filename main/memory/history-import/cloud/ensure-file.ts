import { cloudErrorInfo } from '../../cloud-failures.ts'
import { type HistoryCloudAccess, ImportStopped } from './cloud-access.ts'

const ATTEMPTS = 8
const FIRST_WAIT_MS = 2000
const LONGEST_WAIT_MS = 30_000

/**
 * Makes a file of the repository hold exactly `content`. A write that failed may have happened all the same, so the file
 * is read back before the next try: "already" when that shows it.
 */
export async function ensureFile(
  cloud: HistoryCloudAccess,
  repositoryId: string,
  path: string,
  content: string,
  existsHint: boolean,
): Promise<'written' | 'already'> {
  let exists = existsHint
  for (let attempt = 1, wait = FIRST_WAIT_MS; ; attempt++, wait = Math.min(wait * 2, LONGEST_WAIT_MS)) {
    try {
      await (exists ? cloud.updateFile(repositoryId, path, content) : cloud.createFile(repositoryId, path, content))
      return 'written'
    } catch (error) {
      if (error instanceof ImportStopped) throw error
      const { kind, status, requestId, retryAfterMs = wait, message } = cloudErrorInfo(error)
      const request = requestId ? ` (request ${requestId})` : ''
      console.warn(`[history] ${exists ? 'update' : 'create'} ${path}: ${status ?? kind}${request}: ${message}`)
      const detail = `${status ? `${status} ` : ''}${message}${requestId ? ` (Letta request ${requestId})` : ''}`
      const refusal = new ImportStopped(`Letta kept refusing ${path}: ${detail}`)
      if (kind === 'other') throw refusal

      const mayBeUnderWay = kind === 'busy' || kind === 'unknown'
      if (mayBeUnderWay) await cloud.pause(retryAfterMs)
      const stored = await cloud.readFile(repositoryId, path)
      if (stored === content) return 'already'
      if (attempt === ATTEMPTS) throw refusal
      exists = stored !== null
      if (!mayBeUnderWay) await cloud.pause(retryAfterMs)
    }
  }
}
