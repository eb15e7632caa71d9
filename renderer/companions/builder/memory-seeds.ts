// The files with which a companion's memory begins, written from the person's answers.

import { composeCompanionPrompt } from '../../../bridge/companion-prompt.ts'
import type { NewAgent } from '../../../bridge/requests/agents.ts'
import type { CompanionDraft } from './questions.ts'

export interface SeedFile {
  label: string
  /** When the companion should use it. */
  description: string
  value: string
}

/** What the person wrote in place of the text made from the answers, by the file's label. */
export type SeedEdits = Record<string, Partial<Pick<SeedFile, 'description' | 'value'>>>

/** Whether the companion keeps the runtime's own prompt or gets one that the person has a part in. */
export type Preset = 'letta' | 'companion'

const section = (title: string, answer: string) => answer.trim() && `## ${title}\n\n${answer.trim()}`

const joinSections = (...sections: string[]) => sections.filter(text => text !== '').join('\n\n')

/** Those that say something; the rest waits for its answers. */
export function companionFiles(draft: CompanionDraft, edits: SeedEdits = {}): SeedFile[] {
  const files = [
    {
      label: 'persona',
      description: 'Who the agent is, what they value, and how they communicate.',
      value: joinSections(
        `# ${draft.agentName.trim() || 'Your companion'}`,
        section('Identity', draft.identity),
        section('Temperament', draft.temperament),
        section('Voice', draft.voice),
        section('Values', draft.values),
        section('Boundaries', draft.boundaries),
        section('Agency and initiative', draft.autonomy),
      ),
    },
    {
      label: 'human',
      description: 'Persistent context about the human and how to support them.',
      value: joinSections(
        `# ${draft.humanName.trim() || 'The human'}`,
        section('Context', draft.humanContext),
        section('Communication', draft.communication),
        section('What good support looks like', draft.support),
        section('Avoid', draft.avoid),
      ),
    },
    {
      label: 'relationship',
      description: 'The authority, trust, decisions, and continuity rules for this relationship.',
      value: joinSections(
        '# Relationship and collaboration',
        section('Model', draft.relationshipType),
        section('Foundation', draft.relationshipFoundation),
        section('Decision-making', draft.decisionMaking),
        section('Continuity', draft.continuity),
      ),
    },
  ]
  return files.filter(fileHasContent).map(file => ({ ...file, ...edits[file.label] }))
}

/** Headings alone say nothing. */
const fileHasContent = ({ value }: SeedFile) => value.replace(/^#{1,6}[ \t].*$/gm, '').trim() !== ''

export const fileIsReady = (file: SeedFile) => file.description.trim() !== '' && fileHasContent(file)

/** A relationship without rules is fine: its file is left out. */
export const unreadyFiles = (files: SeedFile[]) =>
  files.filter(file => !fileIsReady(file) && (file.label !== 'relationship' || fileHasContent(file)))

/** How the file is called here; the runtime chooses where it lies. */
export const filePath = (label: string) => `${label}.md`

const memorySeeds = (files: SeedFile[]): SeedFile[] => files.filter(fileHasContent)

export const companionCreation = (
  files: SeedFile[],
  preset: Preset,
  personal: string,
): Pick<NewAgent, 'coreMemory' | 'systemPrompt'> => ({
  coreMemory: memorySeeds(files),
  ...(preset === 'companion' && { systemPrompt: composeCompanionPrompt(personal) }),
})
