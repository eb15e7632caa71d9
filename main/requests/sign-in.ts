/*
 * Signs the person in or out and answers with the settings as they are afterwards.
 */
import type { Handlers } from '../../bridge/request.ts'
import type { signInRequests } from '../../bridge/requests/sign-in.ts'
import type { Services } from './handlers.ts'

export const signInHandlers = ({ settings, lettaSignIn }: Services) =>
  ({
    /** Completes when the person has come back from the browser. */
    async signInWithLetta() {
      await lettaSignIn.signInWithLetta()
      // Reached only if the sign-in succeeded: one that fails leaves the backend as it was.
      settings.updateSettings({ backend: 'cloud' })
      return settings.getSettings()
    },

    cancelLettaSignIn: () => lettaSignIn.cancelLettaSignIn(),

    async signOutOfLetta() {
      await lettaSignIn.signOutOfLetta()
      return settings.getSettings()
    },
  }) satisfies Handlers<typeof signInRequests>
