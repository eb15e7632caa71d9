/*
 * Reads and stores the settings, then brings into effect those that the update names.
 */
import { nativeTheme } from 'electron'
import type { Handlers } from '../../bridge/request.ts'
import type { settingsRequests } from '../../bridge/requests/settings.ts'
import type { Services } from './handlers.ts'

export const settingsHandlers = ({ settings, recovery, live, applyLoginItem, applyRuntimeDebugLog }: Services) =>
  ({
    getSettings: settings.getSettings,

    updateSettings(update) {
      recovery.assertRecoveryIdle()
      const { useRealLettaHome } = update
      // Comes before the update is stored, so a refusal drops it whole. The value already in force
      // passes.
      if (useRealLettaHome !== undefined && useRealLettaHome !== settings.getSettings().useRealLettaHome) {
        throw new Error(
          "The runtime's home is moved by its own switch, which makes a safety copy first. Nothing was changed.",
        )
      }
      const { connectionChanged } = settings.updateSettings(update)
      if (update.startAtLogin !== undefined) applyLoginItem()
      // Read back from the settings, so this must follow the update.
      if (update.theme) nativeTheme.themeSource = settings.getThemePreference()
      if (update.runtimeDebugLog !== undefined) applyRuntimeDebugLog()
      if (update.reachableComputer !== undefined || update.computerName !== undefined) {
        // Not awaited: the reply doesn't wait for it.
        void live.connection.computerAccess.applyComputerAccess()
      }
      // The debug log reconnects even if `connectionChanged` is false.
      if (connectionChanged || update.runtimeDebugLog !== undefined) void live.connection.reconnect()
      return settings.getSettings()
    },
  }) satisfies Handlers<typeof settingsRequests, 'setUseRealLettaHome'>
