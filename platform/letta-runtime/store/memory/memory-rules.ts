import { posix } from 'node:path'
import type { MemoryLimits } from '../../../../ground/notes/memory-limits.ts'
import { frontMatter, isIndex } from './memory-files.ts'

// What a memory accepts, so that its files can be found and told apart later. A memory with an index at its root wants a
// name and a description on every note and an index in every folder; an older one only descriptions.

/**
 * `paths`: the files that are already kept; `before`: what the file holds. Gives a sentence for each problem that the change
 * brings: a note that somebody wrote by hand may be longer or deeper, without front matter or in a folder without an index,
 * and can be changed all the same.
 */
export function problemsOfWrite(
  path: string,
  content: string,
  paths: ReadonlySet<string>,
  limits: MemoryLimits,
  before: string | null = null,
): string[] {
  if (!path.endsWith('.md') || isSkill(path)) return []
  const problems: string[] = []
  const isLong = (text: string) => text.length > limits.maxFileCharacters
  if (isLong(content) && !isLong(before ?? '')) {
    problems.push(`${path} has ${content.length} characters; a memory file may have ${limits.maxFileCharacters}.`)
  }
  const folders = foldersOf(path)
  const isNew = before === null
  if (isNew && folders.length > limits.maxDepth) {
    problems.push(`${path} lies ${folders.length} folders deep; memory may have ${limits.maxDepth}.`)
  }
  const front = frontMatter(content)
  const old = frontMatter(before ?? '')
  const lacks = (field: string) => !front?.fields[field] && (isNew || Boolean(old?.fields[field]))
  const rooted = paths.has('MEMORY.md') || path === 'MEMORY.md'
  if (!rooted) {
    if (/^(system|reference)\//.test(path) && lacks('description')) {
      problems.push(`${path} needs a description in its front matter.`)
    }
    return problems
  }
  if (isIndex(path)) {
    if (front && !old) problems.push(`${path} is an index, which has no front matter.`)
  } else {
    if (lacks('name')) problems.push(`${path} needs a name in its front matter.`)
    if (lacks('description')) problems.push(`${path} needs a description in its front matter.`)
  }
  for (const index of isNew ? missingIndexes(path, paths) : [])
    problems.push(`The new folder ${posix.dirname(index)} needs an index of its own first: ${index}.`)
  return problems
}

/** The indexes that the new folders on this file's path still need, the highest first. */
export function missingIndexes(path: string, paths: ReadonlySet<string>): string[] {
  if (!path.endsWith('.md') || isSkill(path) || !paths.has('MEMORY.md')) return []
  const isNew = (folder: string) => ![...paths].some(other => other.startsWith(`${folder}/`))
  return foldersOf(path)
    .filter(isNew)
    .map(folder => `${folder}/MEMORY.md`)
    .filter(index => index !== path)
}

export function problemsOfDelete(path: string, paths: ReadonlySet<string>): string[] {
  if (!isIndex(path) || isSkill(path) || !paths.has('MEMORY.md')) return []
  // Without it no note would be part of the prompt any more.
  if (path === 'MEMORY.md' && ![...paths].some(other => other.startsWith('system/')))
    return [`${path} is the index of the whole memory, which needs one. Change what it says instead.`]
  const folder = posix.dirname(path)
  const left = [...paths].some(other => other !== path && other.endsWith('.md') && posix.dirname(other) === folder)
  return left ? [`${path} is the index of files that are still there. Delete those first.`] : []
}

function isSkill(path: string): boolean {
  return path.startsWith('skills/')
}

/** "a/b/c.md" lies in "a" and "a/b". */
function foldersOf(path: string): string[] {
  const parts = path.split('/').slice(0, -1)
  return parts.map((_, index) => parts.slice(0, index + 1).join('/'))
}
