// Asks with the system's own dialogs, on the window that the person uses.
import { BrowserWindow, dialog, type OpenDialogOptions, type SaveDialogOptions } from 'electron'

const usedWindow = () => BrowserWindow.getFocusedWindow() ?? BrowserWindow.getAllWindows()[0]

/** Nothing when the person cancelled it. */
export async function chooseFiles(options: OpenDialogOptions): Promise<string[]> {
  const window = usedWindow()
  const { canceled, filePaths } = await (window
    ? dialog.showOpenDialog(window, options)
    : dialog.showOpenDialog(options))
  return canceled ? [] : filePaths
}

/** Where something new is saved, or null when the person cancelled it. */
export async function chooseNewFile(options: SaveDialogOptions): Promise<string | null> {
  const window = usedWindow()
  const { canceled, filePath } = await (window
    ? dialog.showSaveDialog(window, options)
    : dialog.showSaveDialog(options))
  return canceled || !filePath ? null : filePath
}
