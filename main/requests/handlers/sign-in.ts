import type { Handlers } from '../../../bridge/request.ts'
import type { signInRequests } from '../../../bridge/requests/sign-in.ts'
import type { Services } from '../services.ts'

export const signInHandlers = ({ settings, lettaSignIn, live, recovery }: Services) =>
  ({
    /** Completes when the person has come back from the browser. */
    async signInWithLetta() {
      recovery.assertRecoveryIdle()
      await lettaSignIn.signInWithLetta(() => recovery.assertRecoveryIdle())
      settings.updateSettings({ backend: 'cloud' })
      void live.connection.reconnect()
      return settings.getSettings()
    },

    cancelLettaSignIn: () => lettaSignIn.cancelLettaSignIn(),

    async signOutOfLetta() {
      await lettaSignIn.signOutOfLetta(async () => {
        const { backend, lettaSignedIn } = settings.getConnectionConfig()
        if (backend !== 'cloud' || lettaSignedIn) return
        void live.connection.reconnect()
        // While it stops, the runtime still notes in the account which answers it cuts off.
        await live.connection.whenRuntimeStopped()
      })
      return settings.getSettings()
    },
  }) satisfies Handlers<typeof signInRequests>
