// A backup holds the ids of a whole chat while it goes through it. As a `Set` of texts they would be copied by every
// garbage collection meanwhile, for which the main process stands still and takes ever more memory.

const FIRST_CAPACITY = 256

/** A set of texts that lies in three plain arrays. */
export class IdSet {
  size = 0
  /** The code units of all ids, one id after another. */
  #units = new Uint16Array(FIRST_CAPACITY * 16)
  /** Where each id begins in them, and last where the next will. */
  #starts = new Uint32Array(FIRST_CAPACITY + 1)
  /** A hash table that is at most half full: an id's number, counted from 1, or 0 in a free slot. */
  #slots = new Uint32Array(FIRST_CAPACITY * 2)

  has(id: string): boolean {
    return this.indexOf(id) >= 0
  }

  /** How many were added before it, or -1. */
  indexOf(id: string): number {
    return this.#slots[this.#slotOf(this.size, this.#writeBehindLast(id))]! - 1
  }

  /** False when it was there already. */
  add(id: string): boolean {
    const end = this.#writeBehindLast(id)
    const slot = this.#slotOf(this.size, end)
    if (this.#slots[slot] !== 0) return false
    this.#slots[slot] = ++this.size
    this.#starts[this.size] = end
    if (this.size * 2 === this.#slots.length) this.#grow()
    return true
  }

  /** Gives where it ends. It stays there only if it's added. */
  #writeBehindLast(id: string): number {
    const start = this.#starts[this.size]!
    const end = start + id.length
    if (end > this.#units.length) this.#units = new Uint16Array(this.#units.buffer.transfer(end * 2 * 2))
    const units = this.#units
    for (let at = 0; at < id.length; at++) units[start + at] = id.charCodeAt(at)
    return end
  }

  /** The slot that holds an id equal to the one at this index, or else the free one where it belongs. */
  #slotOf(index: number, end: number): number {
    const start = this.#starts[index]!
    const mask = this.#slots.length - 1
    let slot = hashOf(this.#units, start, end) & mask
    while (this.#slots[slot] !== 0 && !this.#equals(this.#slots[slot]! - 1, start, end)) slot = (slot + 1) & mask
    return slot
  }

  #equals(index: number, start: number, end: number): boolean {
    const from = this.#starts[index]!
    if (this.#starts[index + 1]! - from !== end - start) return false
    // From the end: ids tend to begin alike.
    for (let at = end - start - 1; at >= 0; at--) if (this.#units[from + at] !== this.#units[start + at]) return false
    return true
  }

  #grow(): void {
    this.#starts = new Uint32Array(this.#starts.buffer.transfer(this.#starts.byteLength * 2))
    this.#slots = new Uint32Array(this.#slots.length * 2)
    for (let index = 0; index < this.size; index++)
      this.#slots[this.#slotOf(index, this.#starts[index + 1]!)] = index + 1
  }
}

/** FNV-1a, with its high bits folded into the low ones that choose the slot. */
function hashOf(units: Uint16Array, start: number, end: number): number {
  let hash = 0x811c9dc5
  for (let at = start; at < end; at++) hash = Math.imul(hash ^ units[at]!, 0x01000193)
  return hash ^ (hash >>> 16)
}
