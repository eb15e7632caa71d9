import { app, Menu, type MenuItemConstructorOptions } from 'electron'

/** What menu and tray can ask of the page. */
export type MenuCommand = 'new-chat' | 'settings'

export function buildMenu(send: (command: MenuCommand) => void, platform = process.platform): Menu {
  const isMac = platform === 'darwin'
  const separator: MenuItemConstructorOptions = { type: 'separator' }
  const settings = { label: 'Settings...', accelerator: 'CmdOrCtrl+,', click: () => send('settings') }
  const newChat = { label: 'New Chat', accelerator: 'CmdOrCtrl+N', click: () => send('new-chat') }
  const application: MenuItemConstructorOptions = {
    label: app.getName(),
    submenu: [
      { role: 'about' },
      separator,
      settings,
      separator,
      { role: 'hide' },
      { role: 'hideOthers' },
      { role: 'unhide' },
      separator,
      { role: 'quit' },
    ],
  }
  return Menu.buildFromTemplate([
    ...(isMac ? [application] : []),
    {
      label: 'File',
      submenu: isMac ? [newChat, separator, { role: 'close' }] : [newChat, settings, separator, { role: 'quit' }],
    },
    { role: 'editMenu' },
    { role: 'viewMenu' },
    { role: 'windowMenu' },
  ])
}
