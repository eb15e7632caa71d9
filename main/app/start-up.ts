// The one place that knows everybody: makes each part of the application, hands it what it needs, and starts all in order.
import { dirname, join } from 'node:path'
import { app, dialog, Menu, nativeTheme, powerMonitor, safeStorage, type Tray } from 'electron'
import type { AppEvent } from '../../bridge/events.ts'
import { ChatPreferences } from '../chat/chat-preferences.ts'
import { Conversations } from '../chat/conversations.ts'
import type { MessageRoad } from '../chat/message-road.ts'
import { stopBeforeRemoval } from '../chat/stop-turn.ts'
import { Commands } from '../commands/commands.ts'
import { ModImports } from '../commands/mod-import.ts'
import { Companions } from '../companions/companions.ts'
import { Execution } from '../execution/execution.ts'
import { ChatRuntime } from '../live/chat-runtime.ts'
import { HelperFeed } from '../live/helper-feed.ts'
import { shutdownForQuit } from '../live/shutdown.ts'
import { MemoryFiles } from '../memory/memory-files.ts'
import { createProviders } from '../providers/create-providers.ts'
import { MutationGate } from '../recovery/mutation-gate.ts'
import { RecoveryFences } from '../recovery/recovery-fences.ts'
import { createHandlers } from '../requests/handlers.ts'
import { broadcast, registerIpc } from '../requests/serve.ts'
import { LettaProgram } from '../runtime/letta-program.ts'
import { runtimeFolder } from '../runtime/runtime-folder.ts'
import { RuntimeManager } from '../runtime/runtime-manager.ts'
import { LettaSignIn } from '../settings/letta-sign-in.ts'
import { openSettings } from '../settings/settings-store.ts'
import { signInBrowser } from '../settings/sign-in-browser.ts'
import { systemClock } from '../system/clock.ts'
import { userDataPath } from '../system/user-data.ts'
import { LooksFolder } from '../tools/looks.ts'
import { removeInstallerLeftovers } from './installer-leftovers.ts'
import type { LogFile } from './log-file.ts'
import { applyLoginItem } from './login-item.ts'
import { buildMenu, type MenuCommand } from './menu.ts'
import { type EventOptions, Notifier } from './notifications.ts'
import { QuitGuard } from './quit.ts'
import { inheritShellPath } from './shell-path.ts'
import { createTray, showTrayHint } from './tray.ts'
import { createSelfUpdate } from './update/create-self-update.ts'
import { MainWindow } from './window.ts'

const isMac = process.platform === 'darwin'
const isWindows = process.platform === 'win32'
const LEFTOVERS_DELAY_MS = 30_000

