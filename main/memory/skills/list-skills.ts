// What a companion can do: the skills in its memory, and those that the runtime finds elsewhere.
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import type { SkillSummary } from '../../../bridge/requests/skills.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { checkLocalPath, resolveWithoutNetwork } from '../../system/local-path.ts'
import { readSkillNeeds } from './skill-text.ts'

const SOURCES = ['bundled', 'global', 'agent', 'project'] as const

/** `reported` is what the runtime's status lists. A skill in memory hides the computer's skill of the same name. */
export async function skillsOf(memory: MemoryFile[], reported: unknown): Promise<SkillSummary[]> {
  const own = memory.flatMap(memorySkill)
  const others = (Array.isArray(reported) ? reported : [])
    .filter(isRecord)
    .map(runtimeSkill)
    .filter(({ source, name }) => source !== 'agent' && !(source === 'global' && own.some(kept => kept.name === name)))
  return [...own, ...(await Promise.all(others.map(skill => (skill.source === 'global' ? withNeeds(skill) : skill))))]
}

function memorySkill({ path, description = '', content }: MemoryFile): SkillSummary[] {
  const name = /^skills\/([^/]+)\/SKILL\.md$/.exec(path)?.[1]
  return name ? [{ id: `agent:${name}`, name, description, path, source: 'agent', needs: readSkillNeeds(content) }] : []
}

function runtimeSkill({ id, name, description, path, source }: Record<string, unknown>): SkillSummary {
  const text = (value: unknown) => (typeof value === 'string' ? value : '')
  return {
    id: text(id) || text(name),
    name: text(name) || text(id),
    description: text(description),
    path: text(path),
    source: SOURCES.find(known => known === source) ?? 'global',
  }
}

/** The runtime may be on another computer, whose paths mean nothing here. */
async function withNeeds(skill: SkillSummary): Promise<SkillSummary> {
  const file = skill.path.endsWith('SKILL.md') ? skill.path : join(skill.path, 'SKILL.md')
  try {
    const here = await resolveWithoutNetwork(await checkLocalPath(file))
    return { ...skill, needs: readSkillNeeds(await readFile(here, 'utf8')) }
  } catch {
    return skill
  }
}
