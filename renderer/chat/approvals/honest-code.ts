/** They make a text read otherwise than it will be carried out. */
const REORDERING = /[\u202a-\u202e\u2066-\u2069]/g
const asCode = (character: string) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`

/** Blanks, and letters that show nothing. */
const NOTHING = '\\s\\p{Default_Ignorable_Code_Point}\\p{Cc}\\u2800'
const IS_EMPTY = new RegExp(`^[${NOTHING}]*$`, 'u')
const WIDE_GAP = new RegExp(`[${NOTHING}]{40,}`, 'gu')
const MOST_EMPTY_LINES = 2

/** A text to be agreed to: a long gap, behind which the rest would go unseen, is named in its place. */
export function honestCode(text: string): string {
  const shown: string[] = []
  let empty: string[] = []
  const endGap = () => {
    shown.push(...(empty.length > MOST_EMPTY_LINES ? [`⋯ ${empty.length} empty lines ⋯`] : empty))
    empty = []
  }
  for (const line of text.replace(REORDERING, asCode).split('\n')) {
    if (IS_EMPTY.test(line)) empty.push('')
    else {
      endGap()
      shown.push(line.replace(WIDE_GAP, gap => ` ⋯ ${gap.length} blanks ⋯ `))
    }
  }
  endGap()
  return shown.join('\n')
}
