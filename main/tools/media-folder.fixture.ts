// A folder of a test's own with pictures in it.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'

/**
 * Latin1 writes each character as one byte; UTF-8 would make two of \x89 and spoil the signature.
 * No image data follows, so decoding fails.
 */
export const PNG = Buffer.from('\x89PNG\r\n\x1A\nrest', 'latin1')
export const JPEG = Buffer.from('\xFF\xD8\xFFrest', 'latin1')

export const dataUrl = (type: string, bytes: Uint8Array) =>
  `data:image/${type};base64,${Buffer.from(bytes).toString('base64')}`

export function mediaFolder() {
  const folder = temporaryFolder()
  return {
    folder,
    // Writes at once, over a file of that name, and gives the full path.
    file(name: string, content: string | Uint8Array = ''): string {
      const path = join(folder, name)
      writeFileSync(path, content)
      return path
    },
  }
}
