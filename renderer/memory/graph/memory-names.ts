// What the files and categories of a memory are called on screen.
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { directoryOf, fileName } from '../files/memory-paths.ts'
import type { MemoryNode } from './memory-web-graph.ts'

/** The width of an average letter, as a share of the font's size. */
const LETTER_WIDTH = 0.62

const withoutEnding = (name: string) => name.replace(/\.md$/i, '')

export const categoryName = (group: string) => group || 'Other memory'

export const isSkill = ({ id, kind }: Pick<MemoryNode, 'id' | 'kind'>) =>
  kind === 'skill' || /^(?:system\/)?skills\//.test(id)

export const contextOf = (isCore: boolean) => (isCore ? 'Always in context' : 'Retrieved when needed')

export const contextLabel = (node: MemoryNode) => contextOf(node.kind === 'core') + (isSkill(node) ? ' · Skill' : '')

export function memoryTitle({ path, content }: MemoryFile): string {
  const heading = /^#[^\S\n](.*)/m.exec(content)?.[1]?.trim()
  if (heading) return heading
  return withoutEnding(fileName(path))
    .replace(/[-_]+/g, ' ')
    .replace(/^./u, first => first.toUpperCase())
}

/** A name that fits into so many pixels. */
export function memoryLabel({ id, label, title }: MemoryNode, availablePixels: number, fontPixels = 12): string {
  const skillFolder = /^SKILL\.md$/i.test(label) && fileName(directoryOf(id))
  const letters = [...(title || skillFolder || withoutEnding(label))]
  const capacity = Math.max(1, Math.floor(availablePixels / (fontPixels * LETTER_WIDTH)))
  return letters.length <= capacity ? letters.join('') : `${letters.slice(0, capacity - 1).join('')}…`
}
