/*
 * Pins down how names and links from outside become folder names, file paths and GitHub sources.
 * Most cases sit on a border: the last value accepted beside the first refused. The functions are
 * called directly, with no files or network.
 */
import { expect, test } from 'vitest'
import { parseGitHubUrl } from './github.ts'
import { checkSkillFilePath, safeName, skillLinkName, strictlyInside } from './skill-names.ts'

// Each run of other characters becomes one hyphen, and hyphens at the ends go: `PDF Tools!` turns
// into `pdf-tools-` and then `pdf-tools`. `console` only begins like a device name, so it passes.
test('a name becomes that of a folder, or is refused', () => {
  expect(['PDF Tools!', '../../x', '--a_b.c--', 'console'].map(safeName)).toEqual([
    'pdf-tools',
    '..-..-x',
    'a_b.c',
    'console',
  ])
  // `日本` shrinks to a lone hyphen and then to nothing, which is refused like the empty name.
  for (const name of ['', '日本', '..', 'end.', 'CON', 'lpt1.txt', '.GIT', ' .git ']) {
    expect(() => safeName(name), name).toThrow('This skill has no safe folder name.')
  }
})

test('a file keeps a path that is safe on every system', () => {
  // `com0` is no device, as the numbers run from 1 to 9, and 400 characters is the longest path
  // allowed.
  for (const path of ['a b/ü.md', '.gitignore', 'com0', 'x'.repeat(400)]) expect(checkSkillFilePath(path)).toBe(path)
  const ways = ['', '/a', 'a//b', 'a/../b', './a', 'a\\b', 'a\nb', 'c:a', 'a?', 'a./b', 'a /b', 'x'.repeat(401)]
  const names = ['a/NUL.txt', 'com²', 'CONIN$', '.git/config', 'a/.Git/hooks/x', 'GIT~1/config']
  for (const path of [...ways, ...names]) {
    expect(() => checkSkillFilePath(path), path).toThrow(
      new Error(`A skill file has an unsafe name: ${path.slice(0, 120)}`),
    )
  }
  // `..a` is an ordinary name that starts with dots, while `/r/../b` climbs out of the root.
  expect(['/r/a', '/r/..a', '/r', '/r/../b', '/'].filter(path => strictlyInside('/r', path))).toEqual([
    '/r/a',
    '/r/..a',
  ])
})

test('a skill is switched off by the name of its folder', () => {
  // When no usable folder name is left, as with a bare `SKILL.md` or `..`, the skill's own name is
  // taken.
  const paths = ['/s/pdf', '/s/pdf/', 'C:\\s\\pdf\\skill.md', '', '/s/..', 'SKILL.md']
  expect(paths.map(path => skillLinkName({ path, name: 'own' }))).toEqual(['pdf', 'pdf', 'pdf', 'own', 'own', 'own'])
})

test.each([
  [' https://github.com/o/r.git/ ', 'main', ''],
  ['https://github.com/o/r/tree/v1', 'v1', ''],
  ['https://github.com/o/r/blob/main/skill.md', 'main', ''],
  ['https://github.com/o/r/blob/main/a/b/SKILL.md?plain=1#L3', 'main', 'a/b'],
  ['https://github.com/o/r/tree/main/my%20skill//', 'main', 'my skill'],
  [' www.github.com/o/r', 'main', ''],
])('the link %s', (link, ref, path) => {
  expect(parseGitHubUrl(link)).toEqual({ owner: 'o', repo: 'r', ref, path })
})

test.each([
  'http://github.com/o/r',
  'https://github.com.evil.test/o/r',
  'https://github.com/o',
  'https://github.com/o/r/issues/1',
])('%s is no folder link', link => {
  expect(() => parseGitHubUrl(link)).toThrow(
    "That doesn't look like a GitHub folder link (https://github.com/owner/repo/tree/main/path).",
  )
})
