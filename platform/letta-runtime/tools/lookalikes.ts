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

export const literally = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

/** For a regular expression that finds all that look like this text. */
export const anyLike = (text: string) =>
  text.normalize().replace(/./gu, character => {
    const forms = lookalikes(character).map(literally)
    return forms.length > 1 ? `(?:${forms.join('|')})` : forms[0]!
  })

interface Part {
  text: string
  /** What stands right beside it. */
  before?: string | undefined
  after?: string | undefined
}

/** The part with such characters as `standing`, which looks like `plain`, has beside the same neighbours. */
export function inStyleOf(standing: string, plain: string, part: Part): string {
  const style = new Map<string, string>()
  let at = 0
  for (const { character, places } of placesIn({ text: plain })) {
    const form = lookalikes(character).find(form => standing.startsWith(form, at)) ?? character
    at += form.length
    // Where both stand, nothing is told by it.
    for (const place of places) style.set(place, (style.get(place) ?? form) === form ? form : character)
  }
  return placesIn(part)
    .map(({ character, places }) => places.map(place => style.get(place)).find(form => form !== undefined) ?? character)
    .join('')
}

/** Of each character how it stands between its neighbours, before the next one and behind the last. */
function placesIn({ text, before = '', after = '' }: Part): { character: string; places: string[] }[] {
  const characters = [...text]
  return characters.map((character, index) => {
    const [last, next] = [characters[index - 1] ?? before, characters[index + 1] ?? after]
    return { character, places: [`${last}|${character}|${next}`, `|${character}|${next}`, `${last}|${character}|`] }
  })
}
