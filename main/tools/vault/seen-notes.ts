import { hash } from 'node:crypto'

/**
 * What a chat has before it of the vault's notes. People write there too, often on their phone, and a note that is replaced
 * by what it was would lose that.
 */
export class SeenNotes {
  readonly #seen = new Map<string, { digest: string; answerId: string | undefined }>()

  /** `answerId`: of the answer that asked for it. What the companion has written itself needs none. */
  saw(file: string, text: string, answerId?: string): void {
    // Reading it again takes nothing away.
    if (answerId !== undefined && this.knows(file, text, answerId)) return
    this.#seen.set(keyOf(file), { digest: hash('sha256', text), answerId })
  }

  /** What an answer has asked for comes before the companion only after it. */
  knows(file: string, text: string, answerId?: string): boolean {
    const seen = this.#seen.get(keyOf(file))
    return seen?.digest === hash('sha256', text) && (answerId === undefined || seen.answerId !== answerId)
  }
}

/** On many disks "list.md" is List.md. */
const keyOf = (file: string) => file.normalize().toLowerCase()
