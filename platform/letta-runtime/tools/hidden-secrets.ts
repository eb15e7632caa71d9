// A companion's commands know its secrets, and its files may hold them. The model and the transcript only have their names.
//
// A value that no text has by chance is hidden everywhere. Any other, such as a year, a word or an address, is hidden only
// where it shows as that secret: right behind its own name, where any password would stand, and in the result of a command
// that uses that name.

import { literally } from '../../../ground/lookalikes.ts'
import { NOT_FOUND } from '../../../ground/notes/replace-text.ts'
import type { ImagePart, TextPart } from '../store/store.ts'
import { formsOf, isKey, isUnmistakable, partsOf } from './secret-forms.ts'

/** What is switched off is no secret. */
const OFF = /^(?:|none|null|undefined|true|false|yes|no|on|off)$/i

/** Shorter ones are everywhere. */
const SHORTEST_USED = 4

/** Less than this of a value that was cut off tells nothing of it. */
const SHORTEST_PIECE = 4

/** Enough of a line to find the name in it. */
const AROUND = 400

const shown = (name: string) => `[secret ${name}]`
const SHOWN = /\[secret ([^[\]\n]{1,300})\]/g
const isMentioned = (text: string) => text.includes('[secret ')

const END = '(?![\\p{L}\\p{N}_])'
/** The form comes first, since most places of a text don't have it. */
const asWord = (form: string, before = '') => `${form}(?<=(?<![\\p{L}\\p{N}_])${before}${form})${END}`
const inAnyCase = (text: string) =>
  text.replace(/\p{L}/gu, letter => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)

/** As in NAME=value, NAME: value and "NAME": "value". */
const BETWEEN = String.raw`\\?["'\x60]?[ \t]*(?:=>|[=:])[ \t]*\\?["'\x60]?`

const PASSWORD = 'password|passwort|passphrase|passwd|kennwort'
const IS_PASSWORD = new RegExp(`^(?:${PASSWORD})$`, 'i')
/** What stands before and behind one, as in "pass: …", "--password …" and "https://ana:…@". */
const AS_PASSWORD = [
  [`(?:${inAnyCase(`${PASSWORD}|pass|pwd|psk|pin`)})${BETWEEN}`, END],
  [`(?:${inAnyCase(PASSWORD)})[ \\t]+["']?`, END],
  [':\\/\\/[^\\s/:@]*:', '(?=@)'],
]

/** Also of those that were taken away since the start. Whatever was read before it has to be read again. */
const namesSoFar = new Set<string>()

interface Found {
  at: number
  /** As it is written there. */
  form: string
  name: string
}

interface Written extends Omit<Found, 'at'> {
  /** The signs right before and behind it, such as quotes: they tell one place in a text from another. */
  signs: string
}

export class HiddenSecrets {
  readonly #given: Map<string, string>
  /** Those that it may find, in the order of its groups. */
  readonly #forms: { name: string; forms: string[] }[]
  readonly #all: RegExp
  readonly #isPlace: (text: string) => boolean

  /** `isPlace`: a file or folder is called so, and is found under no other name. `command`: whose result is to be shown. */
  constructor(values: Record<string, string>, isPlace: (text: string) => boolean = () => false, command = '') {
    this.#isPlace = isPlace
    const given = Object.entries(values).map(([name, value]): [string, string] => [name, value.trim()])
    this.#given = new Map(given)
    for (const [name] of given) namesSoFar.add(name)
    const longestFirst = given
      .filter(([, value]) => !OFF.test(value))
      .sort(([, one], [, other]) => other.length - one.length)
    const wholes = longestFirst.map(([name, value]) => ({ name, value, forms: formsOf(value) }))
    // Behind them all: what is a part of one secret may be another one.
    const parts = longestFirst.map(([name, value]) => ({ name, forms: partsOf(value) }))
    this.#forms = [...wholes, ...parts.filter(({ forms }) => forms.length > 0)]
    const patterns = [
      ...wholes.map(({ name, value, forms }) => {
        if (isUnmistakable(name, value) && !isPlace(value)) return forms.map(literally)
        const word = literally(value)
        const own = isKey(name) ? inAnyCase(literally(name)) : literally(name)
        const holds = (text: string) => new RegExp(text, 'u').test(command)
        // Of a word that the command has itself, as the name of a user, nobody learns more.
        const isUsed = holds(`${asWord(literally(name))}(?!=)`) && !holds(asWord(word))
        const used = isUsed ? forms.filter(form => form.length >= SHORTEST_USED) : []
        // Programs write "password: password", too.
        const asPassword =
          isKey(name) && !IS_PASSWORD.test(value)
            ? AS_PASSWORD.map(([before, end]) => `${word}(?<=${before}${word})${end}`)
            : []
        const behindName = forms.map(form => asWord(literally(form), own + BETWEEN))
        return [...behindName, ...asPassword, ...used.map(form => asWord(literally(form)))]
      }),
      ...this.#forms.slice(wholes.length).map(({ forms }) => forms.map(literally)),
    ]
    // What was hidden already stays as it is.
    const hidden = `\\[secret (${given.map(([name]) => literally(name)).join('|') || '(?!)'})\\]`
    this.#all = new RegExp([hidden, ...patterns.map(forms => `(${forms.join('|')})`)].join('|'), 'gu')
  }

