import type { ChatRuntime } from '../live/chat-runtime.ts'
import { Execution } from './execution.ts'

export function createExecution({ live }: { live: ChatRuntime }) {
  return { execution: new Execution(live) }
}
