/*
 * Serves reading and changing the settings. A change runs its checks first, then stores, then
 * applies the effects, so a refused request leaves the settings as they were. The runtime's home
 * has a request of its own because a copy comes before that move. Reconnects are started without
 * waiting, so the answer can arrive before the runtime is back.
 */
import { isDeepStrictEqual } from 'node:util'
import { nativeTheme } from 'electron'
import type { Handlers } from '../../../bridge/request.ts'
import type { SettingsUpdate, settingsRequests } from '../../../bridge/requests/settings.ts'
import { applyPermissionMode } from '../../chat/turn/permission-mode.ts'
import type { Live } from '../../live/live.ts'
import { backupLettaHome } from '../../runtime/letta-home-copy.ts'
import type { Services } from '../services.ts'

export const settingsHandlers = ({
  settings,
  recovery,
  live,
  road,
  program,
  applyLoginItem,
  applyRuntimeDebugLog,
}: Services) =>
  ({
    getSettings: settings.getSettings,

    async updateSettings(update) {
      recovery.assertRecoveryIdle()
      const { useRealLettaHome } = update
      // Repeating the stored value is no move and passes: true is accepted while true is stored.
      if (useRealLettaHome !== undefined && useRealLettaHome !== settings.getSettings().useRealLettaHome) {
        throw new Error(
          "The runtime's home is moved by its own switch, which makes a safety copy first. Nothing was changed.",
        )
      }
      // Has to stay ahead of the write, since it compares the update with what is stored now.
      await refuseDuringReplies(live, update)
      const { connectionChanged } = settings.updateSettings(update)
      // Compared with undefined so that switching off, which is false, is applied too.
      if (update.startAtLogin !== undefined) applyLoginItem()
      if (update.permissionMode) applyPermissionMode(road)
      if (update.theme) nativeTheme.themeSource = settings.getThemePreference()
      if (update.runtimeDebugLog !== undefined) applyRuntimeDebugLog()
      if (update.reachableComputer !== undefined || update.computerName !== undefined) {
        void live.connection.computerAccess.applyComputerAccess()
      }
      // One condition for both causes, so an update that meets both reconnects once.
      if (connectionChanged || update.runtimeDebugLog !== undefined) void live.connection.reconnect()
      return settings.getSettings()
    },

    async setUseRealLettaHome(value) {
      const assertIdle = () => live.running.assertNothingRuns("moving the runtime's home")
      recovery.assertRecoveryIdle()
      await assertIdle()
      // Null means that no copy was made, as when moving out.
      const backup = value ? await backupLettaHome() : null
      // The copy takes its time, and a reply may have begun meanwhile.
      await assertIdle()
      // The reconnect comes last, so that it finds both the settings and the program already
      // switched.
      settings.updateSettings({ useRealLettaHome: value })
      program.setUseRealLettaHome(value)
      void live.connection.reconnect()
      return { backup }
    },
  }) satisfies Handlers<typeof settingsRequests>

/** Some changes would end what companions do now. */
async function refuseDuringReplies(live: Live, update: SettingsUpdate): Promise<void> {
  const { settings } = live
  const current = settings.getSettings()
  const before = settings.getConnectionConfig()
  // Fields left out of the update keep their present values. An executionComputer of null is a
  // given value and isn't replaced.
  const { backend = before.backend, executionComputer = current.executionComputer, runtimeDebugLog } = update
  // An execution computer counts with the cloud backend alone. Leaving the cloud while one is in
  // use therefore gives null, which differs from before and counts as a change.
  const nextComputer = backend === 'cloud' ? executionComputer : null
  // Compared by content, so an equal computer in a new object is no change. Whether companions are
  // at work is asked only after a difference is found.
  if (!isDeepStrictEqual(nextComputer, before.executionComputer) && (await live.running.isAtWork())) {
    throw new Error(
      'Stop or finish active replies and wait for their background helpers before changing the execution computer.',
    )
  }
  // Sending the present value again is allowed during a reply; a real switch is not.
  if (runtimeDebugLog !== undefined && runtimeDebugLog !== current.runtimeDebugLog) {
    await live.running.assertNothingRuns('switching the detailed runtime log')
  }
}
