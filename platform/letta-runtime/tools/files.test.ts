import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import { fileTools, replaceText } from './files.ts'
import type { Input, ToolContext } from './tool.ts'

function folder() {
  const cwd = temporaryFolder()
  const context = { cwd, signal: new AbortController().signal } as unknown as ToolContext
  const run = (name: string, input: Input) => fileTools.find(tool => tool.name === name)!.run(input, context)
  return { cwd, run }
}

test('files are found, searched, read in part and edited exactly', async () => {
  const { cwd, run } = folder()
  for (const made of ['src', '.letta']) mkdirSync(join(cwd, made))
  writeFileSync(join(cwd, 'src/a.ts'), 'const tea = 1\nconst pot = tea\n')
  writeFileSync(join(cwd, '.letta/keys.ts'), 'const tea = secret')
  expect(await run('Glob', { pattern: '**/*.ts' })).toBe('src/a.ts')
  expect(await run('Grep', { pattern: 'TEA', ignore_case: true })).toBe(
    'src/a.ts:1: const tea = 1\nsrc/a.ts:2: const pot = tea',
  )
  expect(await run('Read', { file_path: 'src/a.ts', offset: 2, limit: 1 })).toBe('2\tconst pot = tea\n(1 more lines)')
  await expect(run('Edit', { file_path: 'src/a.ts', old_string: 'tea', new_string: 'cup' })).rejects.toThrow('2 times')
  await run('Edit', { file_path: 'src/a.ts', old_string: 'tea', new_string: 'cup', replace_all: true })
  expect(readFileSync(join(cwd, 'src/a.ts'), 'utf8')).toBe('const cup = 1\nconst pot = cup\n')
  await expect(run('Glob', { pattern: '../*' })).rejects.toThrow('below its folder')
})

test('a pattern that spells the way reaches neither the keys nor through a link', async () => {
  const { cwd, run } = folder()
  const outside = temporaryFolder()
  mkdirSync(join(cwd, 'data/.letta'), { recursive: true })
  for (const folder of [outside, join(cwd, 'data/.letta')]) writeFileSync(join(folder, 'token'), 'secret')
  symlinkSync(outside, join(cwd, 'data/link'))
  for (const way of ['data/.letta/*', 'data/link/*']) {
    expect(await run('Grep', { pattern: 'secret', glob: way })).toBe('Nothing matches.')
    expect(await run('Glob', { pattern: way })).toBe('No file matches.')
  }
})

test('a search that would never end is cut off', async () => {
  const { cwd, run } = folder()
  writeFileSync(join(cwd, 'a.txt'), `${'a'.repeat(40)}!`)
  await expect(run('Grep', { pattern: '^(a+)+$' })).rejects.toThrow('timed out')
})

test('a file with the line ends of Windows is edited with plain ones, and keeps its own', () => {
  expect(replaceText('a\r\nb\r\nc\r\n', 'a\nb', 'x\ny\r\nz')).toBe('x\r\ny\r\nz\r\nc\r\n')
  expect(replaceText('a\nb\r\n', 'a\nb', 'x\ny')).toBe('x\ny\r\n')
})
