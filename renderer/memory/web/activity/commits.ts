// What is said about a memory's commits.
import type { MemoryCommit } from '../../../../bridge/requests/memory.ts'
import { ago } from '../../../ui/relative-time.ts'

/** A companion's own pass of reflection over its memory. */
const DREAM = /^merge\(reflection\):\s*/i

export const isDream = ({ message }: MemoryCommit) => DREAM.test(message)

export const dreamSummary = ({ message }: MemoryCommit) => message.replace(DREAM, '') || 'A dream'

export const newestFirst = (commits: MemoryCommit[]) => commits.toSorted((a, b) => b.timestamp - a.timestamp)

export const whenAndWho = ({ timestamp, author }: MemoryCommit) => ago(timestamp) + (author ? ` · ${author}` : '')
