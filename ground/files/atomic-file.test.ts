/*
 * Tries the atomic write on a real folder: what a success leaves at the path, and what two kinds
 * of failure leave beside it.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { writeFileAtomically } from './atomic-file.ts'

test('a file is replaced whole, and only its owner can read it', () => {
  const path = join(temporaryFolder(), 'a.json')
  writeFileSync(path, 'the old and longer text', { mode: 0o644 })
  writeFileAtomically(path, 'new', { flushFolder: true })
  expect(readFileSync(path, 'utf8')).toBe('new')
  // The old 0o644 goes with the old file, since the temporary one takes its place.
  expect(statSync(path).mode & 0o777).toBe(0o600)
})

test('a failed write leaves nothing behind, and a temporary file of somebody else alone', () => {
  const home = temporaryFolder()
  mkdirSync(join(home, 'taken', 'full'), { recursive: true })
  // A folder stands at the target, so only the rename fails, after the temporary file was written.
  expect(() => writeFileAtomically(join(home, 'taken'), 'new')).toThrow()
  expect(readdirSync(home)).toEqual(['taken'])

  const temporary = join(home, 'b.tmp')
  writeFileSync(temporary, 'not ours')
  expect(() => writeFileAtomically(join(home, 'b'), 'new', { temporary })).toThrow('EEXIST')
  expect(readFileSync(temporary, 'utf8')).toBe('not ours')
})
