import { describeError } from '../../bridge/describe-error.ts'
import { DISK_FULL, isDiskFull } from '../../ground/error-code.ts'
import type { ConnectionConfig } from '../settings/connection-settings.ts'

/** What an address without a scheme, a server that is gone and one that hangs are told as. */
const UNREACHABLE = /websocket|econnrefused|enotfound|protocol must be|invalid url|timed out waiting for/i

/** Why there is no connection, in a sentence for the person. */
export function describeConnectionError(error: unknown, { backend, serverUrl }: ConnectionConfig): string {
  if (isDiskFull(error)) return DISK_FULL
  const description = describeError(error)
  if (backend === 'remote' && UNREACHABLE.test(description)) {
    return `Could not reach the Letta server at ${serverUrl}. Check that it is running and that the URL is correct.`
  }
  if (backend === 'cloud' && description.includes('LETTA_API_KEY')) {
    return 'Add your Letta API key in Settings to use Ruror Oviva.'
  }
  return description
}
