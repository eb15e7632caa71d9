export type PictureKind = 'png' | 'jpeg' | 'webp'

/** What a picture's first bytes say that it is; undefined for anything that the window couldn't show. */
export function pictureKind(bytes: Uint8Array): PictureKind | undefined {
  const start = Buffer.from(bytes.subarray(0, 12)).toString('latin1')
  if (start.startsWith('\x89PNG\r\n\x1A\n')) return 'png'
  if (start.startsWith('\xFF\xD8\xFF')) return 'jpeg'
  return /^RIFF.{4}WEBP/s.test(start) ? 'webp' : undefined
}
