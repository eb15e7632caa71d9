/*
 * Checks on a real temporary folder that an unreadable file is set aside before new words take its
 * name.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { UnsentWordsFile } from './unsent-words.ts'

test('words that cannot be read are not written over by the next window', () => {
  const folder = temporaryFolder()
  const path = join(folder, 'unsent-words.json')
  const words = new UnsentWordsFile(path)
  expect(words.read()).toBeNull()
  // The text breaks off inside a string, so JSON.parse throws and read renames the file.
  writeFileSync(path, '[{"drafts":{"c1":"Half a tho')
  expect(() => words.read()).toThrow()
  words.keep('[]')
  expect(words.read()).toBe('[]')
  // The new name carries a timestamp, so the damaged text is looked for by content.
  const kept = readdirSync(folder).map(name => readFileSync(join(folder, name), 'utf8'))
  expect(kept).toContain('[{"drafts":{"c1":"Half a tho')
})
