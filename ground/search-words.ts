// Which words a text and a question have in common, whatever their script. The window, the runtime and the account's
// service search with the same rules.
import { literally } from './lookalikes.ts'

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
  // Copied from PDFs.
  ﬀ: 'ff',
  ﬁ: 'fi',
  ﬂ: 'fl',
  ﬃ: 'ffi',
  ﬄ: 'ffl',
  // Where a web page may break a word.
  '\u00ad': '',
}

/** In the scripts of Europe people leave out the marks of letters. In others these tell one word from another. */
const withoutMarks = (text: string) =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .normalize('NFC')
    .replace(/[łøđðħŧıþßæœﬀ-ﬄ\u00ad]/g, letter => PLAIN[letter]!)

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
  'a about all am an and any anything are as at be been but by call called can could did do does everything for from had has have he how hows if in is it its just know ll me my no not of on or our please re remember said say she so something still tell thanks that the their them there they thing this to told us ve was we were what whats when whens where wheres which who whos why will with would you your'.split(
    ' ',
  ),
)

/** The same in other languages. Left out is what may be a name or means something in English: "Mia", "war". */
const COMMON_ELSEWHERE = [
  'der die das den dem des ein eine einen einer und oder ist sind hat wie wo wann wer wem wen warum welche welcher welches ich du er sie es wir ihr mir mich dir dich mein meine dein deine sein seine ihre von vom zu zum zur mit für auf aus bei beim im nicht heißt gibt',
  'le la les un une des du de et ou où est sont qui que quoi quel quelle quels quelles quand comment pourquoi je tu il elle nous vous ils mon ma mes ton ta tes sa ses au aux à dans avec pour sur par ne pas ce cette appelle',
  'el la los las un una de del al en con por para es está que qué quién cuál cuándo dónde cómo mi mis tu tus su sus se lo le hay tiene llama',
  'os um uma de da dos das em na nos nas é está com por para que quem qual quando onde como meu minha seu sua ao se não tem chama',
  'il lo la gli le un uno una di del della dei delle da nel nella con per su è sono che chi quale quando dove cosa mio tuo tua suo sua si non ha chiama',
  'de het een en van op aan met voor zijn wat waar wie wanneer hoe welke ik je jij hij zij ze wij mijn jouw uw niet er heet heeft',
  'jest są na się nie co kto gdzie kiedy jak jaki jaka jakie czy mój moja moje twój twoja ten ta dla od ma nazywa',
  'и в на с у к о из за по не что кто где когда как какой какая какое какие это мой моя моё мои твой твоя его её мне меня есть ли зовут',
  've bir bu şu ne mi mı kim nerede nasıl hangi için ile benim senin var',
  'yang di ke dari apa siapa mana kapan ini itu saya aku kamu untuk dengan adalah',
  'है हैं का की के में को से और क्या कौन कहाँ कब कैसे मेरा मेरी मेरे था थी पर यह वह',
  'في من على ما هو هي هل إلى عن كيف مع متى أين هذا هذه',
].map(words => new Set(comparable(words).split(' ')))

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
const stemOf = (word: string) => word.replace(/(?<=..)s$/, '').replace(/(?<=..)(?:ie|y)$/, '')

/** Its singular and its plural: "Amy" isn't "am", and a "bus" isn't what you "buy". */
const numbersOf = (word: string) => stemOf(word) + (/(?:ie|y)s?$/.test(word.slice(2)) ? '(?:y|ie)s?' : 's?')

/** Longer than most: who cooks likes "cooking", and who marries was "married". */
const VERB = 'ing|ied'
const IS_VERB = new RegExp(`(?:${VERB})$`)

/** What a word has in common with its other forms, in most languages. */
const beginningOf = (word: string) => word.slice(0, Math.max(4, word.length - (IS_VERB.test(word) ? 3 : 2)))

/** After what they have in common, either may have two letters of its own: "Hunde" is a "Hund", and "hundert" isn't. */
const othersOf = (word: string) => {
  const beginning = beginningOf(word)
  return `${beginning}${word.slice(beginning.length).replace(/./g, '$&?')}(?:\\p{L}{0,2}|${VERB})`
}

/** Vowel signs belong to their word. */
const runsOf = (text: string) =>
  text
    .normalize('NFC')
    .replaceAll('\u00ad', '')
    .toLowerCase()
    .match(/[\p{L}\p{M}\p{N}]+/gu) ?? []

/** People write "E-Mail" and "email", "Wi-Fi" and "wifi". */
const joined = (text: string) => text.replace(/-(?<=(?<![\p{L}\p{N}])\p{L}{1,2}-)(?=\p{L})/gu, '')

/** Beside its numbers, or the 4th of December would be as good as the 12th of April. "2026-04" is in all days of April. */
const daysOf = (text: string) => text.match(/\b\d{4}-\d\d(?:-\d\d)?\b/g) ?? []

