// Puts the parts of the backups together. `create-backups.ts` gives it the application's own rooms, a test others.
import type { AppEvent } from '../../bridge/events.ts'
import { listAgents } from '../companions/list-agents.ts'
import { runtimeVersion } from '../runtime/diagnostics.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import type { RuntimeManager } from '../runtime/runtime-manager.ts'
import { connectionCheck } from './connection-check/connection-check.ts'
import { connectionIdentity } from './connection-identity.ts'
import { BackupFolder } from './folder/backup-folder.ts'
import { BackupKeyRing } from './folder/backup-keys.ts'
import { BackupRuns } from './runs/backup-runs.ts'
import { DailyBackups } from './runs/daily-backups.ts'
import type { RunServices } from './runs/run-backup.ts'
import { BackupSources } from './sources/backup-sources.ts'
import { LocalRecovery } from './sources/local-recovery.ts'

/**
 * What `backupService` makes itself for the runs, and so doesn't ask of its caller.
 */
type MadeHere = 'settings' | 'sources' | 'identity' | 'openStore' | 'runtimeVersion'

export interface BackupNeeds extends Omit<RunServices, MadeHere> {
  program: LettaProgram
  runtime: RuntimeManager
  keyRingPath: string
  usesFolder?: string
}

/**
 * Sources, folder and identity are made once and shared by the runs, the daily backups and the
 * connection check, so all of them work with the same objects.
 */
export function backupService(needs: BackupNeeds) {
  const { live, program } = needs
  const { settings, clock } = live
  const identity = connectionIdentity(settings, program)
  const sources = new BackupSources(live, needs.cloudAccess)
  const folder = new BackupFolder(settings, new BackupKeyRing(needs.keyRingPath, settings), needs.usesFolder)
  /** It stays the same as long as the application runs, and reading it proves the whole program. */
  let version: string | null = null
  // `needs` is spread first, so that the parts made here win over anything of the same name in it.
  const runs = new BackupRuns({
    ...needs,
    settings,
    sources,
    identity,
    openStore: () => folder.openStore(),
    // Read at the first call only, not at the start. If that reading throws, `version` is still
    // null and the next call tries again.
    runtimeVersion: () => (version ??= runtimeVersion(program)),
  })
  const daily = new DailyBackups({
    ...{ settings, clock, runs, backupFolder: folder },
    // Asked anew at each call, since a companion may start or finish work between two checks.
    isAtWork: agentId => live.running.isAtWork(agentId),
    listAgents: () => listAgents(live),
  })
  const check = connectionCheck(settings, sources, identity)
  return {
    backupFolder: folder,
    backupRuns: runs,
    backupSources: sources,
    connectionCheck: check,
    connectionIdentity: identity,
    localRecovery: new LocalRecovery(live, needs.runtime),
    initBackups(send: (event: AppEvent) => void): void {
      // Set before the daily runs start, so that the first of them already has somewhere to send
      // its events.
      runs.send = send
      daily.startDailyRuns()
    },
    atQuit: {
      cancel: [() => runs.cancelForQuit(), () => void check.cancelCaptureDiagnostic()],
      close: [() => runs.whenEnded()],
      reopen: [() => runs.reopen()],
    },
  }
}
