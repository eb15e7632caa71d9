import { BrowserWindow, dialog, type OpenDialogOptions } from 'electron'

/** Asks with the system's own dialog, on the window that the person uses; nothing when they cancelled it. */
export async function chooseFiles(options: OpenDialogOptions): Promise<string[]> {
  const window = BrowserWindow.getFocusedWindow() ?? BrowserWindow.getAllWindows()[0]
  const { canceled, filePaths } = await (window
    ? dialog.showOpenDialog(window, options)
    : dialog.showOpenDialog(options))
  return canceled ? [] : filePaths
}
