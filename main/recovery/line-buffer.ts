const BLOCK_CHARACTERS = 256 * 1024

/** Gathers the lines of a file as bytes, a block at a time: one text of a long chat would take a long pause to encode. */
export class LineBuffer {
  readonly #blocks: Buffer[] = []
  #text = ''

  add(line: string): void {
    this.#text += `${line}\n`
    if (this.#text.length < BLOCK_CHARACTERS) return
    this.#blocks.push(Buffer.from(this.#text))
    this.#text = ''
  }

  bytes(): Buffer {
    return Buffer.concat([...this.#blocks, Buffer.from(this.#text)])
  }
}
