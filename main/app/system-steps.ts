// The steps of the start that only some systems have.
import { homedir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { app } from 'electron'
import { runtimeFolder } from '../runtime/runtime-folder.ts'
import { pathEntries } from '../runtime/search-path.ts'
import { systemClock } from '../system/clock.ts'
import { haveGitTrustTheSame } from '../system/system-certificates.ts'
import { userDataPath } from '../system/user-data.ts'
import type { Application } from './application.ts'
import { removeInstallerLeftovers } from './installer-leftovers.ts'
import { inheritShellPath } from './shell-path.ts'

const LEFTOVERS_DELAY_MS = 30_000

export function systemSteps({ installedAt }: Pick<Application, 'installedAt'>, platform = process.platform) {
  const isWindows = platform === 'win32'

  async function removeLeftovers(): Promise<void> {
    const ownRuntime = join(runtimeFolder(installedAt), 'letta.js')
    const removed = await removeInstallerLeftovers(dirname(process.execPath), ownRuntime)
    if (removed.length > 0) {
      console.log(`[tallowmere] removed ${removed.length} folder(s) left by an interrupted update`)
    }
  }

  return {
    /** Windows shows the notifications of programs that it knows: by the installed shortcut's name, else by their path. */
    nameForNotifications() {
      if (isWindows) app.setAppUserModelId(app.isPackaged ? 'tallowmere' : process.execPath)
    },
    /** Windows looks for a program first in the folder that it is to run in, where a `git.exe` may be anybody's. */
    findProgramsByPathAlone() {
      if (isWindows) process.env.NoDefaultCurrentDirectoryInExePath = '1'
    },
    /** Git has a list of its own there, and without the memory no companion on Ruror Oviva could answer. */
    haveGitTrustCertificates() {
      if (isWindows) haveGitTrustTheSame(userDataPath('certificates.pem'))
    },
    takeLoginShellsPath() {
      if (app.isPackaged && !isWindows) inheritShellPath()
      // Where uv and Node are once they are installed, which only programs that start after that are told.
      const later = [join(homedir(), '.local', 'bin'), ...(isWindows ? ['C:\\Program Files\\nodejs'] : [])]
      process.env.PATH = [...pathEntries(process.env), ...later].join(delimiter)
    },
    tidyUpAfterUpdate() {
      if (app.isPackaged && isWindows) systemClock.after(LEFTOVERS_DELAY_MS, removeLeftovers)
    },
  }
}
