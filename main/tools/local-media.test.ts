import { execFileSync } from 'node:child_process'
import { mkdirSync, rmSync, symlinkSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { MediaPathRefused } from '../system/local-path.ts'
import { readAudioFile, readImageFile } from './local-media.ts'
import { dataUrl, JPEG, mediaFolder, PNG } from './media-folder.fixture.ts'

/** What happens between the check of a file and its opening. */
const inBetween = vi.hoisted(() => ({ run: () => {} }))
vi.mock('node:fs/promises', async importOriginal => {
  const files = await importOriginal<typeof import('node:fs/promises')>()
  const open: typeof files.open = (...args) => {
    inBetween.run()
    return files.open(...args)
  }
  return { ...files, open }
})

test('pictures and sounds are read, also through a link', async () => {
  const { folder, file } = mediaFolder()
  expect(await readImageFile(file('A.PNG', PNG))).toBe(dataUrl('png', PNG))
  expect(await readImageFile(file('a.jpg', JPEG))).toBe(dataUrl('jpeg', JPEG))
  expect(await readAudioFile(file('a.opus', 'la'))).toBe('data:audio/ogg;base64,bGE=')
  symlinkSync('A.PNG', join(folder, 'link.png'))
  expect(await readImageFile(join(folder, 'link.png'))).toBe(dataUrl('png', PNG))
})

test('whatever is no such file is named as what it is', async () => {
  const { folder, file } = mediaFolder()
  mkdirSync(join(folder, 'folder.png'))
  execFileSync('mkfifo', [join(folder, 'pipe.png')])
  symlinkSync('/dev/zero', join(folder, 'device.png'))
  truncateSync(file('big.png', PNG), 25 * 1024 * 1024 + 1)
  const outcomes = {
    'notes.txt': "That isn't an image.",
    'words.png': "That isn't an image.",
    'gone.png': 'That image is gone.',
    'gone/gone.png': 'That image is gone.',
    'big.png': 'That image is too big to show here.',
    'folder.png': 'Only files are opened here.',
    'pipe.png': 'Only files are opened here.',
    'device.png': 'Only files are opened here.',
  }
  file('words.png', 'Not a picture')
  for (const [name, reason] of Object.entries(outcomes)) {
    await expect(readImageFile(join(folder, name))).rejects.toThrow(reason)
  }
  await expect(readAudioFile(join(folder, 'gone.mp3'))).rejects.toThrow('That audio file is gone.')
  await expect(readImageFile('//server/share/a.png')).rejects.toThrow(MediaPathRefused)
})

test('what takes the place of a file after the check is not read', async () => {
  const { folder, file } = mediaFolder()
  mkdirSync(join(folder, 'inner'))
  mkdirSync(join(folder, 'other'))
  file('other/a.png', PNG)
  const path = join(folder, 'inner', 'a.png')
  const replacements = [
    () => symlinkSync('../other/a.png', path),
    () => execFileSync('mkfifo', [path]),
    () => {
      rmSync(join(folder, 'inner'), { recursive: true })
      symlinkSync('other', join(folder, 'inner'))
    },
  ]
  for (const replace of replacements) {
    file('inner/a.png', PNG)
    inBetween.run = () => {
      rmSync(path)
      replace()
    }
    await expect(readImageFile(path)).rejects.toThrow(/ELOOP|Only files are opened here/)
    rmSync(path)
  }
  inBetween.run = () => {}
})
