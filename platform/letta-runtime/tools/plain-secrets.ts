// Secrets whose values are plain words or short: a password such as "sunshine", a setting such as 8080. Ordinary texts have
// the same words, and would be unreadable without them. So it is what surrounds a value that tells whether a secret shows.

interface Occasion {
  /** The arguments of the call whose result it is, as JSON. */
  call: string
  /** A file or folder is called so. */
  isPlace(text: string, at: number, value: string): boolean
}

interface PlainSecret {
  name: string
  value: string
  /** Its name says that it keeps somebody out. */
  isKey: boolean
  /** No text has it by chance; or the call speaks of it, and so its result most likely does, too. */
  isMeant: boolean
  behindName: RegExp
}

/** Shorter ones are everywhere. */
const SHORTEST = 4

/** Every project has them, and they keep nobody out. */
const KNOWN_TO_ALL =
  /^(?:admin|changeme|default|demo|dev|example|guest|mysql|password|postgres|redis|root|secret|test|true|false|user)$/i

const isOwn = (value: string) => value.length >= SHORTEST && !KNOWN_TO_ALL.test(value)
const isOwnWord = (value: string) => isOwn(value) && /\p{L}/u.test(value)

const KEY = /passw|passphrase|pwd|kennwort|secret|token|credential|(?<![a-z])(?:pass|pw|pin|key)(?![a-z])/i

const WORD_OR_NUMBER = /^(?:[\p{L}\s]+|[\d\s.,:]+)$/u

export const literally = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
/** By itself, or right behind the letter of an option, as in -pvalue. */
const asWord = (pattern: string) => `(?:(?<![\\p{L}\\p{N}_])|(?<=\\s-\\p{L}))(?:${pattern})(?![\\p{L}\\p{N}_])`

/** As in NAME=value, "NAME": "value" and | NAME | value |, but not in a comparison. */
const BETWEEN = String.raw`["'\x60\\\])}]*\s*(?:=>|[=:|>,])?\s*["'\x60\\(\[]*`
const behind = (name: string, flags = 'u') => new RegExp(`${name}${BETWEEN}(?:(?:is|value)${BETWEEN})?$`, flags)
const BEHIND_PASSWORD = behind(
  String.raw`(?:[Pp]assw|PASSW|[Pp]wd|PWD|[Pp]ass(?=["']?\s*[=:])|PASS(?=["']?\s*[=:]))\p{L}*`,
)

/** What stands in its line before and behind a value that is no part of a sentence. */
const OPENS = /^\s*["'`\\]*$|[=:|>]\s*["'`\\]*$|[,;"'`]$/
const CLOSES = /^["'`\\]*\s*(?:$|[|<&])|^["'`,;@)\]}]/

/** Enough to tell. */
const AROUND = 200

export class PlainSecrets {
  readonly #secrets: PlainSecret[]
  readonly #all: RegExp
  readonly #isPlace: Occasion['isPlace']

  constructor(values: [name: string, value: string][], { call, isPlace }: Occasion) {
    const words = call.replace(/\\[nrt]/g, ' ')
    const isInCall = (text: string) => new RegExp(asWord(literally(text)), 'u').test(words)
    this.#secrets = values.map(([name, value]) => ({
      name,
      value,
      isKey: KEY.test(name),
      // A model that gives the value itself has it from somewhere else.
      isMeant: (KEY.test(name) && !WORD_OR_NUMBER.test(value)) || (isInCall(name) && !isInCall(value)),
      // Other files have their own lang="en" and port: 3000.
      behindName: behind(asWord(name), isOwnWord(value) ? 'iu' : 'u'),
    }))
    const longestFirst = values.map(([, value]) => value).sort((one, other) => other.length - one.length)
    // What was hidden already stays as it is.
    this.#all = new RegExp(`\\[secret [^\\]\\n]+\\]|${asWord(longestFirst.map(literally).join('|'))}`, 'gu')
    this.#isPlace = isPlace
  }

  hide(text: string, isCutOff: boolean, shown: (name: string) => string): string {
    if (this.#secrets.length === 0) return text
    const hidden = text.replace(this.#all, (value, at) => {
      const before = text.slice(Math.max(0, at - AROUND), at)
      const secrets = this.#secrets.filter(secret => secret.value === value)
      const secret =
        secrets.find(({ behindName }) => behindName.test(before)) ??
        secrets.find(secret => BEHIND_PASSWORD.test(before) || this.#isSetApart(secret, text, at))
      return secret ? shown(secret.name) : value
    })
    return isCutOff ? this.#withoutPiece(hidden, shown) : hidden
  }

  #isSetApart({ value, isKey, isMeant }: PlainSecret, text: string, at: number): boolean {
    if (!(isKey ? isOwn(value) : isMeant && isOwnWord(value))) return false
    const [before = ''] = /.*$/.exec(text.slice(Math.max(0, at - AROUND), at)) ?? []
    const end = at + value.length
    const [after = ''] = /^.*/.exec(text.slice(end, end + AROUND)) ?? []
    return (isMeant || (OPENS.test(before) && CLOSES.test(after))) && !this.#isPlace(text, at, value)
  }

  /** The rest of it was cut away. */
  #withoutPiece(text: string, shown: (name: string) => string): string {
    for (const { name, value, behindName } of this.#secrets) {
      for (let size = value.length - 1; size >= SHORTEST; size--) {
        const start = text.length - size
        if (text.endsWith(value.slice(0, size)) && behindName.test(text.slice(Math.max(0, start - AROUND), start)))
          return text.slice(0, start) + shown(name)
      }
    }
    return text
  }
}
