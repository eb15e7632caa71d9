/*
 * Serves the requests about skills by handing them to the skill services. Installing runs as a
 * long work, recorded with the agentId given for the skill; listing and removing are called
 * directly.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { skillRequests } from '../../../bridge/requests/skills.ts'
import { checkPrograms } from '../../memory/skills/check-programs.ts'
import type { Services } from '../services.ts'

export const skillHandlers = ({ skills, skillCatalog, longWorks }: Services) =>
  ({
    listSkills: agentId => skills.listSkills(agentId),
    listSkillCatalog: () => skillCatalog.listCatalog(),
    installSkill: skill =>
      longWorks.run({ request: 'installSkill', agentId: skill.agentId }, () => skills.installSkill(skill)),
    removeSkill: removal => skills.removeSkill(removal),
    checkPrograms,
  }) satisfies Handlers<typeof skillRequests>
