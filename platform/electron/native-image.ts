// Pictures: PNG and JPEG files are decoded, anything else is an empty picture.
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { NativeImage as ElectronImage, Rectangle, ResizeOptions, Size } from 'electron'

type Slice = Pick<ElectronImage, 'isEmpty' | 'getSize' | 'crop' | 'resize' | 'toPNG' | 'addRepresentation'>
/** Four bytes for each pixel: red, green, blue and how opaque it is. */
type Pixels = { width: number; height: number; data: Uint8Array }

const NOTHING: Pixels = { width: 0, height: 0, data: new Uint8Array() }
/** The decoders are loaded with the first picture: most runs have none. */
const load = createRequire(import.meta.url)

class NativeImage implements Slice {
  #pixels: Pixels

  constructor(pixels: Pixels) {
    this.#pixels = pixels
  }

  isEmpty = () => this.#pixels.width === 0
  getSize = (): Size => ({ width: this.#pixels.width, height: this.#pixels.height })

  /** Further sizes are for a tray icon, which isn't shown. */
  addRepresentation(): void {}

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
    const to = {
      width: width ?? Math.round((height ?? from.height) * ratio),
      height: height ?? Math.round((width ?? from.width) / ratio),
    }
    return imageOf(scale(this.#pixels, to))
  }

  toPNG(): Buffer {
    const { PNG } = load('pngjs') as typeof import('pngjs')
    const { width, height, data } = this.#pixels
    return PNG.sync.write(Object.assign(new PNG({ width, height }), { data: Buffer.from(data) }))
  }
}

const imageOf = (pixels: Pixels) => new NativeImage(pixels) as NativeImage & ElectronImage

/** Each new pixel is the mean of the area that it covers, so that fine detail doesn't flicker away. */
function scale({ width, height, data }: Pixels, to: Size): Pixels {
  const result = new Uint8Array(to.width * to.height * 4)
  const columns = Array.from({ length: to.width }, (_, x) => covered(x, width / to.width, width))
  for (let y = 0; y < to.height; y++) {
    const rows = covered(y, height / to.height, height)
    for (let x = 0; x < to.width; x++) {
      const sum = [0, 0, 0, 0]
      let area = 0
      for (const row of rows) {
        for (const column of columns[x]!) {
          const share = row.share * column.share
          const at = (row.index * width + column.index) * 4
          const opacity = data[at + 3]! * share
          for (let channel = 0; channel < 3; channel++) sum[channel]! += data[at + channel]! * opacity
          sum[3]! += opacity
          area += share
        }
      }
      const at = (y * to.width + x) * 4
      for (let channel = 0; channel < 3; channel++)
        result[at + channel] = sum[3] ? Math.round(sum[channel]! / sum[3]!) : 0
      result[at + 3] = Math.round(sum[3]! / area)
    }
  }
  return { ...to, data: result }
}

/** The old pixels below a new one, each with the share of it that lies there. */
function covered(position: number, step: number, limit: number): { index: number; share: number }[] {
  const start = position * step
  const end = Math.min(start + step, limit)
  const shares: { index: number; share: number }[] = []
  for (let index = Math.floor(start); index < end; index++) {
    shares.push({ index, share: Math.min(index + 1, end) - Math.max(index, start) })
  }
  return shares
}

function decode(read: () => Buffer): Pixels {
  try {
    const file = read()
    if (file[0] === 0x89) return (load('pngjs') as typeof import('pngjs')).PNG.sync.read(file)
    if (file[0] === 0xff) return (load('jpeg-js') as typeof import('jpeg-js')).decode(file, { useTArray: true })
  } catch {}
  return NOTHING
}

export const nativeImage = {
  createEmpty: () => imageOf(NOTHING),
  createFromPath: (path: string) => imageOf(decode(() => readFileSync(path))),
  createFromBuffer: (bytes: Buffer) => imageOf(decode(() => bytes)),
}
