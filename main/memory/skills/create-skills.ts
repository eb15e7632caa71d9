/*
 * Builds the skills and their catalog around one GitHub client and the live clock, with the
 * "skills" folder of the user's data as the place for installed ones.
 */
import type { Live } from '../../live/live.ts'
import { userDataPath } from '../../system/user-data.ts'
import type { MemoryFiles } from '../memory-files.ts'
import { GitHub } from './github.ts'
import { SkillCatalog } from './skill-catalog.ts'
import { Skills } from './skills.ts'

export function createSkills({ live, memory }: { live: Live; memory: MemoryFiles }) {
  const github = new GitHub(live.clock)
  return {
    skills: new Skills({ control: live.control, memory, github, folder: userDataPath('skills') }),
    skillCatalog: new SkillCatalog(github, live.clock),
  }
}
