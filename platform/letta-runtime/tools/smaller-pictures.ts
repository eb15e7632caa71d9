// A picture that a tool gives goes to the model no larger than it looks at it, as one that the person attaches does:
// providers refuse a large one, and it goes along with every further message.
import type { ImagePart, TextPart } from '../store/store.ts'
import { inThread } from '../system/in-thread.ts'

const FROM_BYTES = 700 * 1024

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

/** Gives the picture as it is when it can't be drawn. */
async function smaller(picture: ImagePart, signal: AbortSignal): Promise<ImagePart> {
  const drawn = await inThread<Uint8Array>('shrink-picture', Buffer.from(picture.data, 'base64'), signal)
  return drawn ? { ...picture, data: Buffer.from(drawn).toString('base64'), mimeType: 'image/jpeg' } : picture
}
