import { hash } from 'node:crypto'

/**
 * What a chat has before it of the vault's notes. People write there too, often on their phone, and a note that is replaced
 * by what it was would lose that.
 */
export class SeenNotes {
  readonly #digests = new Map<string, string>()

  saw(file: string, text: string): void {
    this.#digests.set(keyOf(file), hash('sha256', text))
  }

  knows = (file: string, text: string) => this.#digests.get(keyOf(file)) === hash('sha256', text)
}

/** On many disks "list.md" is List.md. */
const keyOf = (file: string) => file.normalize().toLowerCase()
