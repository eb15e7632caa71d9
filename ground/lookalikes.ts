// Models write the usual characters where a name or a text has others that look the same: blanks that hold a line together,
// curved quotes, letters of two parts.

const ALIKE = [' \u00a0\u202f\u2009', "'’‘", '"“”„', '-\u2010\u2011']

/** All that look like this character, the usual one first. */
export const lookalikes = (character: string): string[] => [
  ...(ALIKE.find(characters => characters.includes(character)) ??
    new Set([character.normalize(), character.normalize('NFD')])),
]

/** Two texts that look the same have the same. */
export const looksOf = (text: string) => text.normalize().replace(/\P{L}/gu, character => lookalikes(character)[0]!)

/** Also where only the case of their letters differs: as names of files these are one on many disks. */
export const looksAlike = (one: string, other: string) => looksOf(one).toLowerCase() === looksOf(other).toLowerCase()

export const literally = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

/** The others, and letters of several parts. */
const UNUSUAL = new RegExp(
  `[${ALIKE.map(([, ...others]) => others.join('')).join('')}]|\\P{M}\\p{M}+|[\u1100-\u115f][\u1160-\u11a7][\u11a8-\u11ff]?`,
  'gu',
)

/** The text in its usual characters, and where a place of that lies in the text itself. */
export function inUsual(text: string): { usual: string; placeOf: (place: number) => number } {
  const shifts: { from: number; by: number }[] = []
  const forms = new Map<string, string>()
  let by = 0
  const usual = text.replace(UNUSUAL, (found, at: number) => {
    const form = forms.get(found) ?? looksOf(found)
    forms.set(found, form)
    if (form.length !== found.length) {
      by += found.length - form.length
      shifts.push({ from: at + found.length - by, by })
    }
    return form
  })
  return { usual, placeOf: place => place + (shifts.findLast(({ from }) => from <= place)?.by ?? 0) }
}

interface Part {
  text: string
  /** What stands right beside it. */
  before?: string | undefined
  after?: string | undefined
}

/**
 * The part with such characters as `standing`, which looks like `plain`, has between the same neighbours. Anywhere else
 * the usual ones may be meant: a program doesn't take the others for its own.
 */
export function inStyleOf(standing: string, plain: string, part: Part): string {
  const style = new Map<string, string>()
  let at = 0
  for (const { character, place } of placesIn({ text: plain })) {
    const form = lookalikes(character).find(form => standing.startsWith(form, at)) ?? character
    at += form.length
    // Where both stand, nothing is told by it.
    style.set(place, (style.get(place) ?? form) === form ? form : character)
  }
  return placesIn(part)
    .map(({ character, place }) => style.get(place) ?? character)
    .join('')
}

function placesIn({ text, before = '', after = '' }: Part): { character: string; place: string }[] {
  const characters = [...text]
  return characters.map((character, index) => {
    const [last, next] = [characters[index - 1] ?? before, characters[index + 1] ?? after]
    return { character, place: `${last}|${character}|${next}` }
  })
}
