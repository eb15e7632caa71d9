/*
 * Serves a companion's memory: its files, their history, and the reviewed saving of changes. Reads
 * and writes of files go to the memory service, and the steps of a save, which share a token, go
 * to memoryReview. Overviews get their excerpts here, on the way to the window, so the services
 * needn't make them.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { MemoryOverview, memoryRequests } from '../../../bridge/requests/memory.ts'
import { withExcerpts } from '../../memory/history-import/with-excerpts.ts'
import type { Services } from '../services.ts'

/**
 * An answer without an overview goes on as the same object. With one, the answer is copied and its
 * other fields stay as they were.
 */
const forWindow = <Answer extends { overview?: MemoryOverview }>(answer: Answer): Answer =>
  answer.overview ? { ...answer, overview: withExcerpts(answer.overview) } : answer

export const memoryHandlers = ({ memory, memoryReview, checkMemoryStatus, readMemoryCommitDiff }: Services) =>
  ({
    listMemory: async agentId => withExcerpts(await memory.listMemory(agentId)),
    async countMemory(agentId) {
      // Lists the files as listMemory does but sends just their number, so no excerpts are made.
      const { enabled, files } = await memory.listMemory(agentId)
      return { enabled, files: files.length }
    },
    readMemoryFile: (agentId, path) => memory.readMemoryFile(agentId, path),
    writeMemoryFile: (agentId, path, content, expected) => memory.writeMemoryFile(agentId, path, content, expected),
    deleteMemoryFile: (agentId, path) => memory.deleteMemoryFile(agentId, path),
    checkMemoryStatus: agentId => checkMemoryStatus(agentId).then(forWindow),
    inspectMemoryChanges: agentId => memoryReview.inspectMemoryChanges(agentId),
    previewMemorySave: (agentId, token, paths) => memoryReview.previewMemorySave(agentId, token, paths),
    // Saving can answer with a fresh overview, which needs excerpts like that of the status check.
    applyMemorySave: (agentId, token) => memoryReview.applyMemorySave(agentId, token).then(forWindow),
    memorySaveOutcome: (agentId, token) => memoryReview.memorySaveOutcome(agentId, token),
    listMemoryHistory: (agentId, path) => memory.listMemoryHistory(agentId, path),
    listMemoryActivity: (agentId, limit) => memory.listMemoryActivity(agentId, limit),
    readMemoryFileAt: (agentId, path, commit) => memory.readMemoryFileAt(agentId, path, commit),
    readMemoryCommitDiff,
  }) satisfies Handlers<typeof memoryRequests>
