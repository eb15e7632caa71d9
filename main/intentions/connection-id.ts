/*
 * Digests the connection settings and the runtime home into one filing key; for a local backend
 * the settings store answers instead, given the home and a function that derives the digest.
 */
import type { LettaProgram } from '../runtime/letta-program.ts'
import { buildValue } from '../settings/build-values.ts'
import type { Settings } from '../settings/settings-store.ts'
import { jsonDigest } from '../system/sha256.ts'

/** What follow-ups are filed under. Those of another connection or account stay stored, out of reach. */
export function intentionsConnectionId(settings: Settings, program: Pick<LettaProgram, 'resolveRuntimeHome'>): string {
  const { backend, apiBaseUrl, serverUrl, apiKey, lettaSignedIn, serverToken } = settings.getConnectionConfig()
  const { home } = program.resolveRuntimeHome()
  const derive = () => {
    const { connectionRevision } = settings.getSettings()
    const address = apiBaseUrl || buildValue('lettaCloudApiUrl')
    // Position counts here: reordering or adding a value changes the digest, and follow-ups filed
    // under the old one fall out of reach.
    return jsonDigest([backend, address, serverUrl, apiKey, lettaSignedIn, connectionRevision, serverToken, home])
  }
  return backend === 'local' ? settings.localFollowupIdentity(home, derive) : derive()
}