  /** `cut`: where more of the text was cut away, a piece of a secret may be left. */
  hide(text: string, cut: { start?: boolean; end?: boolean } = {}): string {
    const start = cut.start ? this.#missing(text, true) : ''
    const end = cut.end ? this.#missing(text, false) : ''
    return this.#show(start + text + end)
  }

  #show(text: string, found?: Found[]): string {
    return text.replace(this.#all, (form: string, written: string | undefined, ...rest: unknown[]) => {
      const name = written ?? this.#forms[rest.findIndex(group => group !== undefined)]!.name
      found?.push({ at: rest[this.#forms.length] as number, form, name })
      return shown(name)
    })
  }

  /** What makes the piece of a secret whole that a cut has left. */
  #missing(text: string, isStart: boolean): string {
    const edge = isStart ? text.slice(0, AROUND) : text.slice(-AROUND)
    let longest = SHORTEST_PIECE - 1
    let missing = ''
    for (const { name, forms } of this.#forms) {
      for (const form of forms) {
        for (let size = Math.min(form.length - 1, edge.length); size > longest; size--) {
          if (!(isStart ? edge.startsWith(form.slice(-size)) : edge.endsWith(form.slice(0, size)))) continue
          const rest = isStart ? form.slice(0, -size) : form.slice(size)
          const whole = this.#show(isStart ? rest + edge : edge + rest)
          if (!(isStart ? whole.startsWith(shown(name)) : whole.endsWith(shown(name)))) continue
          longest = size
          missing = rest
        }
      }
    }
    return missing
  }

  hideIn(parts: (TextPart | ImagePart)[]): (TextPart | ImagePart)[] {
    return parts.map(part => (part.type === 'text' ? { ...part, text: this.hide(part.text) } : part))
  }

