/*
 * Wires the history imports to the running app. The caller's live state, sign-in and memory
 * folders go in as callbacks, and out come the imports together with the hooks that stop them,
 * wait for them and reopen them around quitting.
 */
import type { Live } from '../../live/live.ts'
import { withoutGitRedirects } from '../../runtime/child-environment.ts'
import type { LettaSignIn } from '../../settings/sign-in/letta-sign-in.ts'
import { userDataPath } from '../../system/user-data.ts'
import { historyCloudAccess } from './cloud/cloud-access.ts'
import { HistoryImports } from './history-imports.ts'

interface Needs {
  live: Live
  lettaSignIn: LettaSignIn
  localMemoryDir(agentId: string): string | null
}

export function createHistoryImport({ live, lettaSignIn, localMemoryDir }: Needs) {
  const { settings, clock, emit } = live
  const historyImports = new HistoryImports({
    clock,
    emit,
    localMemoryDir,
    // Asked anew at each call, so the answer is that of the moment and not of the time when this
    // was built.
    isAtWork: agentId => live.running.isAtWork(agentId),
    gitEnv: () => withoutGitRedirects(),
    cloudAccess: signal => historyCloudAccess({ settings, lettaSignIn, clock }, signal),
    checkpointFolder: userDataPath('history-import-progress'),
  })
  return {
    historyImports,
    atQuit: {
      cancel: [() => historyImports.stop()],
      close: [() => historyImports.whenSettled()],
      reopen: [() => historyImports.reopen()],
    },
  }
}
