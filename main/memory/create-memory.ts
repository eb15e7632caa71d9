import type { ChatRuntime } from '../live/chat-runtime.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import { MemoryFiles } from './memory-files.ts'
import { localMemoryDir } from './memory-folder.ts'

export function createMemory({ live, program }: { live: ChatRuntime; program: LettaProgram }) {
  return {
    memory: new MemoryFiles(live.control),
    localMemoryDir: (agentId: string) => localMemoryDir(agentId, program.effectiveRuntimeHome()),
  }
}
