// The skills of Letta's public collection.
import { posix } from 'node:path'
import type { CatalogSkill } from '../../../bridge/requests/skills.ts'
import { CATALOG } from '../../../bridge/services/skill-catalog.ts'
import type { Clock } from '../../system/clock.ts'
import type { GitHub, TreeFile } from './github.ts'
import { readFrontmatter, readSkillNeeds } from './skill-text.ts'

const KEPT_MS = 30 * 60_000
/** The better kind first. */
const ICONS = [
  { ending: '.png', type: 'image/png', underBytes: 200_000 },
  { ending: '.svg', type: 'image/svg+xml', underBytes: 100_000 },
]

/**
 * One request fetches the list of all files, and each skill then needs its own downloads. The
 * finished list is shared by later calls until it is too old.
 */
export class SkillCatalog {
  readonly #github: GitHub
  readonly #clock: Clock
  /**
   * Set only after a whole listing succeeds, so a failed one is tried again on the next call.
   */
  #kept: { skills: CatalogSkill[]; at: number } | undefined

  constructor(github: GitHub, clock: Clock) {
    this.#github = github
    this.#clock = clock
  }

  async listCatalog(): Promise<CatalogSkill[]> {
    // Callers get the kept array itself, so changing it would change later answers too.
    if (this.#kept && this.#clock.now() - this.#kept.at < KEPT_MS) return this.#kept.skills
    const { files } = await this.#github.tree(CATALOG)
    // The slash in `/SKILL.md` leaves out one at the root, and the dot test looks only at the
    // start of the whole path.
    const folders = files
      .filter(({ path }) => path.endsWith('/SKILL.md') && !path.startsWith('.'))
      .map(({ path }) => posix.dirname(path))
    const skills = await Promise.all(folders.map(folder => this.#skillIn(folder, files)))
    skills.sort((a, b) => a.group.localeCompare(b.group) || a.name.localeCompare(b.name))
    this.#kept = { skills, at: this.#clock.now() }
    return skills
  }

  /** One skill that can't be read is still listed, by the name of its folder. */
  async #skillIn(folder: string, files: TreeFile[]): Promise<CatalogSkill> {
    // The two downloads fail separately: without text the defaults below apply, and without an
    // icon it is null. So one bad skill can't reject the whole listing.
    const [text, icon] = await Promise.all([
      this.#github.download(CATALOG, `${folder}/SKILL.md`).then(String, () => ''),
      this.#iconIn(folder, files).catch(() => null),
    ])
    const { name = posix.basename(folder), description = '' } = readFrontmatter(text)
    const group = folder.split('/')[0]!
    return { source: { ...CATALOG, path: folder }, name, description, group, needs: readSkillNeeds(text), icon }
  }

  async #iconIn(folder: string, files: TreeFile[]): Promise<string | null> {
    const assets = files.filter(({ path }) => path.startsWith(`${folder}/assets/`))
    // The size comes from the file list, so an icon that is too large is never downloaded. A PNG
    // of 200,000 bytes is passed over and an SVG is looked for next.
    for (const { ending, type, underBytes } of ICONS) {
      const icon = assets.find(({ path, size }) => path.toLowerCase().endsWith(ending) && size < underBytes)
      if (icon) return `data:${type};base64,${(await this.#github.download(CATALOG, icon.path)).toString('base64')}`
    }
    return null
  }
}
