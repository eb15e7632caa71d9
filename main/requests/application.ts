/*
 * Serves the requests that concern the application itself: its version, its log folder and the
 * choice of a folder. The dialog's answer is narrowed to one path or null, and opening the log
 * folder runs on its own without holding up the reply.
 */
import { dirname } from 'node:path'
import { app, BrowserWindow, dialog, type OpenDialogOptions, shell } from 'electron'
import type { Handlers } from '../../bridge/request.ts'
import type { applicationRequests } from '../../bridge/requests/application.ts'
import type { Services } from './handlers.ts'

export const applicationHandlers = ({ logPath }: Services) =>
  ({
    getAppVersion: () => app.getVersion(),

    openLogFolder() {
      void openFolder(dirname(logPath))
    },

    async selectDirectory() {
      const [folder] = await chooseFiles({ properties: ['openDirectory', 'createDirectory'] })
      return folder ?? null
    },
  }) satisfies Handlers<typeof applicationRequests, 'getDiagnostics'>

async function openFolder(path: string): Promise<void> {
  // Electron's openPath doesn't reject when opening fails; it resolves to a message, which is
  // empty on success. Without this check a failure would pass unseen.
  const problem = await shell.openPath(path)
  if (problem) console.warn(`[tallowmere] couldn't open ${path}: ${problem}`)
}

/** Asks with the system's own dialog, on the window that the person uses; nothing when it was cancelled. */
async function chooseFiles(options: OpenDialogOptions): Promise<string[]> {
  // With no window focused the first open one is taken, and with none at all the dialog opens
  // without a parent.
  const window = BrowserWindow.getFocusedWindow() ?? BrowserWindow.getAllWindows()[0]
  const { canceled, filePaths } = await (window
    ? dialog.showOpenDialog(window, options)
    : dialog.showOpenDialog(options))
  return canceled ? [] : filePaths
}
