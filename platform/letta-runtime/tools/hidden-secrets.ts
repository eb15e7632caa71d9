// A companion's commands know its secrets, and its files may hold them. The model and the transcript only have their names.
import type { ImagePart, TextPart } from '../store/store.ts'

/** People keep settings there too. A shorter value, or a plain word, is in every other file and keeps nobody out. */
const SHORTEST = 8
const LONGEST_WORD = 15
const isOrdinary = (value: string) =>
  value.length < SHORTEST || (value.length <= LONGEST_WORD && /^\p{L}(?:\p{Ll}+|\p{Lu}+)$/u.test(value))

const LONGEST_PATH = 1_000

/** Less than this of a value that was cut off tells nothing of it. */
const SHORTEST_PIECE = 4

/** As programs print them: as they are, a line of a key alone, or in another program's writing. */
const formsOf = (value: string) => [
  value.trim(),
  ...value.split('\n').map(line => line.trim()),
  JSON.stringify(value).slice(1, -1),
  encodeURIComponent(value.toWellFormed()),
  Buffer.from(value).toString('base64').replace(/=+$/, ''),
]

const literally = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

/** To the end of the name that a piece of a text is in. */
function pathAround(text: string, at: number, piece: string): string {
  const [before = ''] = /[^\s"'`<>()|:;,=]*$/.exec(text.slice(Math.max(0, at - LONGEST_PATH), at)) ?? []
  const end = at + piece.length
  const [after = ''] = /^[^\s"'`<>()|:;,=/\\]*/.exec(text.slice(end, end + LONGEST_PATH)) ?? []
  return before + piece + after.replace(/\.+$/, '')
}

const shown = (name: string | undefined) => `[secret ${name}]`
const SHOWN = /\[secret ([^\]\n]{1,300})\]/g

export class HiddenSecrets {
  readonly #given: Map<string, string>
  /** The name of each, by all that it may be written as; the longest first. */
  readonly #names: Map<string, string>
  /** Those of them that aren't to be shown. */
  readonly #hidden: Map<string, string>
  readonly #all: RegExp | null
  readonly #isPlace: (text: string) => boolean

  /** `isPlace`: a file or folder is called so. That is no secret, and nobody finds it under another name. */
  constructor(values: Record<string, string>, isPlace: (text: string) => boolean = () => false) {
    this.#isPlace = isPlace
    this.#given = new Map(Object.entries(values).map(([name, value]) => [name, value.trim()]))
    const kept = Object.entries(values).filter(([, value]) => !isOrdinary(value.trim()))
    const open = new Set(kept.filter(([, value]) => isPlace(value.trim())).map(([name]) => name))
    const names = kept.flatMap(([name, value]) => formsOf(value).map(form => [form, name] as const))
    this.#names = new Map(names.filter(([form]) => !isOrdinary(form)).sort(([a], [b]) => b.length - a.length))
    this.#hidden = new Map([...this.#names].filter(([, name]) => !open.has(name)))
    const patterns = [...this.#hidden.keys()].map(literally)
    this.#all = patterns.length > 0 ? new RegExp(patterns.join('|'), 'g') : null
  }

  /** `cut`: where more of the text was cut away, a piece of a secret may be left. */
  hide(text: string, cut: { start?: boolean; end?: boolean } = {}): string {
    if (!this.#all) return text
    let hidden = text.replace(this.#all, (form, at) =>
      this.#isPlace(pathAround(text, at, form)) ? form : shown(this.#hidden.get(form)),
    )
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
      const isShown = (form: string) => this.#names.get(form) === name && !form.includes('\n') && isInFile(form)
      const forms = [...this.#names.keys()].filter(isShown)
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

  /**
   * Fails where a text would put a secret's name, as it was shown, in the place of its value. What holds these words
   * already, may go on holding them.
   */
  refuseNames(text: string, isThere: (words: string) => boolean = () => false): void {
    for (const [words, name = ''] of text.matchAll(SHOWN)) {
      const isKnown = this.#given.has(name)
      // One that was taken away since, and not just words in brackets.
      const wasKnown = /^[A-Z][A-Z\d_]*$/.test(name)
      if (!(isKnown || wasKnown) || isThere(words)) continue
      const instead = isKnown
        ? `Edit and Write leave the value in a file that has it; a command finds it in its environment as ${name}.`
        : 'It is no secret of yours any more: read again where it stood.'
      throw new Error(
        `Nothing was done: “${words}” only stands for a value that you weren’t shown, and these words would take its place. ${instead} Where you only speak of it, leave out the brackets.`,
      )
    }
  }
}
