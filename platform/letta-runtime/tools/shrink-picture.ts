// Draws a picture anew, smaller, in a thread of its own.
import { parentPort, workerData } from 'node:worker_threads'
import { decode, encode } from 'jpeg-js'
import { PNG } from 'pngjs'
import { type Pixels, scaledPicture } from '../../../ground/files/scaled-picture.ts'

const LONGEST_SIDE = 1568
const QUALITY = 85
const MOST_PIXELS = 100_000_000
/** So many pixels of a photo take that much. */
const MOST_MEMORY_MB = 1_400
/** One that has the right size and less than this is best as it is. */
const SMALL_BYTES = 1400 * 1024

export const shrinkPicture = () => parentPort!.postMessage(shrunk(Buffer.from(workerData as Uint8Array)))

/** Null: it is best as it is. */
function shrunk(bytes: Buffer): Uint8Array | null {
  const { exifBuffer, ...picture } = pixelsOf(bytes)
  const scale = Math.min(1, LONGEST_SIDE / Math.max(picture.width, picture.height))
  if (scale === 1 && bytes.length < SMALL_BYTES) return null
  const side = (length: number) => Math.max(1, Math.round(length * scale))
  const drawn = scaledPicture(picture, { width: side(picture.width), height: side(picture.height) })
  // Which side is up stands in the camera's notes.
  const { data } = encode({ ...onWhite(drawn), ...(exifBuffer && { exifBuffer }) }, QUALITY)
  return data.length < bytes.length ? data : null
}

function pixelsOf(bytes: Buffer): Pixels & { exifBuffer?: ArrayBuffer } {
  const limits = { maxResolutionInMP: MOST_PIXELS / 1e6, maxMemoryUsageInMB: MOST_MEMORY_MB }
  if (bytes[0] !== 0x89) return decode(bytes, { useTArray: true, ...limits })
  // A small file may say that it is larger than the memory.
  if (bytes.readUInt32BE(16) * bytes.readUInt32BE(20) > MOST_PIXELS) throw new Error('The picture is too large.')
  return PNG.sync.read(bytes)
}

/** A JPEG has no transparency, and would be black there. */
function onWhite({ width, height, data }: Pixels): Pixels {
  for (let at = 0; at < data.length; at += 4) {
    const opacity = data[at + 3]! / 255
    for (let channel = at; channel < at + 3; channel++) data[channel] = data[channel]! * opacity + 255 * (1 - opacity)
  }
  return { width, height, data }
}
