// The record of a source's imports: what came across each time, and what didn't.
import { basename } from 'node:path'
import type { HistorySource } from '../../../../bridge/requests/history-import.ts'
import { countMessages, type ParsedExport, SOURCE_LABEL } from '../export/parsed-export.ts'
import { minute } from './history-text.ts'

const MOST_ENTRIES = 20

export const BRANCH_NOTE =
  "Only the version of each conversation you last had on screen is imported. Where you edited a prompt or regenerated a reply, Tallowmere doesn't bring the attempts you replaced across."
export const ATTRIBUTION_NOTE =
  "Tallowmere labels every reply with the source's name and every prompt with the name chosen for this import. It doesn't carry over or check which model, custom GPT or project answered, or which individual typed a prompt, so treat these labels as placeholders rather than a record of who wrote what."

/** An export as it was read. */
export interface ChosenExport {
  file: string
  sha256: string
  parsed: ParsedExport
}

/** From the history folder. */
export const recordPath = (source: HistorySource) => `imports-${source}.md`

/** The record with a new entry on top, for an import of so many conversation `files`. */
export function importRecord(previous: string | null, chosen: ChosenExport, files: number, now: number): string {
  const { source } = chosen.parsed
  const label = SOURCE_LABEL[source]
  const description = `Record of each import from ${label}: when, which file, what was left out, and what the import does not carry across.`
  const header = `---\nname: imports-${source}\ndescription: ${description}\n---\n\n# Imports from ${label}`
  const earlier = (previous ?? '').split('\n## ').slice(1, MOST_ENTRIES)
  return `${[header, entry(chosen, files, now), ...earlier.map(kept => `## ${kept}`.trimEnd())].join('\n\n')}\n`
}

function entry({ file, sha256, parsed }: ChosenExport, files: number, now: number): string {
  const { conversations } = parsed
  const { systemOrTool, hidden, empty, images, otherBranches } = parsed.omitted
  return [
    `## ${minute(now)}: ${conversations.length} conversations`,
    '',
    `- File: ${basename(file)} (sha256 ${sha256.slice(0, 16)}…)`,
    `- Conversations: ${conversations.length}; messages: ${countMessages(conversations)}; files: ${files}`,
    `- Left out: ${systemOrTool} system or tool messages, ${hidden} hidden messages, ${empty} empty messages; ${images} images noted as [image]`,
    otherBranches > 0
      ? `- Not imported: ${otherBranches} messages on branches that were edited or regenerated away. ${BRANCH_NOTE}`
      : `- Branches: none left out; this import found a single version of every conversation. ${BRANCH_NOTE}`,
    `- Attribution: ${ATTRIBUTION_NOTE}`,
  ].join('\n')
}
