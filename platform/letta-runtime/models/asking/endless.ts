// Small models can lose the end of an answer: they say the same again and again, or go on beyond all that they can keep
// in mind. In a schedule or a bot nobody would press Stop.
import { estimateTokens } from '../../store/message-size.ts'

/** Pieces in a row without a word: some models begin with line ends and never stop. */
export const LONGEST_SILENCE = 10_000
/** In characters: nobody wants so much of the same, not even who asked for a hundred lines of it. */
const LONGEST_ECHO = 12_000
/** A call may write an empty map or table, but nobody wants so long a blank. */
const LONGEST_ECHO_IN_CALL = 50_000
const LONGEST_PERIOD = 2_000
const LOOK_EVERY = 1_000
const BEGINNING = 100
/** As JSON writes it too. */
const BLANK = /^(?:\s|\\[nrt])*$/

/** After how many characters the text begins anew, to its end; 0 when it doesn't. */
function periodOf(text: string): number {
  const beginning = text.slice(0, BEGINNING)
  for (let at = text.indexOf(beginning, 1); at > 0 && at <= LONGEST_PERIOD; at = text.indexOf(beginning, at + 1)) {
    if (text.startsWith(text.slice(at))) return at
  }
  return 0
}

/** Of a text that ends in an echo, what came before, and the echo once. */
export function withoutEcho(text: string): string {
  const period = text.length > LONGEST_ECHO ? periodOf(text.slice(-LONGEST_ECHO)) : 0
  if (period === 0) return text
  let start = text.length - LONGEST_ECHO
  while (start > 0 && text[start - 1] === text[start - 1 + period]) start--
  return `${text.slice(0, start + period).toWellFormed()}…`
}

export class EndWatch {
  private readonly window: number
  private tail = ''
  private tokens = 0
  private looked = 0
  /** How long the same has been going on, in characters. */
  private echo = 0

  /** `window`: how much the model takes, in tokens. */
  constructor(window: number) {
    this.window = window
  }

  /** Takes the next piece, of a call or of what is said; why the answer should end here, as the rest of a sentence. */
  take(piece: string, isCall = false): string | undefined {
    this.tokens += estimateTokens(piece)
    this.tail += piece
    this.looked += piece.length
    if (this.tokens > this.window) return 'wrote more than it can keep in mind'
    if (this.looked < LOOK_EVERY || this.tail.length < LONGEST_ECHO) return undefined
    const { looked } = this
    this.looked = 0
    this.tail = this.tail.slice(-LONGEST_ECHO)
    const period = periodOf(this.tail)
    this.echo = period === 0 ? 0 : this.echo + (this.echo === 0 ? LONGEST_ECHO : looked)
    const longest = isCall && !BLANK.test(this.tail.slice(-period)) ? LONGEST_ECHO_IN_CALL : LONGEST_ECHO
    return this.echo >= longest ? 'went on saying the same' : undefined
  }
}
