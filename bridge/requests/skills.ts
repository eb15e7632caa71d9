/*
 * Declares the requests that list, install and remove skills and look for the programs they need.
 * The exported types come from the rules, so changing a rule changes its type too.
 */
import { z } from 'zod'
import { read, request } from '../request.ts'
import { agentId, listOf, text } from '../rules.ts'

const source = z.strictObject({ owner: text(100), repo: text(100), ref: text(200), path: text(500) })

/**
 * The agentId is required even where the target is 'computer'.
 */
const newSkill = z.strictObject({
  source: source.optional(),
  url: text(2000).optional(),
  target: z.enum(['agent', 'computer']),
  agentId,
})

const needs = z.strictObject({
  programs: z.array(text(60)),
  secrets: z.array(text(100)),
  setup: text(4000).nullable(),
})

/**
 * Both what the listing gives and what a removal takes: a field that is added as required has to
 * be in each skill that is handed back.
 */
const skill = z.strictObject({
  id: text(300),
  name: text(200),
  description: text(4000),
  path: text(4000),
  source: z.enum(['bundled', 'global', 'agent', 'project']),
  needs: needs.optional(),
})

export type SkillSource = z.output<typeof source>
export type NewSkill = z.output<typeof newSkill>
export type SkillNeeds = z.output<typeof needs>
export type SkillSummary = z.output<typeof skill>

/** A skill of the public collection. */
export interface CatalogSkill {
  source: SkillSource
  name: string
  description: string
  group: string
  needs: SkillNeeds
  icon: string | null
}

/**
 * Begins with a letter or digit and has no slash, so neither a path nor an option like "--help"
 * passes.
 */
const program = z.string().regex(/^[A-Za-z0-9][A-Za-z0-9._-]{0,40}$/)

export const skillRequests = {
  listSkills: read<SkillSummary[]>().with(agentId),
  listSkillCatalog: read<CatalogSkill[]>().with(),
  /** Gives the name of the installed folder. */
  installSkill: request<{ name: string }>().with(newSkill),
  removeSkill: request().with(z.strictObject({ agentId, skill })),
  /** Which of these programs this computer has. */
  checkPrograms: read<Record<string, boolean>>().with(listOf(program, 20)),
}
