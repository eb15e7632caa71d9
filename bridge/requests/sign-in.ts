/*
 * Declares signing in, cancelling that and signing out, all without arguments.
 */
import type { SettingsView } from '../records/settings.ts'
import { request } from '../request.ts'

export const signInRequests = {
  signInWithLetta: request<SettingsView>().with(),
  cancelLettaSignIn: request().with(),
  signOutOfLetta: request<SettingsView>().with(),
}
