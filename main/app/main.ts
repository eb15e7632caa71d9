import { app, dialog } from 'electron'
import '../../ground/slow-lines.ts'
import { callbackFromArgv } from '../settings/sign-in/letta-oauth.ts'
import { closeUserData, userDataPath } from '../system/user-data.ts'
import { createApplication } from './application.ts'
import { installLogFile, LogFile } from './log-file.ts'
import { openAgainAfterQuit } from './quit.ts'
import { startUp } from './start-up.ts'

const log = new LogFile(userDataPath('logs', 'tallowmere.log'))
closeUserData()
installLogFile(log)

try {
  if (app.requestSingleInstanceLock()) run()
  else {
    console.warn('[tallowmere] already running; handing over to the existing instance and quitting')
    app.quit()
  }
} catch (error) {
  // The process would live on without a window, and a later start would hand over to it and end.
  console.error('[tallowmere] the application could not be made', error)
  dialog.showErrorBox("Tallowmere can't start", (error as Error).message)
  app.exit(1)
}

function run(): void {
  const application = createApplication(log)
  const { quit, window, lettaSignIn } = application

  app.on('second-instance', (_event, argv) => {
    // This process is about to end, and a window opened now with it. So it starts again after its end.
    if (quit.endsForPerson) return openAgainAfterQuit()
    const callback = callbackFromArgv(argv)
    if (callback) lettaSignIn.deliverLettaCallback(callback)
    application.replayChatIfAsked(argv)
    void window.show()
  })
  app.on('open-url', (event, url) => {
    if (!lettaSignIn.deliverLettaCallback(url)) return
    event.preventDefault()
    void window.show()
  })
  void app.whenReady().then(() => startUp(application))
  app.on('window-all-closed', application.onLastWindowClosed)
  app.on('before-quit', quit.beforeQuit)
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => app.quit())
}
