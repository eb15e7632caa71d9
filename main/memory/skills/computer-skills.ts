// Skills for all agents on this computer: a folder each, which the runtime is told of.
import { existsSync } from 'node:fs'
import { mkdir, realpath, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { SkillSummary } from '../../../bridge/requests/skills.ts'
import { renamePatientlySync } from '../../../ground/files/files-in-use.ts'
import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import type { ControlConnection } from '../../runtime/control-connection.ts'
import type { DownloadedSkill } from './download-skill.ts'
import { skillFolder, skillLinkName, strictlyInside } from './skill-names.ts'

export class ComputerSkills {
  readonly #root: string
  readonly #control: Pick<ControlConnection, 'request'>
  readonly #changes = new OneAtATime()

  constructor(root: string, control: Pick<ControlConnection, 'request'>) {
    this.#root = root
    this.#control = control
  }

  /** The new version is written beside the old one, which serves until the runtime has taken the new. */
  install({ name, files }: DownloadedSkill): Promise<void> {
    return this.#changes.run(async () => {
      const folder = join(this.#root, name)
      if (!strictlyInside(this.#root, folder)) throw new Error('Skill folder must stay inside the skills directory.')
      // No skill's name holds a "~".
      const [fresh, former] = [`${folder}~new`, `${folder}~old`]
      const removeBoth = () => Promise.all([removeFolder(fresh), removeFolder(former)])
      await removeBoth()
      try {
        await writeSkill(fresh, files)
        const undo = replaceFolder(folder, fresh, former)
        await this.#control.request('skill_enable', { skill_path: folder }).catch(error => {
          undo()
          throw error
        })
      } catch (error) {
        await removeFolder(fresh).catch(leftBehind)
        throw error
      }
      await removeBoth().catch(leftBehind)
    })
  }

  /** A skill that was switched on from another place is only switched off: its files aren't ours. */
  remove(skill: SkillSummary): Promise<void> {
    return this.#changes.run(async () => {
      const copy = await this.#ownCopy(skillFolder(skill.path))
      await this.#control.request('skill_disable', { name: skillLinkName(skill) })
      if (copy) await removeFolder(copy)
    })
  }

  async #ownCopy(folder: string): Promise<string | null> {
    try {
      const real = await realpath(folder)
      return strictlyInside(await realpath(this.#root), real) ? real : null
    } catch {
      return null
    }
  }
}

async function writeSkill(folder: string, files: DownloadedSkill['files']): Promise<void> {
  for (const { path, bytes } of files) {
    const place = join(folder, path)
    if (!strictlyInside(folder, place)) throw new Error('A skill file is outside its folder.')
    await mkdir(dirname(place), { recursive: true })
    await writeFile(place, bytes)
  }
}

/** Without a pause in which the folder would be missing. Gives back what puts the former one in its place again. */
function replaceFolder(folder: string, fresh: string, former: string): () => void {
  const hadOne = existsSync(folder)
  const bringBack = () => hadOne && renamePatientlySync(former, folder)
  if (hadOne) renamePatientlySync(folder, former)
  try {
    renamePatientlySync(fresh, folder)
  } catch (error) {
    bringBack()
    throw error
  }
  return () => {
    renamePatientlySync(folder, fresh)
    bringBack()
  }
}

const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true })

const leftBehind = (error: Error) => console.warn(`[tallowmere] a spare copy of a skill was left: ${error.message}`)
