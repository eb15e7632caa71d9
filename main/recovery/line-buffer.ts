import { breathe } from '../system/breathe.ts'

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

  async bytes(): Promise<Buffer> {
    const blocks = [...this.#blocks, Buffer.from(this.#text)]
    const whole = Buffer.allocUnsafe(blocks.reduce((sum, block) => sum + block.length, 0))
    let at = 0
    for (const block of blocks) {
      await breathe()
      at += block.copy(whole, at)
    }
    return whole
  }
}
