import { resolve } from 'node:path'
import { app, shell } from 'electron'
import { LETTA_OAUTH_SCHEME } from './letta-oauth.ts'
import type { SignInBrowser } from './letta-sign-in.ts'

export const signInBrowser: SignInBrowser = {
  open: url => shell.openExternal(url),

  receiveCallbacks() {
    // From a folder of the source, the system must start Electron with that folder.
    const start: [string?, string[]?] = app.isPackaged ? [] : [process.execPath, [resolve(app.getAppPath())]]
    app.setAsDefaultProtocolClient(LETTA_OAUTH_SCHEME, ...start)
    return () => app.removeAsDefaultProtocolClient(LETTA_OAUTH_SCHEME, ...start)
  },
}
