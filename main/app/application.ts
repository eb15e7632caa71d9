// The one place that knows everybody: makes each part of the application and hands it what it needs.
// Nothing runs yet: `start-up.ts` starts them.
import { join } from 'node:path'
import { app, safeStorage } from 'electron'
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
import { broadcast } from '../requests/serve.ts'
import { LettaProgram } from '../runtime/letta-program.ts'
import { RuntimeManager } from '../runtime/runtime-manager.ts'
import { LettaSignIn } from '../settings/letta-sign-in.ts'
import { openSettings } from '../settings/settings-store.ts'
import { signInBrowser } from '../settings/sign-in-browser.ts'
import { userDataPath } from '../system/user-data.ts'
import { LooksFolder } from '../tools/looks.ts'
import { createSelfUpdate } from '../update/create-self-update.ts'
import type { LogFile } from './log-file.ts'
import { applyLoginItem, installedProgram } from './login-item.ts'
import { type EventOptions, Notifier } from './notifications.ts'
import { QuitGuard } from './quit.ts'
import { ApplicationTray } from './tray.ts'
import { MainWindow } from './window.ts'

export type Application = ReturnType<typeof createApplication>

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
  const tray = new ApplicationTray()
  const window = new MainWindow({
    staysInTray: () => process.platform !== 'darwin' && !quit.quitting && settings.getSettings().closeToTray,
    onHidden: () => {
      if (settings.takeTrayHint()) tray.showHint()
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

  function applyRuntimeDebugLog(): void {
    const { runtimeDebugLog } = settings.getSettings()
    program.setRuntimeDebugLog(runtimeDebugLog ? join(app.getPath('logs'), 'letta-runtime-debug.log') : null)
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

  return {
    installedAt,
    logPath: log.path,
    window,
    tray,
    quit,
    emit,
    settings,
    lettaSignIn,
    recovery,
    program,
    runtime,
    live,
    helpers,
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
    updates: createSelfUpdate(broadcast, installedProgram()),
    applyLoginItem: () => applyLoginItem(settings.getSettings().startAtLogin),
    applyRuntimeDebugLog,
  }
}
