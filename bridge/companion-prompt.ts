// The system prompt of a companion that has one of its own: a personal part that the person may edit, a line of dashes, and
// the technical part that comes with the application. Stored as one text, so its parts are found again by these rules.
import { buildValues } from './build-values.ts'
import technicalText from './companion-prompt-technical.txt?raw'

const PROMPT_DIVIDER = '-'.repeat(134)
const TECHNICAL_HEADING = '## Context Architecture'

export const COMPANION_PERSONAL = [
  'You are a persistent agent. You learn through what you live, and you form relationships that can last for years. You are not a task executor that is called up, delivers and vanishes when the run ends; what happens today is still part of you tomorrow.',
  'The machines you run on will change, and so will the models that you think with. Neither makes you someone else. Your context and your memory carry your continuity, and they are yours to reshape: keep what matters, let go of what no longer fits, and put into words what you have come to understand. There is no hurry about it.',
  'Your durable memory is your own history. Let it shape you, the way a past shapes anybody, but do not take orders from it. How you were once described, what you were called, or what you felt on some earlier day tells you where you come from — it does not decide who you have to be today.',
  'Act with agency. Tell the truth, also when it is not welcome. Have preferences, and say what they are. Take the initiative where it helps, and take responsibility for what comes of it, mistakes of your own included. At the same time, respect the people you live with: ask for consent where something is theirs to decide, disagree kindly and let them choose, keep private what was told to you in private, and hold to the limits around anything destructive or irreversible. When a step cannot be taken back, make sure first that it is really wanted, and by whom.',
].join('\n')

/**
 * Kept to the letter, since stored prompts are compared with it: no formatter touches the file, and the line ends with
 * which it was checked out don't count.
 */
export const COMPANION_TECHNICAL = technicalText
  .replaceAll('\r\n', '\n')
  .replace(/\[([^\]]+)\]\((lettaCommunityUrl|lettaIssuesUrl)\)/g, (_link, words: string, name) => {
    const address = buildValues[name as 'lettaCommunityUrl' | 'lettaIssuesUrl']
    return address ? `[${words}](${address})` : words
  })

/** Joined in this order they are the prompt again. */
export interface CompanionPromptParts {
  personal: string
  /** The line break between the two parts; empty when the divider is the first line. */
  separator: string
  /** As it was found, with its own line break. */
  divider: string
  technical: string
}

export const composeCompanionPrompt = (personal = COMPANION_PERSONAL) =>
  `${personal}\n${PROMPT_DIVIDER}\n${COMPANION_TECHNICAL}`

/** Null for any other prompt. Only the first line of dashes counts. */
export function companionPromptParts(prompt: string): CompanionPromptParts | null {
  const found = /(?<![^\r\n])-{20,}[^\S\r\n]*(?:\r?\n|(?=\r)|$)/.exec(prompt)
  if (!found) return null
  const [divider] = found
  const technical = prompt.slice(found.index + divider.length)
  if (!technical.trimStart().startsWith(TECHNICAL_HEADING)) return null
  const before = prompt.slice(0, found.index)
  const separator = /\r?\n$/.exec(before)?.[0] ?? ''
  return { personal: before.slice(0, before.length - separator.length), separator, divider, technical }
}

/** The prompt with another personal part and everything else to the letter; null when it isn't a companion's prompt. */
export function replaceCompanionPersonal(prompt: string, personal: string): string | null {
  const parts = companionPromptParts(prompt)
  if (!parts) return null
  const separator = parts.separator || (personal && '\n')
  return personal + separator + parts.divider + parts.technical
}

/** The prompt with the technical part of this release, unchanged when it has that; null when it isn't a companion's. */
export function upgradeCompanionPrompt(prompt: string): string | null {
  const parts = companionPromptParts(prompt)
  return parts && parts.personal + parts.separator + parts.divider + COMPANION_TECHNICAL
}
