import { hash } from 'node:crypto'
import type { ToolCall } from '../agent-tool.ts'

/**
 * What a chat has before it of the vault's notes. People write there too, often on their phone, and a note that is replaced
 * by what it was would lose that.
 */
export class SeenNotes {
  readonly #seen = new Map<string, { digest: string; calls: string[] }>()

  /** The call has read or written the whole note. To read it again takes nothing away. */
  saw(file: string, text: string, call: ToolCall): void {
    if (!this.knows(file, text, call)) this.#seen.set(keyOf(file), { digest: digestOf(text), calls: [call.id] })
  }

  /** The call has changed a part of a note; who knew that knows it still. */
  changed(file: string, before: string, after: string, call: ToolCall): void {
    const seen = this.#seen.get(keyOf(file))
    if (seen?.digest !== digestOf(before)) return
    this.#seen.set(keyOf(file), { digest: digestOf(after), calls: [...seen.calls, call.id] })
  }

  /** What a companion asks for comes before it with the next answer, and may have given way to a summary since. */
  knows(file: string, text: string, { known }: ToolCall): boolean {
    const seen = this.#seen.get(keyOf(file))
    return seen?.digest === digestOf(text) && (known === undefined || seen.calls.every(id => known.includes(id)))
  }
}

const digestOf = (text: string) => hash('sha256', text)

/** On many disks "list.md" is List.md. */
const keyOf = (file: string) => file.normalize().toLowerCase()
