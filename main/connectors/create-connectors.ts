/*
 * Opens the connectors with the real surroundings, namely the system clock, this computer's
 * environment and Electron's app and shell, and pairs them with what to call at a quit.
 */
import { homedir } from 'node:os'
import { app, shell } from 'electron'
import { authorizeMcpServerWithStorage, connectToolServer } from '#letta-client'
import { buildValue } from '../settings/build-values.ts'
import { systemClock } from '../system/clock.ts'
import { userDataPath } from '../system/user-data.ts'
import { type ConnectorSurroundings, openConnectors } from './connectors.ts'

export function createConnectors({ settings, cloudAccess }: Pick<ConnectorSurroundings, 'settings' | 'cloudAccess'>) {
  const connectors = openConnectors({
    settings,
    cloudAccess,
    clock: systemClock,
    computer: { home: homedir(), platform: process.platform, environment: process.env },
    packagesRoot: userDataPath('mcp-packages'),
    // Wrapped in a function, so Electron is asked for the path only when it is used.
    musicFolder: () => app.getPath('music'),
    appVersion: app.getVersion(),
    connect: connectToolServer,
    clientId: buildValue('connectorClientId'),
    authorize: authorizeMcpServerWithStorage,
    openExternal: address => shell.openExternal(address),
  })
  // The quit gets both functions bare; neither relies on "this".
  return {
    connectors,
    atQuit: { close: [connectors.closeConnectorsForQuit], reopen: [connectors.reopenConnectorsAfterFailedQuit] },
  }
}