  /** As they were shown with this piece of a file: a search or a command that named a secret has hidden more of it. */
  thatShow(piece: string, file: string): HiddenSecrets {
    if (!isMentioned(piece) || this.#showLines(plainBreaks(file), []).includes(plainBreaks(piece))) return this
    const named = Array.from(piece.matchAll(SHOWN), ([, name]) => name)
    return new HiddenSecrets(Object.fromEntries(this.#given), this.#isPlace, named.join(' '))
  }

  /** What stands in the file where the model has read this piece of it. */
  original(piece: string, file: string): string {
    if (!isMentioned(piece)) return piece
    const [wanted, text] = [plainBreaks(piece), plainBreaks(file)]
    const found: Found[] = []
    const asShown = this.#showLines(text, found)
    const originals = new Set<string>()
    let passed = 0
    let longer = 0
    const placeOf = (place: number) => {
      for (let next = found[passed]; next && next.at + longer < place; next = found[++passed])
        longer += shown(next.name).length - next.form.length
      return place - longer
    }
    for (let at = asShown.indexOf(wanted); at >= 0; at = asShown.indexOf(wanted, at + wanted.length))
      originals.add(text.slice(placeOf(at), placeOf(at + wanted.length)))
    if (originals.size > 1)
      throw new Error(
        'The text to replace stands there several times, with a secret in several forms. Give more of what surrounds it.',
      )
    const [original] = originals
    if (original === undefined) throw new Error(NOT_FOUND)
    return original
  }

  /** Files are shown line by line. */
  #showLines(text: string, found: Found[]): string {
    let start = 0
    const lines = text.split('\n').map(line => {
      const inLine: Found[] = []
      const asShown = this.#show(line, inLine)
      for (const one of inLine) found.push({ ...one, at: start + one.at })
      start += line.length + 1
      return asShown
    })
    return lines.join('\n')
  }

  /** Of each secret that is shown in a text: which it is, and between what signs. Addresses write one in their own way. */
  #signsIn(text: string): string[] {
    const shown = [...text.matchAll(SHOWN)].filter(([, name]) => this.#given.has(name!))
    return shown.map(({ 0: words, 1: name, index }) => {
      const before = text.slice(Math.max(0, index - AROUND), index)
      const [opening] = /[^\p{L}\p{N}\n]*$/u.exec(before)!
      const closing = text[index + words.length] ?? ''
      return JSON.stringify([name, IN_ADDRESS.test(before), opening.replace(/\s/g, ''), closing.trim()])
    })
  }

  /**
   * A model that changes a file writes a secret as it was shown. Here the value takes that place again, when `known` has it
   * already: a secret gets nowhere by this. It is written as it was between the same signs, in the `replaced` text or else
   * anywhere. Where nothing tells how that place wants it written, it is refused: nobody would see that it had become wrong.
   */
  restore(text: string, replaced: string, known = replaced, isProse = false): string {
    if (!isMentioned(text)) return text
    const [here, everywhere] = [replaced, known].map(before => {
      const found: Found[] = []
      const signs = this.#signsIn(this.#showLines(before, found))
      return found.map(({ form, name }, index) => ({ form, name, signs: signs[index] }))
    }) as [Written[], Written[]]
    const wanted = this.#signsIn(text)
    let passed = 0
    return text.replace(SHOWN, (words, name, at: number) => {
      const value = this.#given.get(name)
      if (value === undefined) return words
      const signs = wanted[passed++]
      const isAlike = (one: Written) => one.signs === signs
      const alike = here.some(isAlike) ? here.filter(isAlike) : everywhere.filter(isAlike)
      if (new Set(alike.map(({ form }) => form)).size === 1) return alike[0]!.form
      // The lines of a key.
      if (alike.length > 0 && alike.length === wanted.filter(other => other === signs).length)
        return alike[wanted.slice(0, passed - 1).filter(other => other === signs).length]!.form
      if (alike.length > 0)
        throw new Error(`The file has ${words} in several forms. Leave its lines out of the change, or use a command.`)
      const others = everywhere.filter(one => one.name === name && one.form !== words)
      if (others.length === 0) return words
      const isPlain = others.every(({ form }) => form === value)
      if (isPlain && (isProse || !needsWriting(value, text.slice(0, at)))) return value
      throw new Error(
        `Nothing was done: ${words} may have to be written in another way in its new place. Leave what stands right before and behind it in its line as it was, or use a command, which finds the value in its environment as ${name}.`,
      )
    })
  }

  /** The value itself stands in a path where a file or folder has that name already: a new one would give it away. */
  restorePath(path: string): string {
    let restored = ''
    for (const name of path.split(/(?<=[\\/])/)) {
      const whole = restored + name.replace(SHOWN, (words, secret) => this.#given.get(secret) ?? words)
      restored = this.#isPlace(whole) ? whole : restored + name
    }
    this.refuseNames(restored)
    return restored
  }

  /** Of names. A search makes no new ones, and a pattern may begin with anything. */
  restorePattern(pattern: string): string {
    const restored = pattern.replace(SHOWN, (words, name) => {
      const value = this.#given.get(name)
      return value === undefined ? words : value.replace(/[*?[{}]/g, '[$&]')
    })
    this.refuseNames(restored)
    return restored
  }

  /** Of a text. What is found by a secret's name is shown by it too. */
  restoreSearch(pattern: string): { pattern: string; secrets: HiddenSecrets } {
    if (!isMentioned(pattern)) return { pattern, secrets: this }
    const restored = pattern.replace(/\\?\[secret ([^\]\n\\]{1,300})\\?\]/g, (_, name) => {
      const forms = this.#forms
        .flatMap(one => (one.name === name ? one.forms : []))
        .filter(form => !form.includes('\n'))
      return `(?:${[shown(name), ...forms].map(form => edge(form[0]) + literally(form) + edge(form.at(-1))).join('|')})`
    })
    return { pattern: restored, secrets: new HiddenSecrets(Object.fromEntries(this.#given), this.#isPlace, pattern) }
  }

  /**
   * Fails where a text would put a secret's name, as it was shown, in the place of its value. What holds these words
   * already, may go on holding them.
   */
  refuseNames(text: string, isThere: (words: string) => boolean = () => false): void {
    for (const [words, name = ''] of text.matchAll(SHOWN)) {
      const isKnown = this.#given.has(name)
      if (!namesSoFar.has(name) || isThere(words)) continue
      const instead = isKnown
        ? `Edit and Write leave the value in a file that has it; a command finds it in its environment as ${name}.`
        : 'It is no secret of yours any more: read again where it stood.'
      throw new Error(
        `Nothing was done: “${words}” only stands for a value that you weren’t shown, and these words would take its place. ${instead} Where you only speak of it, leave out the brackets.`,
      )
    }
  }
}

/** Signs that mean something to JSON, YAML, XML or a shell; in an address most do. */
const needsWriting = (value: string, before: string) =>
  /["'\\$`<>&#;|(){}[\]*\s]|^[@%:!,~-]|[:,]$/.test(value) ||
  (IN_ADDRESS.test(before.slice(-AROUND)) && encodeURIComponent(value) !== value)

const IN_ADDRESS = /(?::\/\/[^\s"'`<>]*|[?&][\w.-]+=)$/

const plainBreaks = (text: string) => text.replaceAll('\r\n', '\n')

/** For the search program. */
const edge = (character = '') => (/[\p{L}\p{N}_]/u.test(character) ? '\\b' : '')
