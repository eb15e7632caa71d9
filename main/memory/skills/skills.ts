// A skill is a folder with a SKILL.md, kept in one companion's memory or on this computer for all.
import { isUtf8 } from 'node:buffer'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import type { NewSkill, SkillSummary } from '../../../bridge/requests/skills.ts'
import { runtimeScope } from '../../live/runtime-scope.ts'
import type { ControlConnection } from '../../runtime/control-connection.ts'
import { deviceStatus } from '../../runtime/control-probes.ts'
import type { MemoryFiles } from '../memory-files.ts'
import { ComputerSkills } from './computer-skills.ts'
import { type DownloadedSkill, downloadSkill } from './download-skill.ts'
import { type GitHub, parseGitHubUrl } from './github.ts'
import { skillsOf } from './list-skills.ts'

interface Options {
  control: ControlConnection
  memory: MemoryFiles
  github: GitHub
  /** Where the skills for all agents lie. */
  folder: string
}

/**
 * Joins the two places where skills are kept. Installing downloads first and then writes to the
 * chosen place; removing goes by the skill's source; listing merges memory with the runtime's
 * status.
 */
export class Skills {
  readonly #control: ControlConnection
  readonly #memory: MemoryFiles
  readonly #github: GitHub
  readonly #computer: ComputerSkills

  constructor({ control, memory, github, folder }: Options) {
    this.#control = control
    this.#memory = memory
    this.#github = github
    this.#computer = new ComputerSkills(folder, control)
  }

  /** Either of the two readings may fail; without both, an empty list would be a lie. */
  async listSkills(agentId: string): Promise<SkillSummary[]> {
    // `allSettled` waits for both and never rejects, so one failure doesn't throw away the other's
    // answer.
    const [status, memory] = await Promise.allSettled([
      deviceStatus(this.#control, runtimeScope(mainChatId(agentId), agentId)),
      this.#memory.listMemory(agentId),
    ])
    if (status.status === 'rejected' && memory.status === 'rejected') throw memory.reason
    return skillsOf(
      memory.status === 'fulfilled' ? memory.value.files : [],
      status.status === 'fulfilled' ? status.value.current_available_skills : [],
    )
  }

  async installSkill({ source, url, target, agentId }: NewSkill): Promise<{ name: string }> {
    // A chosen source wins over a link, and an empty link counts as none.
    const from = source ?? (url ? parseGitHubUrl(url) : undefined)
    if (!from) throw new Error('Choose a skill or paste a GitHub link.')
    // The download must finish before anything is written, so a skill refused there leaves the
    // installed one untouched.
    const skill = await downloadSkill(this.#github, from)
    await (target === 'agent' ? this.#writeIntoMemory(agentId, skill) : this.#computer.install(skill))
    return { name: skill.name }
  }

  async removeSkill({ agentId, skill }: { agentId: string; skill: SkillSummary }): Promise<void> {
    if (skill.source === 'global') return this.#computer.remove(skill)
    // Project skills end here too, not only the bundled ones.
    if (skill.source !== 'agent') throw new Error("Built-in skills come with the runtime and can't be removed.")
    // The slash at the end matters: without it, removing `pdf` would also delete the files of
    // `pdf-tools`.
    const paths = (await this.#writableMemory(agentId))
      .map(({ path }) => path)
      .filter(path => path.startsWith(`skills/${skill.name}/`))
    // Deleted one at a time, longest path first, so a path that begins another goes after it.
    for (const path of paths.sort((a, b) => b.length - a.length)) await this.#memory.deleteMemoryFile(agentId, path)
  }

  /** Memory holds text only. Whatever else lies in the skill's folder stays: the companion may have written it. */
  async #writeIntoMemory(agentId: string, { name, files }: DownloadedSkill): Promise<void> {
    // A zero byte is valid UTF-8, so it needs its own test to keep binary files out. SKILL.md is
    // excused from the UTF-8 test, as no skill works without it; `toString` then puts replacement
    // characters for bytes it can't read.
    const texts = files.filter(({ path, bytes }) => !bytes.includes(0) && (path === 'SKILL.md' || isUtf8(bytes)))
    if (!texts.some(({ path }) => path === 'SKILL.md')) {
      throw new Error("This skill's SKILL.md isn't text, so nothing was installed.")
    }
    // Called only for its error: paused sync has to stop the install before the first file is
    // written.
    await this.#writableMemory(agentId)
    for (const { path, bytes } of texts) {
      await this.#memory.writeMemoryFile(agentId, `skills/${name}/${path}`, bytes.toString())
    }
  }

  /**
   * Installing and removing both pass through here, so neither changes memory while sync is
   * paused. The state is read afresh on each call.
   */
  async #writableMemory(agentId: string): Promise<MemoryFile[]> {
    const { files, syncPaused } = await this.#memory.listMemory(agentId)
    if (syncPaused) throw new Error('Memory is read-only while sync is paused.')
    return files
  }
}
