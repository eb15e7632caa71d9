import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { writeFileAtomically } from './atomic-file.ts'

function folder() {
  const path = mkdtempSync(join(tmpdir(), 'atomic-'))
  onTestFinished(() => rmSync(path, { recursive: true, force: true }))
  return path
}

test('a file is replaced whole, and only its owner can read it', () => {
  const path = join(folder(), 'a.json')
  writeFileSync(path, 'the old and longer text', { mode: 0o644 })
  writeFileAtomically(path, 'new', { flushFolder: true })
  expect(readFileSync(path, 'utf8')).toBe('new')
  expect(statSync(path).mode & 0o777).toBe(0o600)
})

test('a failed write leaves nothing behind, and a temporary file of somebody else alone', () => {
  const home = folder()
  mkdirSync(join(home, 'taken', 'full'), { recursive: true })
  expect(() => writeFileAtomically(join(home, 'taken'), 'new')).toThrow()
  expect(readdirSync(home)).toEqual(['taken'])

  const temporary = join(home, 'b.tmp')
  writeFileSync(temporary, 'not ours')
  expect(() => writeFileAtomically(join(home, 'b'), 'new', { temporary })).toThrow('EEXIST')
  expect(readFileSync(temporary, 'utf8')).toBe('not ours')
})
