/*
 * Gathers versions, platform, folders and the end of the log into one report, and still gives it
 * when the log or the runtime's version can't be found.
 */
import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { DiagnosticsReport } from '../../bridge/requests/application.ts'
import type { LettaProgram } from './letta-program.ts'

const LOG_LINES = 200

/** What a person can copy into the report of a problem. */
export function getDiagnostics(program: LettaProgram, appVersion: string, logPath: string): DiagnosticsReport {
  const { sandbox } = program.resolveRuntimeHome()
  const home = program.effectiveRuntimeHome()
  return {
    appVersion,
    shellVersion: process.versions.electron ?? '',
    runtimeVersion: runtimeVersion(program),
    platform: `${process.platform} ${process.arch}`,
    logPath,
    logTail: existsSync(logPath) ? lastLines(readFileSync(logPath, 'utf8')) : '',
    lettaHome: sandbox ? home : `${join(home, '.letta')} (your own)`,
    sandbox,
  }
}

/**
 * A final line break leaves an empty last entry that counts too, so such a log shows 199 lines of
 * text.
 */
const lastLines = (text: string) => text.split(/\r?\n/).slice(-LOG_LINES).join('\n')

export function runtimeVersion(program: LettaProgram): string | null {
  try {
    const { version } = JSON.parse(readFileSync(join(dirname(program.resolveLettaCli()), 'package.json'), 'utf8'))
    return version ?? null
  } catch {
    // An unresolved program, an absent package.json and broken JSON all end here.
    return null
  }
}
