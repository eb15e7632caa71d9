// A folder of a test's own with pictures in it.
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

export const PNG = Buffer.from('\x89PNG\r\n\x1A\nrest', 'latin1')
export const JPEG = Buffer.from('\xFF\xD8\xFFrest', 'latin1')

export const dataUrl = (type: string, bytes: Uint8Array) =>
  `data:image/${type};base64,${Buffer.from(bytes).toString('base64')}`

export function mediaFolder() {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'media-')))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return {
    folder,
    file(name: string, content: string | Uint8Array = ''): string {
      const path = join(folder, name)
      writeFileSync(path, content)
      return path
    },
  }
}
