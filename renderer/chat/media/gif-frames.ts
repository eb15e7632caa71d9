// A companion can't watch a GIF. It gets one picture with frames from the whole of it, which the person never sees.
import { decompressFrame, type ParsedGif, parseGIF } from 'gifuct-js'
import { GIF_FRAMES_NAME } from '../../../bridge/chat/message-markup.ts'
import type { Attachment } from '../../../bridge/records/chat.ts'
import { base64Of } from '../../store/composer/shrink-image.ts'

const COLUMNS = 3
const MOST_SHOWN = 9
/** Of one frame in the picture. */
const LARGEST_SIDE = 320
const JPEG_QUALITY = 0.8
/** At a time, before a key may have its turn. */
const LONGEST_WORK_MS = 6
// How a frame leaves the picture.
const RESTORE_BACKGROUND = 2
const RESTORE_PREVIOUS = 3

/** The places of the frames to show, spread over all of them with the first and the last. */
export function spread(count: number): number[] {
  const shown = Math.min(count, MOST_SHOWN)
  if (shown === 1) return [0]
  return Array.from({ length: shown }, (_, index) => Math.round((index * (count - 1)) / (shown - 1)))
}

/** Takes the file as base64; fails for what is no GIF. */
export async function gifFramesOf(file: string): Promise<Attachment> {
  const bytes = Uint8Array.from(atob(file), character => character.charCodeAt(0))
  const gif = parseGIF(bytes.buffer)
  const { width, height } = gif.lsd
  const count = framesOf(gif).length
  if (count === 0) throw new Error('The GIF has no frames.')
  const scale = Math.min(1, LARGEST_SIDE / Math.max(width, height))
  const cell = { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
  const shown = spread(count)
  const columns = Math.min(COLUMNS, shown.length)
  const [sheet, context] = canvas(cell.width * columns, cell.height * Math.ceil(shown.length / columns))
  context.fillStyle = 'white'
  context.fillRect(0, 0, sheet.width, sheet.height)
  let rested = performance.now()
  for (const [index, picture] of played(gif)) {
    const place = shown.indexOf(index)
    const x = (place % columns) * cell.width
    const y = Math.floor(place / columns) * cell.height
    if (place !== -1) context.drawImage(picture, x, y, cell.width, cell.height)
    // The person goes on typing meanwhile.
    if (performance.now() - rested > LONGEST_WORK_MS) {
      await new Promise(resolve => setTimeout(resolve))
      rested = performance.now()
    }
  }
  const jpeg = await sheet.convertToBlob({ type: 'image/jpeg', quality: JPEG_QUALITY })
  return { kind: 'image', name: GIF_FRAMES_NAME, mediaType: 'image/jpeg', data: await base64Of(jpeg) }
}

const framesOf = ({ frames }: ParsedGif) => frames.filter(frame => 'image' in frame)

/** Each frame as it is seen: most hold only what changes over the ones before. */
function* played(gif: ParsedGif): Generator<[number, OffscreenCanvas]> {
  const { width, height } = gif.lsd
  const [picture, context] = canvas(width, height)
  for (const [index, frame] of framesOf(gif).entries()) {
    const { dims, patch, disposalType } = decompressFrame(frame, gif.gct, true)
    const before = disposalType === RESTORE_PREVIOUS ? context.getImageData(0, 0, width, height) : undefined
    const [part, partContext] = canvas(dims.width, dims.height)
    partContext.putImageData(new ImageData(new Uint8ClampedArray(patch), dims.width, dims.height), 0, 0)
    context.drawImage(part, dims.left, dims.top)
    yield [index, picture]
    if (before) context.putImageData(before, 0, 0)
    if (disposalType === RESTORE_BACKGROUND) context.clearRect(dims.left, dims.top, dims.width, dims.height)
  }
}

function canvas(width: number, height: number): [OffscreenCanvas, OffscreenCanvasRenderingContext2D] {
  const made = new OffscreenCanvas(width, height)
  const context = made.getContext('2d', { willReadFrequently: true })
  if (!context) throw new Error('There is nothing to draw on.')
  return [made, context]
}
