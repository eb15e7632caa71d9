import { base64Of } from '../../../store/composer/shrink-image.ts'

export type PictureUse = 'avatar' | 'background'

const AVATAR_SIZE = 256
const BACKGROUND_MAX = 1920
/** Notifications can't show a WebP. A large JPEG is made in a tenth of the time. */
const TYPES: Record<PictureUse, string> = { avatar: 'image/png', background: 'image/jpeg' }
const QUALITY = 0.92
/** Well below what the main process takes, of a file and of the text that brings it there. */
const MAX_BYTES: Record<PictureUse, number> = { avatar: 400_000, background: 2_000_000 }

/** A chosen file as the picture that is kept: small, and without what else the file tells of its making. */
export async function imageToDataUrl(file: Blob, use: PictureUse): Promise<string> {
  const picture = await createImageBitmap(file).catch(() => {
    throw new Error("That file can't be read as a picture. Try a PNG, JPEG or WebP.")
  })
  try {
    for (let scale = 1; ; scale *= 0.75) {
      const drawn = await draw(picture, use, scale)
      if (drawn.size <= MAX_BYTES[use]) return `data:${drawn.type};base64,${await base64Of(drawn)}`
    }
  } finally {
    picture.close()
  }
}

function draw(picture: ImageBitmap, use: PictureUse, scale: number): Promise<Blob> {
  const { source, width, height } = use === 'avatar' ? middleSquare(picture) : whole(picture)
  const canvas = new OffscreenCanvas(Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale)))
  const context = canvas.getContext('2d')!
  context.imageSmoothingQuality = 'high'
  if (use === 'background') {
    // A JPEG has no transparency, and would be black there.
    context.fillStyle = 'white'
    context.fillRect(0, 0, canvas.width, canvas.height)
  }
  context.drawImage(picture, ...source, 0, 0, canvas.width, canvas.height)
  return canvas.convertToBlob({ type: TYPES[use], quality: QUALITY })
}

interface Cut {
  source: [x: number, y: number, width: number, height: number]
  width: number
  height: number
}

function middleSquare({ width, height }: ImageBitmap): Cut {
  const side = Math.min(width, height)
  return { source: [(width - side) / 2, (height - side) / 2, side, side], width: AVATAR_SIZE, height: AVATAR_SIZE }
}

function whole({ width, height }: ImageBitmap): Cut {
  const scale = Math.min(1, BACKGROUND_MAX / Math.max(width, height))
  return { source: [0, 0, width, height], width: width * scale, height: height * scale }
}
