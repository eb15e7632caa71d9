/**
 * Gives the memory of bytes back at once; they are empty afterwards. A backup goes through every file several times,
 * and left to the garbage collector, dozens of spent copies would wait side by side. Only for bytes that nobody else has.
 */
export function freeNow({ buffer, length }: Uint8Array): void {
  // Small buffers are cut from a block that others share.
  if (length < 64 * 1024 || length !== buffer.byteLength || !(buffer instanceof ArrayBuffer)) return
  try {
    buffer.transfer(0)
  } catch {
    // Some buffers can't be transferred: the garbage collector frees those.
  }
}
