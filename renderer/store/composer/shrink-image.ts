import type { PictureType } from '../../../ground/files/picture-type.ts'

// Pictures are sent no larger than a model looks at them.
const IMAGE_SHRINK_FROM_BYTES = 700 * 1024
const IMAGE_MAX_SIDE = 1568
const JPEG_QUALITY = 0.85

/** A large file is never turned into text in one piece. */
const CHUNK = 32_768

export async function base64Of(file: Blob): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  let binary = ''
  for (let start = 0; start < bytes.length; start += CHUNK) {
    binary += String.fromCharCode(...bytes.subarray(start, start + CHUNK))
  }
  return btoa(binary)
}

/** `type` is the one that its bytes have. */
export async function shrinkImage(file: File, type: PictureType): Promise<{ mediaType: PictureType; data: string }> {
  const small = type === 'image/gif' || file.size < IMAGE_SHRINK_FROM_BYTES ? undefined : await smaller(file)
  return { mediaType: small ? 'image/jpeg' : type, data: await base64Of(small ?? file) }
}

/** Nothing when the picture is best sent as it is, or can't be drawn. */
async function smaller(file: File): Promise<Blob | undefined> {
  const picture = await createImageBitmap(file).catch(() => undefined)
  if (!picture) return
  try {
    const { width, height } = picture
    const scale = Math.min(1, IMAGE_MAX_SIDE / Math.max(width, height))
    if (scale === 1 && file.size < 2 * IMAGE_SHRINK_FROM_BYTES) return
    const side = (length: number) => Math.max(1, Math.round(length * scale))
    const canvas = new OffscreenCanvas(side(width), side(height))
    const context = canvas.getContext('2d')
    if (!context) return
    // A JPEG has no transparency, and would be black there.
    context.fillStyle = 'white'
    context.fillRect(0, 0, canvas.width, canvas.height)
    context.drawImage(picture, 0, 0, canvas.width, canvas.height)
    return await canvas.convertToBlob({ type: 'image/jpeg', quality: JPEG_QUALITY })
  } catch {
    return
  } finally {
    picture.close()
  }
}
