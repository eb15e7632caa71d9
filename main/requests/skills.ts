/*
 * Offers the check of programs as a request; the four names in `Missing` have no handler here.
 */
import type { Handlers } from '../../bridge/request.ts'
import type { skillRequests } from '../../bridge/requests/skills.ts'
import { checkPrograms } from '../memory/skills/check-programs.ts'

type Missing = 'listSkills' | 'listSkillCatalog' | 'installSkill' | 'removeSkill'

export const skillHandlers = { checkPrograms } satisfies Handlers<typeof skillRequests, Missing>
