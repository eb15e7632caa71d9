import { describeError } from '../../bridge/describe-error.ts'
import type { ConnectionConfig } from '../settings/connection-settings.ts'

/** Why there is no connection, in a sentence for the person. */
export function describeConnectionError(error: unknown, { backend, serverUrl }: ConnectionConfig): string {
  const description = describeError(error)
  if (backend === 'remote' && /websocket|econnrefused|enotfound/i.test(description)) {
    return `Could not reach the Letta server at ${serverUrl}. Check that it is running and that the URL is correct.`
  }
  if (backend === 'cloud' && description.includes('LETTA_API_KEY')) {
    return 'Add your Letta API key in Settings to use Ruror Oviva.'
  }
  return description
}
