// Which words a text and a question have in common, whatever their script. The window, the runtime and the account's
// service search with the same rules.

/** Letters that no norm takes apart into a plain one and its mark. */
const PLAIN: Record<string, string> = {
  ł: 'l',
  ø: 'o',
  đ: 'd',
  ð: 'd',
  ħ: 'h',
  ŧ: 't',
  ı: 'i',
  þ: 'th',
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
}

/** In the scripts of Europe people leave out the marks of letters. In others these tell one word from another. */
const withoutMarks = (text: string) =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .normalize('NFC')
    .replace(/[łøđðħŧıþßæœ]/g, letter => PLAIN[letter]!)

/** The same letters in one form, whoever wrote them: "Jose" is "José". It may be longer or shorter than the text. */
export const comparable = (text: string) => {
  const small = text.toLowerCase()
  return /[^\0-\x7f]/.test(small) ? withoutMarks(small) : small
}

const PIECE = 1_000

/** Where in the text itself something begins that stands at this place of its comparable form. */
export function placeInText(text: string, place: number): number {
  let from = 0
  let left = place
  for (; from + PIECE < text.length; from += PIECE) {
    const { length } = comparable(text.slice(from, from + PIECE))
    if (length > left) break
    left -= length
  }
  let [first, last] = [from, Math.min(from + PIECE, text.length)]
  while (first < last) {
    const middle = (first + last) >> 1
    if (comparable(text.slice(from, middle + 1)).length > left) last = middle
    else first = middle + 1
  }
  return first
}

/** Say nothing about what somebody looks for. */
const COMMON = new Set(
  'a about all am an and any anything are as at be been but by call called can could did do does everything for from had has have he how if in is it its just know ll me my no not of on or our re remember say she so something still tell that the their them there they thing this to told us ve was we were what when where which who why will with would you your'.split(
    ' ',
  ),
)

/** In these scripts nothing marks where a word ends. */
const UNSPACED =
  /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}\p{sc=Tibetan}]/u
/** In these an article or a particle is written as part of its word. */
const JOINED = /[\p{sc=Hangul}\p{sc=Arabic}\p{sc=Hebrew}]/u
const AFFIX = /^(?:ال|ה)(?=.{3})|(?<=..)(?:에서|으로|은|는|이|가|을|를|의|에|로|와|과|도)$/gu

let segmenter: Intl.Segmenter | undefined

/** A single sign or a few hiragana are mostly grammar; they count where there is nothing else. */
function segmentsOf(run: string): string[] {
  segmenter ??= new Intl.Segmenter(undefined, { granularity: 'word' })
  const segments = [...segmenter.segment(run)].map(({ segment }) => segment)
  const telling = segments.filter(segment => segment.length > 1 && !/^\p{sc=Hiragana}+$/u.test(segment))
  return telling.length > 0 ? telling : segments
}

/** "Allergies" and "allergy" are one word. */
const stemOf = (word: string) => word.replace(/s$/, '').replace(/(?<=..)(?:ie|y)$/, '')

/** Vowel signs belong to their word. */
const runsOf = (text: string) =>
  text
    .normalize('NFC')
    .toLowerCase()
    .match(/[\p{L}\p{M}\p{N}]+/gu) ?? []

/** People write "E-Mail" and "email", "Wi-Fi" and "wifi". */
const joined = (text: string) => text.replace(/-(?<=(?<![\p{L}\p{N}])\p{L}{1,2}-)(?=\p{L})/gu, '')

/** The words of a question that count, each by its stem and once. */
export const wordsOf = (question: string): string[] => [
  ...new Set(
    [question, joined(question)]
      .flatMap(runsOf)
      .filter(run => !COMMON.has(run) && !/^[a-z]$/.test(run))
      .map(comparable)
      .flatMap(run => (UNSPACED.test(run) ? segmentsOf(run) : [stemOf(run.replace(AFFIX, ''))])),
  ),
]

const LETTER = '[\\p{L}\\p{M}\\p{N}]'

/** Gives where a comparable text has the word, or -1. */
function finderOf(word: string): (plain: string) => number {
  if (UNSPACED.test(word) || JOINED.test(word)) return plain => plain.indexOf(word)
  const whole = new RegExp(`(?<!${LETTER})${word}(?:s|ys?|ies?)?(?!${LETTER})`, 'u')
  return plain => (plain.includes(word) ? plain.search(whole) : -1)
}

/** Which of the words a text has. */
type Found = number[]

/** How much texts have of some words. One that most of the texts have tells little, in whatever language. */
export class WordWeights {
  readonly #finders: ((plain: string) => number)[]
  readonly #met: number[]
  #texts = 0

