/*
 * Serves the application's version, its diagnostics, its log folder and the choice of a folder.
 * The same log path feeds both the diagnostics and the folder that is opened, and choosing a
 * folder gives null when the person cancels.
 */
import { dirname } from 'node:path'
import { app, shell } from 'electron'
import type { Handlers } from '../../../bridge/request.ts'
import type { applicationRequests } from '../../../bridge/requests/application.ts'
import { getDiagnostics } from '../../runtime/diagnostics.ts'
import { chooseFiles } from '../choose-files.ts'
import type { Services } from '../services.ts'

export const applicationHandlers = ({ logPath, program }: Services) =>
  ({
    getAppVersion: () => app.getVersion(),
    getDiagnostics: () => getDiagnostics(program, app.getVersion(), logPath),

    openLogFolder() {
      // Not waited for, so the reply doesn't tell whether the folder opened.
      void openFolder(dirname(logPath))
    },

    async selectDirectory() {
      const [folder] = await chooseFiles({ properties: ['openDirectory', 'createDirectory'] })
      return folder ?? null
    },
  }) satisfies Handlers<typeof applicationRequests>

async function openFolder(path: string): Promise<void> {
  // A failure arrives as text and not as a rejection; empty text means that it opened.
  const problem = await shell.openPath(path)
  if (problem) console.warn(`[tallowmere] couldn't open ${path}: ${problem}`)
}
