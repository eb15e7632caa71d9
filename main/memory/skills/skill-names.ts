// A skill's names come from a stranger and end up as paths on any system.

import { memoryPathProblem } from '../../../bridge/memory-path.ts'
import { cutText } from '../../../ground/cut-text.ts'
import { partsBelow } from '../../system/parts-below.ts'

const LONGEST_PATH = 400
const DEVICE = /^(?:con|prn|aux|nul|(?:com|lpt)[1-9¹²³]|conin\$|conout\$)(?:\.|$)/i
const FORBIDDEN = /[\\\u0000-\u001f:*?"<>|]/

const isUnsafePart = (part: string) => part === '' || /[. ]$/.test(part) || DEVICE.test(part)

/** The name of a skill's folder. */
export function safeName(name: string): string {
  const folder = name
    .toLowerCase()
    .split(/[^a-z0-9._-]+/)
    .join('-')
    .replace(/^-+|(?<!-)-+$/g, '')
  if (isUnsafePart(folder) || memoryPathProblem(folder)) throw new Error('This skill has no safe folder name.')
  return folder
}

/** The path of a file from its skill's folder, unchanged. */
export function checkSkillFilePath(path: string): string {
  const isUnsafe =
    path.length > LONGEST_PATH || FORBIDDEN.test(path) || path.split('/').some(isUnsafePart) || memoryPathProblem(path)
  if (isUnsafe) throw new Error(`A skill file has an unsafe name: ${cutText(path, 120)}`)
  return path
}

/** Whether a path lies below the root, not on it. */
export const strictlyInside = (root: string, path: string) => partsBelow(root, path) !== undefined

/** The runtime names a skill by its folder, or by the SKILL.md in it. */
export const skillFolder = (path: string) => path.replace(/(?:^|[\\/])SKILL\.md$/i, '')

/** The name under which the runtime has a skill switched on. */
export function skillLinkName({ path, name }: { path: string; name: string }): string {
  const last = skillFolder(path).split(/[\\/]/).findLast(Boolean) ?? ''
  return ['', '.', '..'].includes(last) ? name : last
}