  constructor(words: string[]) {
    this.#finders = words.map(finderOf)
    this.#met = words.map(() => 0)
  }

  find(text: string): Found {
    const plain = comparable(text)
    const forms = [...new Set([plain, joined(plain)])]
    return this.#finders.flatMap((find, word) => (forms.some(form => find(form) >= 0) ? word : []))
  }

  /** To be asked once of each text that is searched: all of them tell how common a word is. */
  count(text: string): Found {
    const found = this.find(text)
    this.#texts++
    for (const word of found) this.#met[word]!++
    return found
  }

  /** By all that was counted so far. A whole number, so that equals are equal. */
  weigh = (found: Found): number => found.reduce((sum, word) => sum + this.#weightOf(word), 0)

  get heaviest(): number {
    return Math.max(0, ...this.#met.map((times, word) => (times > 0 ? this.#weightOf(word) : 0)))
  }

  #weightOf = (word: number) => Math.round(10 * Math.log2(1 + this.#texts / Math.max(1, this.#met[word]!)))
}

/** These words in a row, and no part of a longer one where the script marks the ends of words. */
function phraseOf(words: string[]): RegExp {
  const phrase = words.map(word => word.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')).join('\\s+')
  const isOpen = (end: RegExp) => {
    const letter = end.exec(words.join(' '))?.[0] ?? ''
    return letter === '' || UNSPACED.test(letter) || JOINED.test(letter)
  }
  const before = isOpen(/^[\p{L}\p{N}]/u) ? '' : `(?<!${LETTER})`
  const behind = isOpen(/[\p{L}\p{N}]$/u) ? '' : `(?!${LETTER})`
  return new RegExp(before + phrase + behind, 'u')
}

/** What a text has of a query. */
export interface Look {
  found: Found
  /** As `isWhole` says it. */
  isWhole: boolean
  isWordForWord: boolean
}

export interface Match {
  /** Whether everything that was searched for stands there as it was written, in any order. */
  isWhole(text: string): boolean
  /** To be asked once of each text; null where it has nothing. */
  look(text: string): Look | null
  /**
   * Most for what stands there word for word. Less for a whole text in which some are parts of other words, as "Tim" of
   * "time"; else by the words that count. To be compared when all texts were looked at.
   */
  weigh(look: Look): number
  /** Where what was searched for begins, or else the most of its words; -1 where there is none. */
  placeIn(text: string): number
}

/** In a long text, so much is compared with the rest of it. */
const PART = 300

export function matchFor(query: string): Match {
  // Some put what they search for in quotation marks.
  const [, quoted = query] = /^\s*["“„«](.+)["“”»]\s*$/s.exec(query) ?? []
  const written = comparable(quoted).split(/\s+/).filter(Boolean)
  const words = wordsOf(quoted)
  const weights = new WordWeights(words)
  const phrase = phraseOf(written)
  const isWhole = (text: string) => {
    const plain = comparable(text)
    return written.length > 0 && written.every(word => plain.includes(word))
  }
  const firstOf = (plain: string, finders: ((plain: string) => number)[]) =>
    Math.min(...finders.map(find => find(plain)).filter(place => place >= 0))
  return {
    isWhole,
    look(text) {
      const look = { found: weights.count(text), isWhole: isWhole(text) }
      if (!look.isWhole && look.found.length === 0) return null
      const isFull = look.isWhole && look.found.length === words.length
      return { ...look, isWordForWord: isFull && phrase.test(comparable(text)) }
    },
    weigh({ found, isWhole, isWordForWord }) {
      if (!isWhole) return weights.weigh(found)
      return weights.weigh([...words.keys()]) + 1 + weights.weigh(found) + Number(isWordForWord)
    },
    placeIn(text) {
      const plain = comparable(text)
      let place = plain.search(phrase)
      if (place === -1) {
        const inText = new WordWeights(words)
        const starts = Array.from({ length: Math.ceil((2 * plain.length) / PART) }, (_, index) => (index * PART) / 2)
        const parts = starts.map(start => ({ start, found: inText.count(plain.slice(start, start + PART)) }))
        const heaviest = Math.max(...parts.map(({ found }) => inText.weigh(found)))
        const { start } = parts.find(({ found }) => inText.weigh(found) === heaviest) ?? { start: 0 }
        place = start + firstOf(plain.slice(start), words.map(finderOf))
      }
      if (place === Infinity)
        place = firstOf(
          plain,
          written.map(word => text => text.indexOf(word)),
        )
      return place === Infinity ? -1 : placeInText(text, place)
    },
  }
}
