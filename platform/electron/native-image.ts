// Pictures: PNG and JPEG files are decoded, anything else is an empty picture.
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { NativeImage as ElectronImage, Rectangle, ResizeOptions, Size } from 'electron'
import { type Pixels, scaledPicture } from '../../ground/files/scaled-picture.ts'

type Slice = Pick<ElectronImage, 'isEmpty' | 'getSize' | 'crop' | 'resize' | 'toPNG' | 'addRepresentation'>

/**
 * One value shared by all empty pictures; its width of 0 is what `isEmpty` goes by.
 */
const NOTHING: Pixels = { width: 0, height: 0, data: new Uint8Array() }
/** The decoders are loaded with the first picture: most runs have none. */
const load = createRequire(import.meta.url)

/**
 * The pixels are never changed after construction: cutting and resizing each give a new picture.
 */
class NativeImage implements Slice {
  #pixels: Pixels

  constructor(pixels: Pixels) {
    this.#pixels = pixels
  }

  isEmpty = () => this.#pixels.width === 0
  getSize = (): Size => ({ width: this.#pixels.width, height: this.#pixels.height })

  /** Further sizes are for a tray icon, which isn't shown. */
  addRepresentation(): void {}

  /**
   * Copies the rectangle row by row, four bytes to a pixel. In a picture 6 wide, x 1, y 2 and
   * width 4 start at byte (2 * 6 + 1) * 4 = 52 and end before 68. The rectangle has to lie within
   * the picture, in whole pixels: the rows follow each other without a gap, so one too wide would
   * run on into the next.
   */
  crop({ x, y, width, height }: Rectangle): NativeImage & ElectronImage {
    const { data, width: stride } = this.#pixels
    const rows = Array.from({ length: height }, (_, row) => {
      const start = ((y + row) * stride + x) * 4
      return data.subarray(start, start + width * 4)
    })
    return imageOf({ width, height, data: Buffer.concat(rows) })
  }

  resize({ width, height }: ResizeOptions): NativeImage & ElectronImage {
    const from = this.getSize()
    const ratio = from.width / from.height
    // A side that isn't given follows the picture's proportions: 6 by 4 with only a width of 3
    // becomes 3 by 2. With neither given the size stays.
    const to = {
      width: width ?? Math.round((height ?? from.height) * ratio),
      height: height ?? Math.round((width ?? from.width) / ratio),
    }
    return imageOf(scaledPicture(this.#pixels, to))
  }

  toPNG(): Buffer {
    const { PNG } = load('pngjs') as typeof import('pngjs')
    const { width, height, data } = this.#pixels
    return PNG.sync.write(Object.assign(new PNG({ width, height }), { data: Buffer.from(data) }))
  }
}

const imageOf = (pixels: Pixels) => new NativeImage(pixels) as NativeImage & ElectronImage

/**
 * Takes a function instead of the bytes, so that a file that can't be read ends in the same
 * `catch` as one that can't be decoded. The first byte decides the format, whatever the file is
 * called; an empty file has none and gives the empty picture.
 */
function decode(read: () => Buffer): Pixels {
  try {
    const file = read()
    if (file[0] === 0x89) return (load('pngjs') as typeof import('pngjs')).PNG.sync.read(file)
    // With this option the pixels come as a `Uint8Array`, as `Pixels` has them.
    if (file[0] === 0xff) return (load('jpeg-js') as typeof import('jpeg-js')).decode(file, { useTArray: true })
  } catch {}
  return NOTHING
}

export const nativeImage = {
  createEmpty: () => imageOf(NOTHING),
  createFromPath: (path: string) => imageOf(decode(() => readFileSync(path))),
  createFromBuffer: (bytes: Buffer) => imageOf(decode(() => bytes)),
}
