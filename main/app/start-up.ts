// Starts the application, step by step.
import { app, dialog, Menu, nativeTheme, powerMonitor } from 'electron'
import { followComputersZone } from '../../ground/computers-zone.ts'
import { sendReminderNote } from '../chat/reminder-notes.ts'
import { describeStorageFailure } from '../intentions/store/storage-error.ts'
import { createHandlers } from '../requests/handlers/index.ts'
import { registerIpc } from '../requests/serve.ts'
import { systemClock } from '../system/clock.ts'
import { every } from '../system/every.ts'
import { haveProgramsTrustSystemCertificates, trustSystemCertificates } from '../system/system-certificates.ts'
import { temporaryFolders } from '../system/temporary-folders.ts'
import { userDataPath } from '../system/user-data.ts'
import type { Application } from './application.ts'
import { buildMenu, type MenuCommand } from './menu.ts'
import { showNotification } from './notifications.ts'
import { systemSteps } from './system-steps.ts'

/** The window follows a computer that travels by itself, Node doesn't. */
const ZONE_EVERY_MS = 60_000

/** Only settings that can't be read stop the start. The steps run without a pause in between. */
export function startUp(application: Application): void {
  const { settings } = application
  try {
    // Read here just to find out whether it works: the steps read the settings again for
    // themselves.
    settings.getSettings()
  } catch (error) {
    const { message } = error as Error
    console.error(`[tallowmere] the settings could not be read: ${message}`)
    dialog.showErrorBox(
      "Tallowmere can't read its settings",
      `${message}\n\n${settings.settingsPath()}\n\nFix or move that file, then start Tallowmere again. Nothing was changed.`,
    )
    // No step has run yet, so this may leave by app.exit, which skips before-quit and with it the
    // shutdown in QuitGuard. The return keeps the steps below from running.
    app.exit(1)
    return
  }
  // Object.entries keeps the order in which the names were written, except that names which are
  // whole numbers would come first, so a step must not be called "1". The table itself is built
  // outside the try: work that may fail belongs inside a step's function.
  for (const [name, run] of Object.entries(stepsOf(application))) {
    try {
      // Called without its object and without waiting. A method that needs "this" has to be
      // wrapped in an arrow function, and a promise that rejects gets past this catch; if nothing
      // else handles it, it ends at the unhandledRejection listener of installLogFile.
      run()
    } catch (error) {
      console.error(`[tallowmere] start-up went on without a step that failed: ${name}`, error)
    }
  }
}

