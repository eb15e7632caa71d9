// A companion's commands know its secrets, and its files may hold them. The model and the transcript only have their names.
import type { ImagePart, TextPart } from '../store/store.ts'
import { literally, PlainSecrets } from './plain-secrets.ts'

/** A value that ordinary texts may hold as well is hidden by what stands around it. */
const SHORTEST = 8
const SHORTEST_MIXED = 6
const LONGEST_WORD = 15
const isPlain = (value: string) =>
  (value.length < SHORTEST && !isMixed(value)) ||
  (value.length <= LONGEST_WORD && /^\p{L}(?:\p{Ll}+|\p{Lu}+)$/u.test(value))

/** As a password is made up. Versions and colours look alike. */
const KINDS = [/\p{Ll}/u, /\p{Lu}/u, /\d/, /[^\p{L}\d\s.,:;/_-]/u]
const isMixed = (value: string) =>
  value.length >= SHORTEST_MIXED && KINDS.filter(kind => kind.test(value)).length >= 3 && !/^#[\da-f]+$/i.test(value)

const LONGEST_PATH = 1_000

/** Less than this of a value that was cut off tells nothing of it. */
const SHORTEST_PIECE = 4

/** As programs print them: as they are, a line of a key alone, or in another program's writing. */
const formsOf = (value: string) => [
  value.trim(),
  ...value.split('\n').map(line => line.trim()),
  JSON.stringify(value).slice(1, -1),
  // In quotes and without, as shells print them.
  value.replace(/[\\$`"]/g, '\\$&'),
  value.replace(/[^\p{L}\p{N}@%+=:,./_-]/gu, '\\$&'),
  encodeURIComponent(value.toWellFormed()),
  Buffer.from(value).toString('base64').replace(/=+$/, ''),
]

/** To the end of the name that a piece of a text is in. */
function pathAround(text: string, at: number, piece: string): string {
  const [before = ''] = /[^\s"'`<>()|:;,=]*$/.exec(text.slice(Math.max(0, at - LONGEST_PATH), at)) ?? []
  const end = at + piece.length
  const [after = ''] = /^[^\s"'`<>()|:;,=/\\]*/.exec(text.slice(end, end + LONGEST_PATH)) ?? []
  return before + piece + after.replace(/\.+$/, '')
}

const shown = (name: string | undefined) => `[secret ${name}]`
const SHOWN = /\[secret ([^\]\n]{1,300})\]/g

/** Also of those that were taken away since the start. Whatever was read before it has to be read again. */
const namesSoFar = new Set<string>()

export class HiddenSecrets {
  readonly #given: Map<string, string>
  /** All that each may be written as, by its name; the longest first. */
  readonly #forms: Map<string, string[]>
  /** The name of each form that isn't to be shown anywhere; the longest first. */
  readonly #hidden: Map<string, string>
  readonly #all: RegExp | null
  readonly #plain: PlainSecrets
  readonly #isPlace: (text: string) => boolean

  /**
   * `isPlace`: a file or folder is called so. That is no secret, and nobody finds it under another name. `call`: the
   * arguments of the call that reads or gives the texts.
   */
  constructor(values: Record<string, string>, isPlace: (text: string) => boolean = () => false, call = '') {
    this.#isPlace = isPlace
    const given = Object.entries(values).map(([name, value]): [string, string] => [name, value.trim()])
    this.#given = new Map(given)
    for (const [name] of given) namesSoFar.add(name)
    const byLength = (one: string, other: string) => other.length - one.length
    const isForm = (form: string, value: string) => !isPlain(form) || (form === value && value !== '')
    this.#forms = new Map(
      given.map(([name, value]) => {
        const forms = new Set(formsOf(value).filter(form => isForm(form, value)))
        return [name, [...forms].sort(byLength)]
      }),
    )
    const isOpen = (name: string) => !isPlain(this.#given.get(name)!) && isPlace(this.#given.get(name)!)
    const hidden = [...this.#forms].flatMap(([name, forms]) =>
      isOpen(name) ? [] : forms.filter(form => !isPlain(form)).map(form => [form, name] as const),
    )
    this.#hidden = new Map(hidden.sort(([one], [other]) => byLength(one, other)))
    const patterns = [...this.#hidden.keys()].map(literally)
    this.#all = patterns.length > 0 ? new RegExp(patterns.join('|'), 'g') : null
    const plain = given.filter(([, value]) => value !== '' && isPlain(value))
    const isPlaceThere = (text: string, at: number, value: string) => isPlace(pathAround(text, at, value))
    this.#plain = new PlainSecrets(plain, { call, isPlace: isPlaceThere })
  }

  /** `cut`: where more of the text was cut away, a piece of a secret may be left. */
  hide(text: string, cut: { start?: boolean; end?: boolean } = {}): string {
    const isShown = (form: string, at: number) => this.#isPlace(pathAround(text, at, form))
    const clear = this.#all
      ? text.replace(this.#all, (form, at) => (isShown(form, at) ? form : shown(this.#hidden.get(form))))
      : text
    let hidden = this.#plain.hide(clear, cut.end === true, shown)
    if (cut.end) {
      const [name, length] = this.#longestPiece((form, size) => hidden.endsWith(form.slice(0, size)))
      if (length > 0) hidden = hidden.slice(0, -length) + shown(name)
    }
    if (cut.start) {
      const [name, length] = this.#longestPiece((form, size) => hidden.startsWith(form.slice(-size)))
      if (length > 0) hidden = shown(name) + hidden.slice(length)
    }
    return hidden
  }

  #longestPiece(isThere: (form: string, size: number) => boolean): [name: string, length: number] {
    let longest: [string, number] = ['', 0]
    for (const [form, name] of this.#hidden) {
      for (let size = form.length - 1; size >= SHORTEST_PIECE && size > longest[1]; size--) {
        if (isThere(form, size)) longest = [name, size]
      }
    }
    return longest
  }

  hideIn(parts: (TextPart | ImagePart)[]): (TextPart | ImagePart)[] {
    return parts.map(part => (part.type === 'text' ? { ...part, text: this.hide(part.text) } : part))
  }

  /**
   * A model that changes a file writes a secret as it was shown. Here the value takes that place again, when the file has
   * it already: a secret gets nowhere by this.
   */
  restore(text: string, isInFile: (value: string) => boolean): string {
    return text.replace(SHOWN, (words, name) => {
      // Files are shown line by line.
      const forms = (this.#forms.get(name) ?? []).filter(form => !form.includes('\n') && isInFile(form))
      // A part of another form is in the file with it.
      const [value, other] = forms.filter((form, at) => !forms.slice(0, at).some(longer => longer.includes(form)))
      if (other !== undefined)
        throw new Error(`The file has ${words} in several forms. Leave its lines out of the change, or use a command.`)
      return value ?? words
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

  /** A search makes no new names, and a pattern may begin with anything. */
  restorePattern(pattern: string): string {
    const restored = pattern.replace(SHOWN, (words, name) => {
      const value = this.#given.get(name)
      return value === undefined ? words : value.replace(/[*?[{}]/g, '[$&]')
    })
    this.refuseNames(restored)
    return restored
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
