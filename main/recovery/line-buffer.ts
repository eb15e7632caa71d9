import { breathe } from '../system/breathe.ts'

const BLOCK_BYTES = 256 * 1024

/** Gathers the lines of a file as bytes, a block at a time: one text of a long chat would take a long pause to encode. */
export class LineBuffer {
  readonly #blocks: Buffer[] = []
  #block = Buffer.allocUnsafeSlow(BLOCK_BYTES)
  #end = 0

  add(line: string): void {
    // No character takes more than three bytes.
    const most = line.length * 3 + 1
    if (most > this.#block.length - this.#end) {
      this.#blocks.push(this.#block.subarray(0, this.#end))
      // A line with a picture gets a block of just its size: there may be hundreds, and spare room in each would add up.
      const room = most > BLOCK_BYTES ? Buffer.byteLength(line) + 1 : BLOCK_BYTES
      this.#block = Buffer.allocUnsafeSlow(room)
      this.#end = 0
    }
    this.#end += this.#block.write(line, this.#end)
    this.#block[this.#end++] = 0x0a
  }

  async bytes(): Promise<Buffer> {
    const blocks = [...this.#blocks, this.#block.subarray(0, this.#end)]
    const whole = Buffer.allocUnsafe(blocks.reduce((sum, block) => sum + block.length, 0))
    let at = 0
    for (const block of blocks) {
      await breathe()
      at += block.copy(whole, at)
    }
    return whole
  }
}
