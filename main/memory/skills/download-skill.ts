import { posix } from 'node:path'
import type { SkillSource } from '../../../bridge/requests/skills.ts'
import { type GitHub, MAX_FILE_BYTES } from './github.ts'
import { checkSkillFilePath, safeName } from './skill-names.ts'
import { readFrontmatter } from './skill-text.ts'

const MAX_FILES = 60
const MARK = Buffer.from('\uFEFF')

export interface DownloadedSkill {
  /** Safe as the name of a folder. */
  name: string
  /** In the repository's order, with safe paths from the skill's folder. */
  files: { path: string; bytes: Buffer }[]
}

/** The runtime finds the front matter at the very start only. */
const withoutByteOrderMark = (bytes: Buffer) => (bytes.subarray(0, 3).equals(MARK) ? bytes.subarray(3) : bytes)

/** The whole skill as it is in one commit, also when its branch moves on meanwhile. */
export async function downloadSkill(github: GitHub, source: SkillSource): Promise<DownloadedSkill> {
  const pinned = { ...source, ref: await github.commitSha(source) }
  const { files, truncated } = await github.tree(pinned)
  if (truncated) throw new Error('That repository is too large for GitHub to list in full, so nothing was installed.')

  const folder = source.path && `${source.path}/`
  const paths = files
    .filter(({ path, size }) => path.startsWith(folder) && size <= MAX_FILE_BYTES)
    .map(({ path }) => path.slice(folder.length))
  if (!paths.includes('SKILL.md')) throw new Error("There's no SKILL.md in that folder, so it isn't a skill.")
  if (paths.length > MAX_FILES) {
    throw new Error(`That skill has ${paths.length} files; Tallowmere installs skills with up to ${MAX_FILES}.`)
  }

  const download = (path: string) => github.download(pinned, `${folder}${path}`)
  const instructions = withoutByteOrderMark(await download('SKILL.md'))
  const front = readFrontmatter(instructions.toString())
  const name = safeName(front.name ?? (posix.basename(source.path) || source.repo))
  if (!front.description) throw new Error("This skill's SKILL.md has no description, which the runtime requires.")

  const withBytes = async (path: string) => ({ path, bytes: path === 'SKILL.md' ? instructions : await download(path) })
  return { name, files: await Promise.all(paths.map(checkSkillFilePath).map(withBytes)) }
}
