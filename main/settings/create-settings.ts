/*
 * Opens the settings store on the user data folder with Electron's `safeStorage` as keychain,
 * gives that one store to the Letta sign-in, and hands back both with the callbacks for quitting,
 * none run here.
 */
import { safeStorage } from 'electron'
import { userDataPath } from '../system/user-data.ts'
import { openSettings } from './settings-store.ts'
import { LettaSignIn } from './sign-in/letta-sign-in.ts'
import { signInBrowser } from './sign-in/sign-in-browser.ts'

export function createSettings() {
  const settings = openSettings({ folder: userDataPath(), protectedStorage: safeStorage })
  const lettaSignIn = new LettaSignIn({ settings, browser: signInBrowser })
  return {
    settings,
    lettaSignIn,
    cloudAccess: () => lettaSignIn.cloudAuth(),
    atQuit: {
      cancel: [() => settings.writeHeldSettings(), () => lettaSignIn.cancelLettaSignIn()],
      close: [() => lettaSignIn.whenRenewed()],
    },
  }
}
