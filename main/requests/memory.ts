/*
 * Passes the page's requests about a companion's memory on to the memory service. Each handler
 * hands over its arguments unchanged and returns the service's own result, so a failure there
 * reaches the caller as it is.
 */
import type { Handlers } from '../../bridge/request.ts'
import type { memoryRequests } from '../../bridge/requests/memory.ts'
import type { Services } from './services.ts'

/**
 * None of these six has a handler in the object below, and the type check is told so.
 */
type Missing =
  | 'checkMemoryStatus'
  | 'inspectMemoryChanges'
  | 'previewMemorySave'
  | 'applyMemorySave'
  | 'memorySaveOutcome'
  | 'readMemoryCommitDiff'

export const memoryHandlers = ({ memory }: Services) =>
  ({
    listMemory: agentId => memory.listMemory(agentId),
    readMemoryFile: (agentId, path) => memory.readMemoryFile(agentId, path),
    writeMemoryFile: (agentId, path, content, expected) => memory.writeMemoryFile(agentId, path, content, expected),
    deleteMemoryFile: (agentId, path) => memory.deleteMemoryFile(agentId, path),
    listMemoryHistory: (agentId, path) => memory.listMemoryHistory(agentId, path),
    listMemoryActivity: (agentId, limit) => memory.listMemoryActivity(agentId, limit),
    readMemoryFileAt: (agentId, path, commit) => memory.readMemoryFileAt(agentId, path, commit),
  }) satisfies Handlers<typeof memoryRequests, Missing>
