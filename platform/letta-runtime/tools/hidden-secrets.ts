// A companion's commands know its secrets, and its files may hold them. The model and the transcript only have their names.
import type { ImagePart, TextPart } from '../store/store.ts'

/** A shorter value is in every other line, and keeps nobody out. */
const SHORTEST = 4
/** Up to here it counts only as a word of its own. */
const SHORT = 8

/** As programs print them: as they are, a line of a key alone, or in another program's writing. */
const formsOf = (value: string) => [
  value.trim(),
  ...value.split('\n').map(line => line.trim()),
  JSON.stringify(value).slice(1, -1),
  encodeURIComponent(value.toWellFormed()),
  Buffer.from(value).toString('base64').replace(/=+$/, ''),
]

const literally = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

const shown = (name: string | undefined) => `[secret ${name}]`

export class HiddenSecrets {
  /** The name of each, by all that it may be written as; the longest first. */
  readonly #names: Map<string, string>
  readonly #all: RegExp | null

  constructor(values: Record<string, string>) {
    const names = Object.entries(values).flatMap(([name, value]) => formsOf(value).map(form => [form, name] as const))
    const forms = names.filter(([{ length }]) => length >= SHORTEST).sort(([a], [b]) => b.length - a.length)
    this.#names = new Map(forms)
    const patterns = [...this.#names.keys()].map(form =>
      form.length < SHORT ? `(?<!\\w)${literally(form)}(?!\\w)` : literally(form),
    )
    this.#all = patterns.length > 0 ? new RegExp(patterns.join('|'), 'g') : null
  }

  /** `cut`: where more of the text was cut away, a piece of a secret may be left. */
  hide(text: string, cut: { start?: boolean; end?: boolean } = {}): string {
    if (!this.#all) return text
    let hidden = text.replace(this.#all, form => shown(this.#names.get(form)))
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
    for (const [form, name] of this.#names) {
      for (let size = form.length - 1; size >= SHORTEST && size > longest[1]; size--) {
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
    return text.replace(/\[secret ([^\]\n]{1,300})\]/g, (words, name) => {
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

  /** For a model that takes the name for the value. */
  remark(text: string): string {
    const left = [...new Set(this.#names.values())].filter(name => text.includes(shown(name)))
    return left
      .map(name => ` ${shown(name)} now stands there as these words; only a command can put in the value.`)
      .join('')
  }
}
