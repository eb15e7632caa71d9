import type { Handlers } from '../../../bridge/request.ts'
import type { signInRequests } from '../../../bridge/requests/sign-in.ts'
import type { Services } from '../services.ts'

export const signInHandlers = ({ settings, lettaSignIn, live }: Services) =>
  ({
    /** Completes when the person has come back from the browser. */
    async signInWithLetta() {
      await lettaSignIn.signInWithLetta()
      settings.updateSettings({ backend: 'cloud' })
      void live.connection.reconnect()
      return settings.getSettings()
    },

    cancelLettaSignIn: () => lettaSignIn.cancelLettaSignIn(),

    async signOutOfLetta() {
      const revoked = lettaSignIn.signOutOfLetta()
      // The sign-in is forgotten already. Letta may take long to answer, and nothing more goes out under the old account.
      const { backend, lettaSignedIn } = settings.getConnectionConfig()
      if (backend === 'cloud' && !lettaSignedIn) void live.connection.reconnect()
      await revoked
      return settings.getSettings()
    },
  }) satisfies Handlers<typeof signInRequests>