/** In the order in which they run: a later step may need what an earlier one set up. */
function stepsOf(application: Application) {
  const { settings, lettaSignIn, program, runtime, live, helpers, providerSignIns, window, tray, emit } = application
  // The command is emitted in the callback of window.show, not beside the call, so the window is
  // asked for before the page is told anything.
  const sendMenuCommand = (command: MenuCommand) => window.show(() => emit({ type: 'menu', command }))
  const system = systemSteps(application)

  return {
    notifications: system.nameForNotifications,
    'temporary folders': () => void temporaryFolders.removeLeftovers(userDataPath('temporary-folders')),
    'chat replay': () => application.replayChatIfAsked(process.argv),
    'search for programs': system.findProgramsByPathAlone,
    'certificates for the runtime': haveProgramsTrustSystemCertificates,
    "computer's time zone": () => void every(systemClock, ZONE_EVERY_MS, followComputersZone),
    'calendar reminders': () =>
      application.reminders.startCalendar({
        // This doesn't pass through Notifier, so neither its switch nor its look at the focus
        // holds a reminder back here.
        notify: notice => showNotification(notice, () => window.show()),
        sendToAgent: (agentId, text) => sendReminderNote(application.road, agentId, text),
      }),
    'checks after sleep': () =>
      powerMonitor.on('resume', () => {
        // The timer above may have up to a minute to go, so the zone is brought up to date before
        // the reminders are checked.
        followComputersZone()
        void application.reminders.checkRemindersNow()
        lettaSignIn.checkLettaSignInAfterWake()
      }),
    'expired sign-in': () =>
      lettaSignIn.onLettaSignInExpired(reason => {
        console.warn(`[tallowmere] ${reason}`)
        // The credential goes before the settings are read for the event, so the page hears of the
        // state without it. After that the connection is failed for the cloud backend alone; with
        // another backend it is left as it is.
        settings.keepLettaCredential(null)
        emit({ type: 'settings.updated', settings: settings.getSettings() })
        if (settings.getConnectionConfig().backend === 'cloud') void live.connection.failConnection(reason)
      }),
    "login shell's PATH": system.takeLoginShellsPath,
    "an update's leftovers": system.tidyUpAfterUpdate,
    "runtime's home": () => program.setUseRealLettaHome(settings.getSettings().useRealLettaHome),
    'mods switch': () => program.setModsOff(settings.getSettings().modsOff),
    "runtime's detailed log": application.applyRuntimeDebugLog,
    theme: () => {
      // Set ahead of the window step, so that the window is made with the chosen theme.
      nativeTheme.themeSource = settings.getThemePreference()
    },
    menu: () => Menu.setApplicationMenu(buildMenu(sendMenuCommand)),
    // Registered ahead of the window step, because the page may send requests as soon as it loads.
    requests: () =>
      registerIpc(createHandlers(application), {
        withRecoveryMutation: run => application.recovery.withRecoveryMutation(run),
        describeStorageFailure,
      }),
    "runtime's output": () =>
      runtime.runtimeLog(({ level, line }) => console[level === 'error' ? 'error' : 'log'](`[letta] ${line}`)),
    // The steps for PATH, the runtime's home, the mods switch and the detailed log stand above
    // this one, and so does the listener for the runtime's output. Moved below it, they might come
    // too late for the runtime.
    connection: () => live.connection.initRuntime(),
    "this computer's status": () =>
      application.computerListener.onComputerStatus(status => emit({ type: 'computer.status', status })),
    'state of the channel service': () =>
      application.channels.onChannelServiceStatus(status => emit({ type: 'channels.service', status })),
    'login item': application.applyLoginItem,
    'first bot': () =>
      application.channels.setOnChannelsUsed(() =>
        emit({ type: 'settings.updated', settings: settings.getSettings() }),
      ),
    updates: () => application.updates.initUpdater(),
    recovery: application.initRecovery,
    backups: () => application.initBackups(emit),
    'progress of a recovery': () => application.configureRecoveryEvents(emit),
    'follow-ups': () => {
      application.startIntentionsRuntime(application)
      app.on('will-quit', () => application.intentions.stopIntentions())
    },
    'helpers of companions': () =>
      helpers.initHelperFeed(userDataPath('helpers.json'), (conversationId, helpers) =>
        emit({ type: 'helpers.changed', conversationId, helpers }),
      ),
    'changes of memory': () =>
      live.control.onControlPush(({ affected_paths: paths }) =>
        emit({ type: 'memory.updated', paths: Array.isArray(paths) ? paths : [] }),
      ),
    'sign-ins to providers': () => providerSignIns.initProviderSignIn(emit),
    'image setup': () => application.imageSetup.initImageSetup(emit),
    // createWindow deals with its own failure, so the catch in startUp doesn't see it and the
    // steps after this one still run.
    window: () => createWindow(application),
    tray: () =>
      tray.create({
        open: () => window.show(),
        newChat: () => sendMenuCommand('new-chat'),
        // app.quit raises before-quit, where QuitGuard holds the quit back until its shutdown is
        // done.
        quit: () => app.quit(),
      }),
    // The window comes first: this takes its time.
    certificates: trustSystemCertificates,
    'certificates for git': system.haveGitTrustCertificates,
    'activation of the application': () => app.on('activate', () => window.exists || createWindow(application)),
  }
}

/** Without window or tray nobody could reach the application, and it would keep every later start away. */
function createWindow({ window }: Application): void {
  try {
    window.create()
  } catch (error) {
    console.error('[tallowmere] the window could not be made', error)
    dialog.showErrorBox("Tallowmere can't open its window", (error as Error).message)
    // Unlike unreadable settings, this comes after steps that have set things going. So it leaves
    // by app.quit, which lets QuitGuard shut them down, and not by app.exit.
    app.quit()
  }
}