/** Everything is made here, and nothing runs before `startUp`. */
export function createApplication(log: LogFile) {
  const installedAt = {
    packaged: app.isPackaged,
    resources: process.resourcesPath,
    appPath: app.getAppPath(),
    mainFolder: import.meta.dirname,
  }
  const settings = openSettings({ folder: userDataPath(), protectedStorage: safeStorage })
  const lettaSignIn = new LettaSignIn({ settings, browser: signInBrowser })
  const program = new LettaProgram({ ...installedAt, userData: userDataPath(), pins: __RUNTIME_PINS__ })
  const runtime = new RuntimeManager({ program })
  const recovery = new MutationGate()

  const quit = new QuitGuard(shutdown)
  let tray: Tray | undefined
  const window = new MainWindow({
    staysInTray: () => !isMac && !quit.quitting && settings.getSettings().closeToTray,
    onHidden: () => {
      if (settings.takeTrayHint() && tray) showTrayHint(tray)
    },
  })
  const notifier = new Notifier({
    enabled: () => settings.getSettings().notifications,
    focused: () => window.isFocused(),
    showWindow: whenReady => window.show(whenReady),
    emit: broadcast,
    agentId: chatId => live.agentIdFor(chatId),
    agentName: chatId => live.agentNameFor(chatId),
    lastReply: chatId => live.lastReplyFor(chatId),
    icon: chatId => looks.avatarFileFor(live.agentIdFor(chatId) ?? '') ?? undefined,
  })
  const helpers = new HelperFeed()
  const live = new ChatRuntime({ settings, lettaSignIn, runtime, emit, helpers })
  const { providers, models, providerSignIns } = createProviders(live, program, () => lettaSignIn.cloudAuth())
  const road: MessageRoad = {
    live,
    execution: new Execution(live),
    fences: new RecoveryFences(userDataPath('recovery-fences.json')),
    forgetListings: () => conversations.forgetListings(),
    listModels: () => models.listModels(true),
  }
  const beforeRemoval = { stopBeforeRemoval: (chatId: string) => stopBeforeRemoval(road, chatId) }
  const memory = new MemoryFiles(live.control)
  const looks = new LooksFolder(userDataPath('looks'))
  const companions = new Companions(live, {
    runtimeHome: () => program.effectiveRuntimeHome(),
    listModels: () => models.listModels(),
    writeMemoryFile: (...file) => memory.writeMemoryFile(...file),
    ...beforeRemoval,
  })
  const conversations = new Conversations(live, beforeRemoval)
  const chatPreferences = new ChatPreferences(userDataPath('chat-preferences.json'), settings)

  /** The road of every event: to the page, then to the desktop for a person who looks elsewhere. */
  function emit(event: AppEvent, options?: EventOptions): void {
    broadcast(event)
    notifier.notifyFor(event, options)
  }

  const sendMenuCommand = (command: MenuCommand) => window.show(() => emit({ type: 'menu', command }))

  function applyRuntimeDebugLog(): void {
    const { runtimeDebugLog } = settings.getSettings()
    program.setRuntimeDebugLog(runtimeDebugLog ? join(app.getPath('logs'), 'letta-runtime-debug.log') : null)
  }

  const services = {
    settings,
    lettaSignIn,
    recovery,
    program,
    live,
    providers,
    models,
    providerSignIns,
    road,
    companions,
    memory,
    looks,
    conversations,
    chatPreferences,
    commands: new Commands(road),
    modImports: new ModImports({ live, program }),
    updates: createSelfUpdate(broadcast),
    quit,
    logPath: log.path,
    applyLoginItem: () => applyLoginItem(settings.getSettings().startAtLogin),
    applyRuntimeDebugLog,
  }

  /** In the order in which they run: a later step may need what an earlier one set up. */
  const steps = {
    'checks after sleep': () => powerMonitor.on('resume', () => lettaSignIn.checkLettaSignInAfterWake()),
    'expired sign-in': () =>
      lettaSignIn.onLettaSignInExpired(reason => {
        console.warn(`[tallowmere] ${reason}`)
        settings.keepLettaCredential(null)
        emit({ type: 'settings.updated', settings: settings.getSettings() })
        if (settings.getConnectionConfig().backend === 'cloud') void live.connection.failConnection(reason)
      }),
    "login shell's PATH": () => {
      if (app.isPackaged && !isWindows) inheritShellPath()
    },
    "an update's leftovers": () => {
      if (app.isPackaged && isWindows) systemClock.after(LEFTOVERS_DELAY_MS, removeLeftovers)
    },
    "runtime's home": () => program.setUseRealLettaHome(settings.getSettings().useRealLettaHome),
    'mods switch': () => program.setModsOff(settings.getSettings().modsOff),
    "runtime's detailed log": applyRuntimeDebugLog,
    theme: () => {
      nativeTheme.themeSource = settings.getThemePreference()
    },
    menu: () => Menu.setApplicationMenu(buildMenu(sendMenuCommand)),
    requests: () => registerIpc(createHandlers(services), recovery),
    "runtime's output": () =>
      runtime.runtimeLog(({ level, line }) => console[level === 'error' ? 'error' : 'log'](`[letta] ${line}`)),
    connection: () => live.connection.initRuntime(),
    'login item': services.applyLoginItem,
    updates: () => services.updates.initUpdater(),
    'helpers of companions': () =>
      helpers.initHelperFeed(userDataPath('helpers.json'), (conversationId, helpers) =>
        emit({ type: 'helpers.changed', conversationId, helpers }),
      ),
    'changes of memory': () =>
      live.control.onControlPush(({ affected_paths: paths }) =>
        emit({ type: 'memory.updated', paths: Array.isArray(paths) ? paths : [] }),
      ),
    'sign-ins to providers': () => providerSignIns.initProviderSignIn(broadcast),
    window: createWindow,
    tray: () => {
      if (isMac) return
      tray = createTray({
        open: () => window.show(),
        newChat: () => sendMenuCommand('new-chat'),
        quit: () => app.quit(),
      })
    },
    'activation of the application': () => app.on('activate', () => window.exists || createWindow()),
  }

  async function removeLeftovers(): Promise<void> {
    const ownRuntime = join(runtimeFolder(installedAt), 'letta.js')
    const removed = await removeInstallerLeftovers(dirname(process.execPath), ownRuntime)
    if (removed.length > 0) {
      console.log(`[tallowmere] removed ${removed.length} folder(s) left by an interrupted update`)
    }
  }

  /** Without window or tray nobody could reach the application, and it would keep every later start away. */
  function createWindow(): void {
    try {
      window.create()
    } catch (error) {
      console.error('[tallowmere] the window could not be made', error)
      dialog.showErrorBox("Tallowmere can't open its window", (error as Error).message)
      app.quit()
    }
  }

  /** Ends everything that the application started; fails when something may still run. */
  async function shutdown(limitMs: number): Promise<void> {
    settings.writeHeldSettings()
    const owned = {
      cancel: [() => lettaSignIn.cancelLettaSignIn(), () => providerSignIns.cancelAllProviderSignIns()],
      close: [() => providerSignIns.whenEnded(), () => lettaSignIn.whenRenewed()],
      reopen: [() => providerSignIns.reopen()],
    }
    await shutdownForQuit(live, runtime, owned, limitMs)
  }

  /** Only settings that can't be read stop the start. The steps run without a pause in between. */
  function startUp(): void {
    try {
      settings.getSettings()
    } catch (error) {
      const { message } = error as Error
      console.error(`[tallowmere] the settings could not be read: ${message}`)
      dialog.showErrorBox(
        "Tallowmere can't read its settings",
        `${message}\n\n${settings.settingsPath()}\n\nFix or move that file, then start Tallowmere again. Nothing was changed.`,
      )
      app.exit(1)
      return
    }
    for (const [name, run] of Object.entries(steps)) {
      try {
        run()
      } catch (error) {
        console.error(`[tallowmere] start-up went on without a step that failed: ${name}`, error)
      }
    }
  }

  return { startUp, quit, window, lettaSignIn }
}
