/*
 * Runs Skills against a fixture runtime and a played GitHub, so installs, lists and removals go
 * through real memory and real folders. `withRuntime` wires these together and gives each test
 * shortcuts to install the PDF skill and to list what was added. The later tests call `skillsOf`
 * and `downloadSkill` directly, for merging rules and refusals that need no runtime.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { NewSkill } from '../../../bridge/requests/skills.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import { systemClock } from '../../system/clock.ts'
import { MemoryFiles } from '../memory-files.ts'
import { localMemoryDir } from '../memory-folder.ts'
import { downloadSkill } from './download-skill.ts'
import { type Files, playGitHub, skillText } from './github.fixture.ts'
import { GitHub } from './github.ts'
import { skillsOf } from './list-skills.ts'
import { Skills } from './skills.ts'

const SOURCE = { owner: 'o', repo: 'r', ref: 'main', path: 'pdf' }
/**
 * Each file tries one rule. The script has a byte order mark, a Windows line ending and a `#` in
 * its name, all of which must survive. The icon holds a zero byte and `latin.txt` isn't UTF-8, so
 * neither can go into memory. The video is one byte over a mebibyte and is left out even on the
 * computer. `pdf-other` only shares the beginning of the folder's name.
 */
const PDF: Files = {
  'pdf/SKILL.md': skillText('PDF Tools!', 'Use `qpdf`.'),
  'pdf/scripts/split #1.sh': '\uFEFFecho ü\r\n',
  'pdf/icon.png': Buffer.from([137, 0, 1]),
  'pdf/latin.txt': Buffer.from('caf\xe9', 'latin1'),
  'pdf/video.mp4': Buffer.alloc(1024 * 1024 + 1),
  'pdf-other/SKILL.md': skillText('other'),
}

async function githubWith(files: Files) {
  const played = await playGitHub({ 'o/r': files })
  return { played, github: new GitHub(systemClock, played.apiUrl, played.rawUrl) }
}

/**
 * The GitHub source stays the same for every install, so a test changes what is installed by
 * pushing new files to `played`.
 */
async function withRuntime() {
  const fixture = await liveFixture()
  const agentId = await fixture.newCompanion()
  const { played, github } = await githubWith(PDF)
  const { control } = fixture.live
  const memory = new MemoryFiles(control)
  const folder = join(fixture.folder, 'skills')
  const skills = new Skills({ control, memory, github, folder })
  return {
    ...{ agentId, played, control, memory, folder, skills },
    memoryFolder: localMemoryDir(agentId, fixture.program.effectiveRuntimeHome())!,
    install: (target: NewSkill['target']) => skills.installSkill({ source: SOURCE, target, agentId }),
    // The runtime lists a built-in skill of its own, which is filtered out so that tests see only
    // what they installed.
    added: async () => (await skills.listSkills(agentId)).filter(({ source }) => source !== 'bundled'),
  }
}

