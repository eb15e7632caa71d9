/*
 * Builds the Companions object by joining the live state to the few functions it needs from the
 * program, the models, the memory and the channels.
 */
import type { Live } from '../live/live.ts'
import type { MemoryFiles } from '../memory/memory-files.ts'
import type { Models } from '../providers/models.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import { type CompanionServices, Companions } from './companions.ts'

interface Needs {
  live: Live
  program: LettaProgram
  models: Models
  memory: MemoryFiles
  /**
   * The function is taken off this object and called on another, so it can't rely on "this" being
   * the channels.
   */
  channels: Pick<CompanionServices, 'stopBotsForAgent'>
  stopBeforeRemoval(chatId: string): Promise<void>
}

export function createCompanions({ live, program, models, memory, channels, stopBeforeRemoval }: Needs) {
  const companions = new Companions(live, {
    runtimeHome: () => program.effectiveRuntimeHome(),
    listModels: () => models.listModels(),
    writeMemoryFile: (...file) => memory.writeMemoryFile(...file),
    stopBeforeRemoval,
    stopBotsForAgent: channels.stopBotsForAgent,
  })
  return { companions }
}
