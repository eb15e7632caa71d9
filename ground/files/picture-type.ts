export type PictureType = 'image/png' | 'image/jpeg' | 'image/gif' | 'image/webp'

/**
 * What a picture's first bytes say that it is, whatever its name says: a provider refuses a picture under a wrong type, and
 * the chat with it. Undefined for anything that models and the window don't know.
 */
export function pictureType(bytes: Uint8Array): PictureType | undefined {
  const begins = String.fromCharCode(...bytes.subarray(0, 12))
  if (begins.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png'
  if (begins.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  if (/^GIF8[79]a/.test(begins)) return 'image/gif'
  return /^RIFF.{4}WEBP/s.test(begins) ? 'image/webp' : undefined
}