/** The words of a question that count, each once. */
export function wordsOf(question: string): string[] {
  const runs = new Set(
    [...[question, joined(question)].flatMap(runsOf), ...daysOf(question)]
      .filter(run => !COMMON.has(run) && !/^[a-z]$/.test(run))
      .map(comparable),
  )
  // One alone, as "die" or "LA", may be what is looked for; two tell the question's language.
  const languages = COMMON_ELSEWHERE.filter(words => runs.intersection(words).size > 1)
  const telling = [...runs].filter(run => !languages.some(words => words.has(run)))
  const counting = telling.length > 0 ? telling : [...runs]
  return [...new Set(counting.flatMap(run => (UNSPACED.test(run) ? segmentsOf(run) : [run.replace(AFFIX, '')])))]
}

const LETTER = '[\\p{L}\\p{M}\\p{N}]'

const isPartOfOthers = (word: string) => UNSPACED.test(word) || JOINED.test(word)

/** The beginning that all forms of a word share. A comparable text without it has none of them. */
export const rootOf = (word: string): string =>
  isPartOfOthers(word) ? word : word.slice(0, Math.min(stemOf(word).length, beginningOf(word).length))

/**
 * Each gives where a comparable text has the word, or -1. The first looks for its singular and plural, the second for any
 * word that begins like it.
 */
function findersOf(word: string): ((plain: string) => number)[] {
  if (isPartOfOthers(word)) return [plain => plain.indexOf(word)]
  const root = rootOf(word)
  const mayEndOtherwise = /^\p{L}{4,}$/u.test(word)
  const forms = [numbersOf(word), ...(mayEndOtherwise ? [othersOf(word)] : [])]
  return forms.map(form => {
    const whole = new RegExp(`(?<!${LETTER})${form}(?!${LETTER})`, 'u')
    return plain => (plain.includes(root) ? plain.search(whole) : -1)
  })
}

/** A word that a text has, and where in its comparable form. */
interface Found {
  word: number
  at: number
  /** 1, or less for another form of it: "Paul" isn't "Paula", but "Katzen" are more than one "Katze". */
  share: number
}

/** How much texts have of some words. One that most of the texts have tells little, in whatever language. */
export class WordWeights {
  readonly #finders: ((plain: string) => number)[][]
  readonly #met: number[]
  #texts = 0

  constructor(words: string[]) {
    this.#finders = words.map(findersOf)
    this.#met = words.map(() => 0)
  }

  find(text: string): Found[] {
    const plain = comparable(text)
    const written = [...new Set([plain, joined(plain)])]
    return this.#finders.flatMap((finders, word) => {
      for (const [form, find] of finders.entries()) {
        const at = Math.max(...written.map(find))
        if (at >= 0) return { word, at, share: 1 / (form + 1) }
      }
      return []
    })
  }

  /** To be asked once of each text that is searched: all of them tell how common a word is. */
  count(text: string): Found[] {
    const found = this.find(text)
    this.#texts++
    for (const { word } of found) this.#met[word]!++
    return found
  }

  /** By all that was counted so far. Sums of halves, so that equals are equal. */
  weigh = (found: Found[]): number => found.reduce((sum, { word, share }) => sum + share * this.#weightOf(word), 0)

  get heaviest(): number {
    return Math.max(0, ...this.#met.map((times, word) => (times > 0 ? this.#weightOf(word) : 0)))
  }

  /** What a text has that has all of them. */
  get whole(): number {
    return this.#met.reduce((sum, _, word) => sum + this.#weightOf(word), 0)
  }

  #weightOf = (word: number) => Math.round(10 * Math.log2(1 + this.#texts / Math.max(1, this.#met[word]!)))
}

/** These words in a row, and no part of a longer one where the script marks the ends of words. */
function phraseOf(words: string[]): RegExp {
  const phrase = words.map(literally).join('\\s+')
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
  found: Found[]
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
   * By the words that count. In a whole text the others are parts of longer ones, as "Tim" of "time", and count half. To be
   * compared when all texts were looked at.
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
  return {
    isWhole,
    look(text) {
      const look = { found: weights.count(text), isWhole: isWhole(text) }
      if (!look.isWhole && look.found.length === 0) return null
      return { ...look, isWordForWord: look.isWhole && phrase.test(comparable(text)) }
    },
    weigh({ found, isWhole, isWordForWord }) {
      const weight = weights.weigh(found)
      return isWhole ? (weight + weights.whole) / 2 + 1 + Number(isWordForWord) : weight
    },
    placeIn(text) {
      const plain = comparable(text)
      const exact = plain.search(phrase)
      if (exact >= 0) return placeInText(text, exact)
      const inText = new WordWeights(words)
      const parts = Array.from({ length: Math.ceil((2 * plain.length) / PART) }, (_, index) => {
        const start = (index * PART) / 2
        return inText.count(plain.slice(start, start + PART)).map(found => ({ ...found, at: start + found.at }))
      })
      const [best = []] = parts.toSorted((one, other) => inText.weigh(other) - inText.weigh(one))
      const places = best.length > 0 ? best.map(({ at }) => at) : written.map(word => plain.indexOf(word))
      const first = Math.min(...places.filter(at => at >= 0))
      return first === Infinity ? -1 : placeInText(text, first)
    },
  }
}
