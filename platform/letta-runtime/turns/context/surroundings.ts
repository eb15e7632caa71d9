// What a companion has to know of where it works. What changes least comes first, since providers keep a prompt ready
// only as far as it is the same.
import { localTime } from '../../models/local-time.ts'
import { NO_TOOLS } from '../../models/model.ts'

export interface Surroundings {
  cwd: string
  /** The names of its secrets. */
  secrets: string[]
  isHelper: boolean
  /** Today's computer may not be yesterday's. */
  isOfAccount: boolean
  /** Not so in a restored copy that the person opened by hand. */
  hasTools: boolean
  /** Notes that the chat has otherwise than they are now. */
  corrected: string[]
}

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'macOS', linux: 'Linux', win32: 'Windows' }

const HELPER =
  'In this conversation you are a helper: you were sent off with one task, and nobody reads along or can answer you. Do it, and end with a report of what you found and did. Your last message is all that is read.'

/** Else most models write it for any calculation, and neither the window nor a messenger shows more than its source. */
const NO_LATEX = 'LaTeX isn’t drawn here: write formulas as in “70 / 1.75² = 22.9”.'

/** Most models would promise it. The calendar's tools are there only where the person shares it, and never for a bot. */
const NO_PROMISE =
  'You can’t remind anybody later unless a tool of yours does. Else say so: your person can add it under Calendar or Schedules.'

/** Else it would say that yesterday's file was deleted, or write a second one and call it the first. */
const OTHER_COMPUTERS =
  'This conversation may have been on another of your person’s computers before. If a file that you know from it isn’t here, it may lie there: say so, and don’t write it anew unasked.'

export function surroundingsText(
  { cwd, secrets, isHelper, isOfAccount, hasTools, corrected }: Surroundings,
  platform = process.platform,
): string {
  const [day, date] = localTime(Date.now()).split(' ')
  const folders = process.env.TALLOWMERE_USER_FOLDERS
  const kept = secrets.map(name => (platform === 'win32' ? name : `$${name}`)).join(', ')
  return [
    ...(isHelper ? [HELPER, ''] : [NO_LATEX, NO_PROMISE]),
    ...(hasTools ? [] : [NO_TOOLS]),
    `System: ${SYSTEMS[platform] ?? platform}`,
    ...(kept
      ? [
          `Secrets that your commands find in their environment, though you never see their values: ${kept}`,
          'Where such a value shows as that secret in a file or a result, you read "[secret NAME]" in its place. Edit and Write leave the value in a file where you write these words.',
        ]
      : []),
    `Working folder: ${cwd}`,
    ...(folders ? [`Your person’s folders: ${folders}`] : []),
    ...(isOfAccount && hasTools && !isHelper ? [OTHER_COMPUTERS] : []),
    `Today: ${day} ${date}`,
    ...(corrected.length > 0
      ? [
          `Changed in your memory since you last saw it in this conversation, by your person or elsewhere: ${corrected.join(', ')}. Look at it once more before you go by what it said; then you know it as it is.`,
        ]
      : []),
  ].join('\n')
}
