/*
 * Builds the runtime's program and the manager that works on it from the place of installation,
 * and ties the debug log to the settings.
 */
import { join } from 'node:path'
import { app } from 'electron'
import type { Settings } from '../settings/settings-store.ts'
import { userDataPath } from '../system/user-data.ts'
import { LettaProgram } from './letta-program.ts'
import type { InstalledAt } from './runtime-folder.ts'
import { RuntimeManager } from './runtime-manager.ts'

export function createRuntime({ installedAt, settings }: { installedAt: InstalledAt; settings: Settings }) {
  const program = new LettaProgram({
    ...installedAt,
    userData: userDataPath(),
    pins: __RUNTIME_PINS__,
    folderOf: kind => app.getPath(kind),
  })
  return {
    program,
    runtime: new RuntimeManager({ program }),
    // Reads the setting at the moment of the call, so a later change takes effect only when this
    // is called again.
    applyRuntimeDebugLog(): void {
      const { runtimeDebugLog } = settings.getSettings()
      program.setRuntimeDebugLog(runtimeDebugLog ? join(app.getPath('logs'), 'letta-runtime-debug.log') : null)
    },
  }
}
