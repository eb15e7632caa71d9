import type { SettingsView } from '../../bridge/records/settings.ts'
import { appSettings } from './app-settings.ts'
import { backupSettings } from './backup-settings.ts'
import { buildValue } from './build-values.ts'
import { channelSettings } from './channel-settings.ts'
import { chatSettings } from './chat-settings.ts'
import { connectionSettings } from './connection-settings.ts'
import { connectorSettings } from './connector-settings.ts'
import { executionSettings } from './execution-settings.ts'
import { followupSettings } from './followup-settings.ts'
import { providerSettings } from './provider-settings.ts'
import { revisionOf } from './revisions.ts'
import { createSecrets, type ProtectedStorage } from './secrets.ts'
import { SettingsFile } from './settings-file.ts'
import { settingsView } from './settings-view.ts'
import { applyUpdate, type SettingsChange, withAgent } from './update-settings.ts'

interface SettingsOptions {
  /** Holds `settings.json`; made when it isn't there. */
  folder: string
  protectedStorage: ProtectedStorage
  environment?: NodeJS.ProcessEnv
  platform?: NodeJS.Platform
}

/** Every setting and every small thing remembered. A room gets it as an argument and asks it for what it needs. */
export type Settings = ReturnType<typeof openSettings>

export function openSettings({ folder, protectedStorage, ...options }: SettingsOptions) {
  const environment = options.environment ?? process.env
  const file = new SettingsFile(folder)
  const secrets = createSecrets(protectedStorage, options.platform)
  const connection = connectionSettings(file, secrets, environment)
  const gifsAvailable = buildValue('gifApiKey', environment) !== ''
  const skipWelcome = environment.TALLOWMERE_SKIP_WELCOME === '1'

  const getSettings = (): SettingsView =>
    settingsView(file.load(), connection.getConnectionConfig(), { gifsAvailable, skipWelcome })

  /** Names the connection and the runtime's home: the same companion id may exist under another one. */
  const scoped = (id: string) =>
    `${connection.connectionKey()}|${file.load().useRealLettaHome ? 'real' : 'sandbox'}\n${id}`

  return {
    settingsPath: () => file.path,
    getSettings,

    updateSettings(update: SettingsChange): { connectionChanged: boolean } {
      const services = { configOf: connection.configOf, encodeSecret: secrets.encodeSecret, skipWelcome }
      const { next, connectionChanged } = applyUpdate(file.load(), update, services)
      file.save(next)
      return { connectionChanged }
    },

    /** Selects a companion on the current backend, or none. Each message does: only another one is written. */
    setAgentId(agentId: string | null): void {
      const { backend } = connection.getConnectionConfig()
      const stored = file.load()
      if (agentId !== stored.agentIds?.[backend]) file.save(withAgent(stored, backend, agentId))
    },

    getConnectionConfig: connection.getConnectionConfig,
    clientKey: connection.clientKey,
    /** Companions live on a server of the person's own, which shares neither disk nor processes with this computer. */
    isOnOwnServer: connection.isOnOwnServer,
    connectionKey: connection.connectionKey,
    getLettaCredential: connection.getLettaCredential,
    saveLettaCredential: connection.saveLettaCredential,
    keepLettaCredential: connection.keepLettaCredential,
    writeHeldSettings: () => file.writeHeld(),

    protectedStorageProblem: secrets.protectedStorageProblem,
    sealSecret: secrets.encodeSecret,
    openSecret: secrets.decodeSecret,

    ...appSettings(file),
    ...chatSettings(file, scoped),
    ...providerSettings(file, scoped),
    ...connectorSettings(file, secrets),
    ...executionSettings(file, () => revisionOf(file.load(), connection.getConnectionConfig().backend)),
    ...channelSettings(file),
    ...followupSettings(file),
    ...backupSettings(file),
  }
}
