const DISTURBING = /[\p{Cc}\p{Z}\p{Cs}<>\u202A-\u202E\u2066-\u2069]/u
/** The last is the mark that makes a key of a digit. */
const SYMBOL = /\p{Extended_Pictographic}|\p{S}|\p{Regional_Indicator}|\u20E3/u

/** Whether a text is one emoji or symbol, and nothing that could disturb the line in which it stands. */
export function validChatIcon(icon: string): boolean {
  const isOneCharacter = () => [...new Intl.Segmenter().segment(icon)].length === 1
  return icon.length <= 64 && SYMBOL.test(icon) && !DISTURBING.test(icon) && isOneCharacter()
}
