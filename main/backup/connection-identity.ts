// Names the connection and account that a companion lives on, so that nothing is mixed up with another one's.
import type { LettaProgram } from '../runtime/letta-program.ts'
import { buildValue } from '../settings/build-values.ts'
import type { Settings } from '../settings/settings-store.ts'
import { jsonDigest } from '../system/sha256.ts'
import { BackupError } from './backup-error.ts'

export interface RecoveryConnectionReference {
  /** The connection's key, with its address as configured. */
  connection: string
  identity: string
}

export type ConnectionIdentity = ReturnType<typeof connectionIdentity>

export function connectionIdentity(
  settings: Settings,
  program: Pick<LettaProgram, 'effectiveRuntimeHome'>,
  defaultApiUrl = () => buildValue('lettaCloudApiUrl'),
) {
  const home = () => program.effectiveRuntimeHome()

  function baseUrl(): string {
    const { backend, apiBaseUrl } = settings.getConnectionConfig()
    const given = apiBaseUrl || defaultApiUrl()
    // A build that doesn't know Ruror Oviva still backs up from a server of the person's own.
    if (given === '' && backend === 'remote') return ''
    const address = URL.parse(given)
    if (!address) throw new BackupError("The API base URL in Settings isn't a web address.")
    if (address.username || address.password || address.search || address.hash) {
      throw new BackupError('Recovery requires a credential-free API base URL')
    }
    return address.href.replace(/\/+$/, '')
  }

  function recoveryConnectionIdentity(): string {
    const { backend, apiKey } = settings.getConnectionConfig()
    if (backend === 'local') return jsonDigest(['local', home()])
    return jsonDigest([backend, baseUrl(), apiKey ? jsonDigest(apiKey) : settings.getSettings().connectionRevision])
  }

  function recoveryConnectionReference(): RecoveryConnectionReference {
    const identity = recoveryConnectionIdentity()
    return { connection: settings.connectionKey(), identity }
  }

  return {
    home,
    baseUrl,
    recoveryConnectionIdentity,
    recoveryConnectionReference,
    isCurrent: (reference: RecoveryConnectionReference) =>
      JSON.stringify(recoveryConnectionReference()) === JSON.stringify(reference),

    /** Ties an open preview to the connection, the runtime's home and the backup folder that it was made for. */
    target({ storeId }: { storeId: string }): string {
      const { backend, connectionRevision } = settings.getSettings()
      const { folder } = settings.backupSettings()
      return jsonDigest([backend, connectionRevision, home(), folder, storeId, recoveryConnectionIdentity()])
    },
  }
}
