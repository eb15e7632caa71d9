// Skills: folders with a SKILL.md that tells how to do something. Read when they are needed, not before.
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { frontMatter, wordsOf } from '../store/memory/memory-files.ts'
import { StateFile, writeWhole } from '../system/state-file.ts'
import { placeOf, type Reach, realPath } from './places.ts'
import { optional, record, string, type Tool, text } from './tool.ts'

export interface Skill {
  id: string
  name: string
  description: string
  path: string
  source: 'bundled' | 'global' | 'agent' | 'project'
}

const BUNDLED = {
  'acquiring-skills': `---
name: acquiring-skills
description: How to find, check and add a skill
---

# Acquiring skills

1. Look at the skills that you have; one of them may do.
2. A skill is a folder with a SKILL.md: front matter with a name and a description, then the steps. Read a foreign one
   whole before you use it, scripts included, and tell the person what it does.
3. Put a skill that belongs to you into \`skills/<name>/\` of your memory and commit it there.
4. Write your own after you have done something by hand that will come again.
`,
}

export class Skills {
  private readonly folder: string
  private readonly enabled: StateFile<string[]>

  constructor(stateFolder: string) {
    this.folder = join(stateFolder, 'bundled-skills')
    this.enabled = new StateFile(join(stateFolder, 'enabled-skills.json'), [])
  }

  enable(path: string): void {
    if (!existsSync(join(path, 'SKILL.md'))) throw new Error(`There is no SKILL.md in ${path}.`)
    this.enabled.change(paths => {
      if (!paths.includes(path)) paths.push(path)
    })
  }

  disable(name: string): void {
    const left = this.enabled.readToChange().filter(path => basename(path) !== name)
    this.enabled.write(left)
  }

  /** Of two skills with one name the closer one counts: project, agent, global, bundled. */
  list(memoryFolder: string, cwd: string): Skill[] {
    const skills = [
      ...inFolder(join(cwd, '.skills'), 'project'),
      ...inFolder(join(memoryFolder, 'skills'), 'agent'),
      ...this.enabled.read().flatMap(path => skillAt(path, 'global')),
      ...this.bundled(),
    ]
    return skills.filter((skill, index) => skills.findIndex(({ id }) => id === skill.id) === index)
  }

  private bundled(): Skill[] {
    for (const [name, content] of Object.entries(BUNDLED)) {
      const path = join(this.folder, name, 'SKILL.md')
      if (!existsSync(path) || readFileSync(path, 'utf8') !== content) writeWhole(path, content)
    }
    return inFolder(this.folder, 'bundled')
  }
}

function inFolder(folder: string, source: Skill['source']): Skill[] {
  try {
    // A link may lead to a skill; a file never does, and there may be hundreds.
    const names = readdirSync(folder, { withFileTypes: true }).flatMap(item => (item.isFile() ? [] : item.name))
    return names.sort().flatMap(name => skillAt(join(folder, name), source))
  } catch {
    return []
  }
}

function skillAt(folder: string, source: Skill['source']): Skill[] {
  const path = join(folder, 'SKILL.md')
  if (!existsSync(path)) return []
  try {
    // A repository may bring one that is a link to any other file.
    if (basename(realPath(path)).toLowerCase() !== 'skill.md') return []
    const { name, description = '' } = frontMatter(textOf(path))?.fields ?? {}
    const id = basename(dirname(path))
    return [{ id, name: name || id, description, path, source }]
  } catch {
    return []
  }
}

const textOf = (path: string) => wordsOf(readFileSync(path)) ?? ''

const MOST_NAMED = 50

/** Whom the person doesn't know reads of them what they could read as a file. */
export const skillsFor = (skills: Skills, reach: Reach): Skill[] =>
  skills
    .list(reach.memory.folder, reach.cwd)
    .filter(({ path }) => reach.onlyConversation === undefined || placeOf(path, reach) === 'own')

/** A model only reads a skill that it knows of. Of this a small one gets the beginning of the first sentence. */
const toldOf = (known: Skill[]) =>
  [
    `Reads a skill, the steps for something (without a name it lists all): ${known.map(({ id }) => id).join(', ')}.`,
    'What they are for:',
    ...known.map(({ id, description }) => `- ${id}: ${description.slice(0, 300).toWellFormed()}`),
  ].join('\n')

/** `known`: those that there are when the turn begins. */
export const skillTool = (skills: Skills, known: Skill[]): Tool => ({
  name: 'Skill',
  description: toldOf(known.slice(0, MOST_NAMED)),
  parameters: record({ skill: string('The name of the skill') }),
  kind: 'look',
  async run(input, context) {
    const all = skillsFor(skills, context)
    if (optional(input, 'skill') === undefined)
      return all.map(({ id, description }) => `- ${id}: ${description}`).join('\n')
    const wanted = text(input, 'skill')
    const skill = all.find(({ id, name }) => id === wanted || name === wanted)
    if (!skill) throw new Error(`There is no skill "${wanted}". There are: ${all.map(({ id }) => id).join(', ')}.`)
    return `Folder of the skill: ${dirname(skill.path)}\n\n${textOf(skill.path)}`
  },
})
