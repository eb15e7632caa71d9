/*
 * Builds the application's menu and the menu for a right click on text, both from Electron
 * templates. Items with a role are carried out by Electron itself, while New Chat and Settings
 * reach the page as a MenuCommand through send. Setting the finished menu or popping it up is left
 * to the caller.
 */
import { app, type ContextMenuParams, Menu, type MenuItemConstructorOptions, type WebContents } from 'electron'

/** What menu and tray can ask of the page. */
export type MenuCommand = 'new-chat' | 'settings'

const separator: MenuItemConstructorOptions = { type: 'separator' }

export function buildMenu(send: (command: MenuCommand) => void, platform = process.platform): Menu {
  const isMac = platform === 'darwin'
  const settings = { label: 'Settings...', accelerator: 'CmdOrCtrl+,', click: () => send('settings') }
  const newChat = { label: 'New Chat', accelerator: 'CmdOrCtrl+N', click: () => send('new-chat') }
  // macOS gives the first menu to the application, so Settings and Quit are in this one there, and
  // in File elsewhere.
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

/** What a right click offers for text; Electron has no menu of its own there. Null where nothing is selected. */
export function textMenu(contents: Pick<WebContents, 'replaceMisspelling'>, clicked: ContextMenuParams): Menu | null {
  const { isEditable, selectionText, editFlags, dictionarySuggestions } = clicked
  // Blank text counts as nothing selected. An editable field gets a menu even without a selection,
  // since there may be something to paste.
  if (!isEditable) return selectionText.trim() ? Menu.buildFromTemplate([{ role: 'copy' }]) : null
  const corrections = dictionarySuggestions.map(word => ({
    label: word,
    click: () => contents.replaceMisspelling(word),
  }))
  // Without suggestions the separator goes too, or the menu would begin with one.
  return Menu.buildFromTemplate([
    ...corrections,
    ...(corrections.length > 0 ? [separator] : []),
    { role: 'cut', enabled: editFlags.canCut },
    { role: 'copy', enabled: editFlags.canCopy },
    { role: 'paste', enabled: editFlags.canPaste },
    separator,
    { role: 'selectAll' },
  ])
}
