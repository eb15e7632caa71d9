import type { ChatRuntime } from '../live/chat-runtime.ts'
import { MemoryFiles } from './memory-files.ts'

export function createMemory({ live }: { live: ChatRuntime }) {
  return { memory: new MemoryFiles(live.control) }
}