test("a skill's texts go into the companion's memory, and leave it again", async () => {
  const { agentId, played, skills, memory, memoryFolder, install, added } = await withRuntime()
  const url = 'https://github.com/o/r/blob/main/pdf/SKILL.md'
  expect(await skills.installSkill({ url, target: 'agent', agentId })).toEqual({ name: 'pdf-tools' })
  // A neighbour whose folder begins with the same name. It must outlive the removal of
  // `pdf-tools`, which depends on the slash that ends the prefix there.
  await memory.writeMemoryFile(agentId, 'skills/pdf-tools-2/notes.md', 'Of another skill')
  const kept = async () =>
    (await memory.listMemory(agentId)).files.map(({ path }) => path).filter(path => /^sk/.test(path))
  expect((await kept()).sort()).toEqual([
    'skills/pdf-tools-2/notes.md',
    'skills/pdf-tools/SKILL.md',
    'skills/pdf-tools/scripts/split #1.sh',
  ])
  // Read from disk rather than through MemoryFiles, to show that the text arrived unchanged, mark
  // and line ending included.
  expect(readFileSync(join(memoryFolder, 'skills/pdf-tools/scripts/split #1.sh'), 'utf8')).toBe('\uFEFFecho ü\r\n')
  const [skill, ...others] = await added()
  expect(others).toEqual([])
  expect(skill).toMatchObject({
    id: 'agent:pdf-tools',
    description: 'All about PDF Tools!',
    needs: { programs: ['qpdf'] },
  })

  // The new SKILL.md starts with a byte order mark, and its description must still be read.
  // Installing again writes over files of the same path but deletes nothing, so the companion's
  // own `learned.md` stays.
  played.push('o/r', { 'pdf/SKILL.md': `\uFEFF${skillText('PDF Tools!', 'Newer.')}` })
  await memory.writeMemoryFile(agentId, 'skills/pdf-tools/learned.md', 'By the companion')
  await install('agent')
  expect(await kept()).toContain('skills/pdf-tools/learned.md')
  expect((await added()).map(({ description }) => description)).toEqual(['All about PDF Tools!'])

  // Installing and removing both ask `listMemory` before they change anything, so this one answer
  // is enough to stop both. The real method must be back before the removal below.
  const paused = vi.spyOn(memory, 'listMemory').mockResolvedValue({ enabled: true, files: [], syncPaused: true })
  await expect(install('agent')).rejects.toThrow('Memory is read-only while sync is paused.')
  await expect(skills.removeSkill({ agentId, skill: skill! })).rejects.toThrow('read-only while sync is paused.')
  paused.mockRestore()
  await skills.removeSkill({ agentId, skill: skill! })
  expect(await kept()).toEqual(['skills/pdf-tools-2/notes.md'])

  // No skill is left in memory by now, so the first one listed is the runtime's own.
  const [builtIn] = await skills.listSkills(agentId)
  await expect(skills.removeSkill({ agentId, skill: builtIn! })).rejects.toThrow(
    'Built-in skills come with the runtime',
  )
  await expect(skills.installSkill({ target: 'agent', agentId })).rejects.toThrow(
    'Choose a skill or paste a GitHub link.',
  )
})

// Two installs fail at different points, one over its files and one over the runtime's answer.
// After both, the first version must still be complete and switched on.
test('a skill for all agents is replaced as a whole, and a failed install leaves the old one working', async () => {
  const { agentId, played, control, folder, skills, install, added } = await withRuntime()
  await install('computer')
  const files = () => readdirSync(join(folder, 'pdf-tools')).sort()
  expect(files()).toEqual(['SKILL.md', 'icon.png', 'latin.txt', 'scripts'])

  const newer = { 'pdf/SKILL.md': skillText('PDF Tools!', 'Use `mutool`.') }
  // `a` can't be both a file and a folder, so these files can't all be laid out on disk.
  played.push('o/r', { ...newer, 'pdf/a': 'a file', 'pdf/a/b': 'and a folder of that name' })
  await expect(install('computer')).rejects.toThrow()
  played.push('o/r', newer)
  // Only the next request is refused, so the installs further down reach the runtime again.
  vi.spyOn(control, 'request').mockRejectedValueOnce(new Error('Not now.'))
  await expect(install('computer')).rejects.toThrow('Not now.')
  // No half-made folder may be left beside the skill, and the needs read from disk are still those
  // of the old text.
  expect(readdirSync(folder)).toEqual(['pdf-tools'])
  expect(await added()).toMatchObject([{ source: 'global', needs: { programs: ['qpdf'] } }])

  // Two installs at once must end as one folder. Only SKILL.md is in it, so the icon and scripts
  // of the old version are gone, unlike in memory, where other files stay.
  await Promise.all([install('computer'), install('computer')])
  expect([readdirSync(folder), files()]).toEqual([['pdf-tools'], ['SKILL.md']])
  // This skill lies in the folder for all agents, so its files are deleted as well as its entry in
  // the list.
  await skills.removeSkill({ agentId, skill: (await added())[0]! })
  expect([await added(), readdirSync(folder)]).toEqual([[], []])
})

// The skill's path runs through a link inside the skills folder, while its files are outside. A
// check of the path's text alone would take them for the app's own and could delete them.
test('a skill that lies elsewhere is switched off and keeps its files, also behind a link', async () => {
  const { agentId, control, folder, skills, added } = await withRuntime()
  const theirs = join(folder, '..', 'theirs')
  for (const made of [theirs, folder]) mkdirSync(made)
  writeFileSync(join(theirs, 'SKILL.md'), skillText('theirs'))
  symlinkSync(theirs, join(folder, 'linked'))
  await control.request('skill_enable', { skill_path: join(folder, 'linked') })
  await skills.removeSkill({ agentId, skill: (await added())[0]! })
  expect(await added()).toEqual([])
  expect(existsSync(join(theirs, 'SKILL.md'))).toBe(true)
})

