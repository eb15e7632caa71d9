import type { MemoryOverview } from '../../../bridge/requests/memory.ts'
import { cutText } from '../../../ground/cut-text.ts'
import { FOLDER } from './files/history-indexes.ts'

/** Room for the heading. */
const EXCERPT = 300

/**
 * For the window, which reads the list at every change: with years of conversations in it, that would hold up everything
 * else for seconds. It asks for the one that a person opens.
 */
export function withExcerpts(overview: MemoryOverview): MemoryOverview {
  const files = overview.files.map(file => {
    const [top, folder = ''] = file.path.split('/')
    const isLong = top === 'history' && FOLDER.test(folder) && file.content.length > EXCERPT
    return isLong ? { ...file, content: cutText(file.content, EXCERPT), excerpt: true as const } : file
  })
  return { ...overview, files }
}
