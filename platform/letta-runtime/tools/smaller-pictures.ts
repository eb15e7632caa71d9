// A picture that a tool gives goes to the model no larger than it looks at it, as one that the person attaches does:
// providers refuse a large one, and it goes along with every further message.
import { Worker } from 'node:worker_threads'
import type { ImagePart, TextPart } from '../store/store.ts'

const FROM_BYTES = 700 * 1024
const GIVE_UP_MS = 30_000

export async function withSmallerPictures(
  parts: (TextPart | ImagePart)[],
  signal: AbortSignal,
): Promise<(TextPart | ImagePart)[]> {
  const given: (TextPart | ImagePart)[] = []
  // One after another: each takes hundreds of megabytes.
  for (const part of parts) given.push(isLarge(part) ? await smaller(part, signal) : part)
  return given
}

const isLarge = (part: TextPart | ImagePart): part is ImagePart =>
  part.type === 'image' && /^image\/(?:png|jpeg)$/.test(part.mimeType) && part.data.length * 0.75 >= FROM_BYTES

/** Gives the picture as it is when it can't be drawn. Another thread draws, since that takes seconds. */
async function smaller(picture: ImagePart, signal: AbortSignal): Promise<ImagePart> {
  const { promise, resolve } = Promise.withResolvers<Uint8Array | null>()
  const worker = new Worker(process.argv[1]!, {
    argv: ['shrink-picture'],
    workerData: Buffer.from(picture.data, 'base64'),
  })
  const nothing = () => resolve(null)
  const timer = setTimeout(nothing, GIVE_UP_MS)
  signal.addEventListener('abort', nothing)
  worker.on('message', resolve).on('error', nothing).on('exit', nothing)
  try {
    const drawn = await promise
    return drawn ? { ...picture, data: Buffer.from(drawn).toString('base64'), mimeType: 'image/jpeg' } : picture
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', nothing)
    void worker.terminate()
  }
}
