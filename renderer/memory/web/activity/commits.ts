// What is said about a memory's commits.
import type { MemoryCommit } from '../../../../bridge/requests/memory.ts'
import { withoutDreamPrefix } from '../../../../ground/marks/dream-commit.ts'
import { ago } from '../../../ui/relative-time.ts'

/**
 * A message with nothing after its prefix gives an empty text, hence the fallback.
 */
export const dreamSummary = ({ message }: MemoryCommit) => withoutDreamPrefix(message) || 'A dream'

/**
 * Sorts a copy, so the caller's array keeps its order; equal timestamps stay as they came.
 */
export const newestFirst = (commits: MemoryCommit[]) => commits.toSorted((a, b) => b.timestamp - a.timestamp)

/**
 * Without an author the separator goes too.
 */
export const whenAndWho = ({ timestamp, author }: MemoryCommit) => ago(timestamp) + (author ? ` · ${author}` : '')
