/*
 * Makes the tray, the window and the notifier and ties them to each other. They are given
 * functions instead of values, so settings, chats and the quit are asked about at the moment they
 * matter, and a changed setting needs no new window. The platform decides what closing the window
 * means.
 */
import { app } from 'electron'
import type { Live } from '../live/live.ts'
import { broadcast } from '../requests/serve.ts'
import type { Settings } from '../settings/settings-store.ts'
import type { LooksFolder } from '../tools/looks.ts'
import { applyLoginItem } from './login-item.ts'
import { Notifier } from './notifications.ts'
import type { QuitGuard } from './quit.ts'
import { ApplicationTray } from './tray.ts'
import { MainWindow } from './window.ts'

interface Needs {
  settings: Settings
  live: Live
  looks: LooksFolder
  quit: QuitGuard
}

/** What the person sees of the application on their desktop. */
export function createDesktop({ settings, live, looks, quit }: Needs, platform = process.platform) {
  const tray = new ApplicationTray(platform)
  const window = new MainWindow({
    platform,
    // Once the quit has begun the answer is no, whatever the setting says.
    staysInTray: () => platform !== 'darwin' && !quit.quitting && settings.getSettings().closeToTray,
    onHidden: () => {
      if (settings.takeTrayHint()) tray.showHint()
    },
  })
  // `emit` in `application.ts` reaches this through the finished house, so no event may be sent
  // while rooms are still being made.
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
  return {
    window,
    tray,
    notifier,
    // Reads the setting when called, so a change needs another call.
    applyLoginItem: () => applyLoginItem(settings.getSettings().startAtLogin, platform),
    /** On macOS an application lives on without a window, until it is quit. */
    onLastWindowClosed: () => {
      if (platform !== 'darwin') app.quit()
    },
  }
}
