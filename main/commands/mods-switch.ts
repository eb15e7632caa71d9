// Mods can be switched off for the runtime that this application starts.
import type { ModsOffState } from '../../bridge/requests/mods.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import type { Settings } from '../settings/settings-store.ts'

export function modsOffState(program: LettaProgram, needsRestart = false): ModsOffState {
  const variable = program.externalModsDisable()
  if (variable) return { active: true, reason: 'environment', variable, needsRestart: false }
  const active = program.modsOffSetting()
  return { active, reason: active ? 'setting' : null, variable: null, needsRestart }
}

/** Counts from the runtime's next start on. */
export function setModsOffSetting(settings: Settings, program: LettaProgram, off: boolean): ModsOffState {
  const before = program.modsOffSetting()
  settings.updateSettings({ modsOff: off })
  program.setModsOff(off)
  return modsOffState(program, before !== off)
}