// The first spy stays in place when the second is added, so the last call has neither reading. The
// error it passes on is the one from memory.
test('the list needs one of its two readings', async () => {
  const { agentId, control, memory, skills } = await withRuntime()
  vi.spyOn(memory, 'listMemory').mockRejectedValue(new Error('No memory.'))
  expect(await skills.listSkills(agentId)).toMatchObject([{ source: 'bundled' }])
  vi.spyOn(control, 'connect').mockRejectedValue(new Error('No status.'))
  await expect(skills.listSkills(agentId)).rejects.toThrow('No memory.')
})

test("a skill in memory hides the computer's of that name, and no other", async () => {
  const file = { path: 'skills/pdf/SKILL.md', content: '', system: false, size: 0, kind: 'markdown', references: [] }
  // In turn: no source counts as global, so memory hides it; a built-in skill of the same name
  // stays; an agent skill is dropped, because memory itself is read for those; null is skipped;
  // and an unknown source counts as global.
  const reported = [
    { name: 'pdf' },
    { id: 'pdf', source: 'bundled' },
    { id: 'x', source: 'agent' },
    null,
    { name: 'y', source: '?' },
  ]
  // `skills/a/b/SKILL.md` lies one folder too deep to be a skill, so it adds nothing.
  const listed = await skillsOf([file, { ...file, path: 'skills/a/b/SKILL.md' }], reported)
  expect(listed.map(({ id, name, source }) => `${id} ${name} ${source}`)).toEqual([
    'agent:pdf pdf agent',
    'pdf pdf bundled',
    'y y global',
  ])
})

test('all files come from one commit, though the branch moves meanwhile', async () => {
  const { played, github } = await githubWith({ 'SKILL.md': '---\ndescription: d\n---', 'a.md': 'first' })
  // The branch moves while the file list is being asked for. `void` makes the hook return
  // undefined, so the request is still answered as usual.
  played.trouble = path => void (path.includes('/trees/') && played.push('o/r', { 'SKILL.md': '', 'a.md': 'second' }))
  const { name, files } = await downloadSkill(github, { ...SOURCE, path: '' })
  // With no name in SKILL.md and no folder in the source, the repository's name is used.
  expect([name, String(files[1]!.bytes)]).toEqual(['r', 'first'])
})

/**
 * With SKILL.md these make 61 files, one more than allowed.
 */
const many = Object.fromEntries(Array.from({ length: 60 }, (_, index) => [`pdf/${index}.md`, '']))
const good = { 'pdf/SKILL.md': skillText('pdf') }

test.each<[Files, string]>([
  [{ 'pdf/skill.md': '' }, "There's no SKILL.md in that folder, so it isn't a skill."],
  [{ ...good, ...many }, 'That skill has 61 files; Tallowmere installs skills with up to 60.'],
  [{ 'pdf/SKILL.md': '# Bare' }, "This skill's SKILL.md has no description, which the runtime requires."],
  [{ 'pdf/SKILL.md': skillText('.git') }, 'This skill has no safe folder name.'],
  [{ ...good, 'pdf/../../x': '' }, 'A skill file has an unsafe name: ../../x'],
  [{ ...good, 'pdf/gone': '' }, "Couldn't download pdf/gone (410)."],
  [{ ...good, 'pdf/grown': '' }, 'pdf/grown is bigger than Tallowmere installs.'],
  [{ ...good, truncated: '' }, 'That repository is too large for GitHub to list in full, so nothing was installed.'],
])('refused %#', async (files, message) => {
  const { played, github } = await githubWith(files)
  // The key `truncated` is a file and a switch at once: its presence makes the played GitHub call
  // its list incomplete.
  played.truncated = 'truncated' in files
  // `grown` is empty in the repository but answers with two mebibytes, so the limit has to hold
  // for what arrives, not only for the listed size.
  played.trouble = (path, response) =>
    (path.endsWith('gone') && response.writeHead(410).end()) ||
    (path.endsWith('grown') && response.end(Buffer.alloc(2 ** 21)))
  await expect(downloadSkill(github, SOURCE)).rejects.toThrow(message)
})
