import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { TemporaryFolders } from './temporary-folders.ts'

test('what a killed application left is removed at the next start, and nothing else', async () => {
  const root = mkdtempSync(join(tmpdir(), 'temporary-'))
  onTestFinished(() => rmSync(root, { recursive: true }))
  const notes = join(root, 'notes')
  const killed = new TemporaryFolders()
  await killed.removeLeftovers(notes)
  writeFileSync(join(killed.make('left-', root), 'chat'), 'Words')
  await killed.remove(killed.make('done-', root))
  killed.forget(killed.make('kept-', root))
  killed.note(join(root, 'never-made'))
  mkdirSync(join(root, 'other', 'inside'), { recursive: true })
  symlinkSync(join(root, 'other'), killed.note(join(root, 'link')))
  writeFileSync(join(notes, 'cut-short'), JSON.stringify(root).slice(0, -1))

  const next = new TemporaryFolders()
  const removing = next.removeLeftovers(notes)
  next.make('running-', root)
  await removing
  const names = readdirSync(root).map(name => name.split('-')[0])
  expect(names.sort()).toEqual(['kept', 'link', 'notes', 'other', 'running'])
  expect([readdirSync(notes).length, readdirSync(join(root, 'other'))]).toEqual([1, ['inside']])
})
