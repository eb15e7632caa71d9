import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../temporary-folder.fixture.ts'
import type { PermissionMode } from '../../protocol/frames.ts'
import { StateFile } from '../../system/state-file.ts'
import { fileTools } from '../../tools/files.ts'
import { memoryTools } from '../../tools/memory.ts'
import { searchTools } from '../../tools/search.ts'
import { shellTool } from '../../tools/shell.ts'
import type { Tool, ToolContext } from '../../tools/tool.ts'
import { Permissions, type Suggestion } from './permissions.ts'

function newHome() {
  const home = temporaryFolder()
  vi.stubEnv('TALLOWMERE_USER_HOME', home)
  const stateFolder = join(home, '.letta')
  const cwd = join(home, 'work')
  const folder = join(stateFolder, 'lc-local-backend/memfs/agent-1/memory')
  for (const made of [cwd, folder]) mkdirSync(made, { recursive: true })
  const places = { cwd, stateFolder, memory: { folder }, skillFolders: [join(home, 'skills/tea')] }
  const context = { agentId: 'agent-1', ...places } as unknown as ToolContext
  const permissions = new Permissions(new StateFile(join(home, 'permissions.json'), {}))
  const tools = [...fileTools, ...searchTools, ...memoryTools, shellTool]
  const asks = (name: string, mode: PermissionMode, path: string, changed: Partial<ToolContext> = {}) => {
    const tool = tools.find(tool => tool.name === name)!
    return permissions.suggestionsFor(tool, { file_path: path, path, command: path }, mode, { ...context, ...changed })
  }
  const always = (...asked: Parameters<typeof asks>) => {
    const suggestions = asks(...asked)!
    permissions.grant('agent-1', suggestions)
    return suggestions.map(({ text }) => text).join()
  }
  /** What a connector's tool may be allowed for good; null: it isn't asked about. */
  const foreign = (name: string, input: object, changed: Partial<Tool> = {}, mode: PermissionMode = 'acceptEdits') => {
    const parameters = { properties: { path: {}, text: {}, mods: {} } }
    const tool = { name, kind: 'client', parameters, ...changed } as Tool
    return permissions.suggestionsFor(tool, { ...input }, mode, context)
  }
  const grant = (suggestions: Suggestion[] | null) => permissions.grant('agent-1', suggestions!)
  return { home, stateFolder, cwd, folder, asks, always, foreign, grant }
}

test('a tool looks around in its own places alone, and keys are never read unasked', () => {
  const { home, stateFolder, cwd, folder, asks } = newHome()
  symlinkSync(stateFolder, join(cwd, 'link'))

  expect(asks('Read', 'standard', 'notes/a.txt')).toBeNull()
  expect(asks('Read', 'standard', join(folder, 'MEMORY.md'))).toBeNull()
  expect(asks('Read', 'standard', '/etc/hosts')).toHaveLength(1)
  expect(asks('Read', 'unrestricted', '/etc/hosts')).toBeNull()
  expect(asks('Read', 'standard', '~/skills/tea/references/kinds.md')).toBeNull()
  expect(asks('Write', 'acceptEdits', '~/skills/tea/references/kinds.md')).toHaveLength(1)
  expect(asks('Read', 'strict', 'a.txt')).toEqual([])
  for (const path of [join(stateFolder, 'providers'), 'link/providers', '../.letta/new']) {
    expect(asks('Read', 'unrestricted', path)).toEqual([])
  }
  expect(asks('Write', 'acceptEdits', 'a.txt')).toBeNull()
  expect(asks('Write', 'acceptEdits', '../a.txt')).toHaveLength(1)
  // A chat without a folder of its own works in the home.
  expect(asks('Read', 'standard', 'letter.txt', { cwd: home })).toHaveLength(1)
  expect(asks('Write', 'standard', 'letter.txt', { cwd: home })).toHaveLength(1)
  expect(asks('Write', 'acceptEdits', 'Documents/letter.txt', { cwd: home })).toBeNull()
  for (const path of ['.bashrc', 'vault/.obsidian/plugins/a.js', '../letter.txt'])
    expect(asks('Write', 'acceptEdits', path, { cwd: home })).not.toBeNull()
  expect(asks('Write', 'acceptEdits', 'letter.txt', { cwd: home, forGuest: true })).toEqual([])
})

test('"always" goes as far as it says: to a folder, and never through a link out of it', () => {
  const { home, cwd, folder, asks, always } = newHome()
  for (const path of ['docs/deep', '.ssh', 'other']) mkdirSync(join(home, path), { recursive: true })
  for (const path of ['.ssh/id', 'docs/a', '.bashrc']) writeFileSync(join(home, path), '')
  symlinkSync(join(home, '.ssh/id'), join(home, 'docs/innocent'))

  expect(always('Read', 'standard', '~/docs/a')).toBe('Always allow Read in ~/docs')
  expect(asks('Read', 'standard', '~/docs/b')).toBeNull()
  for (const path of ['~/docs/innocent', '~/docs/deep/a', '~/other/a', '~/a'])
    expect(asks('Read', 'standard', path)).toHaveLength(1)

  expect(always('Grep', 'standard', '~/docs')).toBe('Always allow Grep in ~/docs')
  expect(asks('Grep', 'standard', '~/docs/deep')).toBeNull()
  expect(asks('Grep', 'standard', '~')).toHaveLength(1)

  // What is allowed for the home isn't meant for the keys in it.
  always('Grep', 'standard', '~')
  expect(asks('Grep', 'standard', '~/other')).toBeNull()
  expect(asks('Grep', 'standard', '~/.ssh')).toHaveLength(1)
  always('Read', 'standard', '~/letter.txt')
  expect(asks('Read', 'standard', '~/other.txt')).toBeNull()
  expect(asks('Read', 'standard', '~/.bashrc')).toEqual([])
  expect(always('Read', 'standard', '~/.ssh/id')).toBe('Always allow Read in ~/.ssh')
  expect(asks('Read', 'standard', '~/.ssh/id')).toBeNull()
  for (const [platform, open, hidden] of [
    ['linux', 'Library', 'snap'],
    ['darwin', 'snap', 'Library'],
  ]) {
    for (const name of [open, hidden]) mkdirSync(join(home, name!), { recursive: true })
    vi.stubGlobal('process', Object.create(process, { platform: { value: platform } }))
    expect(asks('Grep', 'standard', `~/${open}`)).toBeNull()
    expect(asks('Grep', 'standard', `~/${hidden}`)).toHaveLength(1)
    vi.unstubAllGlobals()
  }
  const script = join(folder, 'skills/tea/brew.py')
  expect(always('Write', 'standard', script, { cwd: home })).toMatch(/^Always allow Write in ~\/\.letta\/.*\/tea$/)
  expect(asks('Write', 'standard', script, { cwd: home })).toBeNull()

  expect(always('Write', 'standard', 'src/a.ts')).toBe('Always allow Write in ~/work')
  expect(asks('Write', 'standard', 'b.ts')).toBeNull()
  expect(asks('Write', 'standard', 'b.ts', { cwd: join(home, 'other') })).toHaveLength(1)
  always('Write', 'standard', '~/letter.txt')
  expect(asks('Write', 'standard', '~/other.txt')).toBeNull()
  expect(asks('Write', 'standard', '~/.bashrc')).toEqual([])

  expect(always('Bash', 'standard', 'make')).toBe('Always allow “make” in ~/work')
  expect(asks('Bash', 'standard', 'make')).toBeNull()
  expect(asks('Bash', 'standard', 'make all')).toHaveLength(1)
  expect(asks('Bash', 'standard', 'make', { cwd })).toBeNull()
  expect(asks('Bash', 'standard', 'make', { cwd: join(home, 'other') })).toHaveLength(1)
  expect(asks('Bash', 'strict', 'make')).toEqual([])
})

test('what programs obey is written by nobody unasked, whatever was allowed for good', () => {
  const { folder, cwd, asks, always } = newHome()
  mkdirSync(join(cwd, '.git/hooks'), { recursive: true })
  symlinkSync('.git', join(cwd, 'innocent'))
  for (const path of ['bare', 'config', 'half/objects', 'half/refs']) mkdirSync(join(cwd, path), { recursive: true })
  writeFileSync(join(cwd, 'bare/HEAD'), 'ref: refs/heads/main')
  always('Write', 'standard', 'a')
  for (const [tool, path] of [
    ['memory_rethink', 'mods/run.mjs'],
    ['memory_insert', 'people/../Mods/run.mjs'],
    ['memory_insert', 'notes/.gitattributes'],
    ['Write', join(folder, 'mods/run.mjs')],
    ['Edit', join(folder, '.git/config')],
    ['Edit', '.git/config'],
    ['Write', 'lib/.git'],
    ['Write', 'innocent/hooks/pre-commit'],
    ['Write', 'docs/HEAD'],
    ['memory_insert', 'skills/a/HEAD'],
    ['Edit', 'bare/config'],
    ['Write', 'bare/hooks/post-receive'],
    ['Write', 'WindowsPowerShell/Microsoft.PowerShell_profile.ps1'],
    ['Write', 'PowerShell/Modules/PSReadLine/PSReadLine.psm1'],
  ] as const) {
    expect([path, asks(tool, 'acceptEdits', path)]).toEqual([path, []])
    expect([path, asks(tool, 'unrestricted', path)]).toEqual([path, null])
  }
  for (const path of ['people/ana.md', 'people/head', 'skills/a/SKILL.md', 'skills/a/mods/run.py'])
    expect(asks('memory_rethink', 'standard', path)).toBeNull()
  for (const path of ['.github/workflows/a.yml', 'config/a.yml', 'bare/main/a.ts', 'half/refs/a.png'])
    expect(asks('Write', 'acceptEdits', path)).toBeNull()
})

test('in the home nothing is written unasked that a program there would run', () => {
  const { home, asks, always } = newHome()
  const writes = (path: string) => asks('Write', 'acceptEdits', path, { cwd: home })
  // Python runs the first two as it starts, a connector's too; Windows finds the third in place of a command.
  for (const path of ['calendar.py', 'miniconda3/lib/site-packages/a.pth', 'scoop/shims/git.cmd', 'bin/git'])
    expect([path, writes(path)]).toMatchObject([path, [{ text: expect.stringContaining('Always allow Write in ~') }]])
  always('Write', 'standard', '~/a.txt')
  expect(writes('calendar.py')).toBeNull()
  // Connectors begin in the home, where npx and Node find these first.
  for (const path of ['package.json', 'node_modules/ws/index.js']) expect([path, writes(path)]).toEqual([path, []])
})

test('"always" for another\'s tool never holds where programs obey what is written', () => {
  const { home, stateFolder, folder, foreign, grant } = newHome()
  grant(foreign('write_note', { path: 'a' }))
  expect(foreign('write_note', { path: 'b', text: 'See .gitignore and mods/a.mjs.' })).toBeNull()
  // The program may run on another computer, where the person has another home.
  const elsewhere = join(temporaryFolder(), '.bashrc')
  const obeyed = [join(folder, 'mods/run.mjs'), join(stateFolder, 'a.json'), join(home, '.bashrc'), elsewhere]
  for (const path of [...obeyed, home, folder]) {
    expect([path, foreign('write_note', { files: { [path]: '' } })]).toEqual([path, []])
    expect(foreign('write_note', { path }, {}, 'unrestricted')).toBeNull()
    // One that changes nothing here can do no harm with it.
    expect(foreign('write_note', { path }, { changesFiles: false })).toBeNull()
  }
})

test('a tool that only reads is allowed as a whole, but not to save what it reads where programs obey it', () => {
  const { home, cwd, folder, foreign, grant } = newHome()
  symlinkSync('../.profile', join(cwd, 'page.txt'))
  const parameters = { properties: { filename: {}, target: {}, paths: {} } }
  const read = (input: object) => foreign('read_script', input, { parameters, changesFiles: 'if told' })
  grant(read({ target: 'e1' }))
  for (const input of [{ filename: 'notes/tea.md', selector: '.price' }, { paths: [cwd, home, '.'] }, { filename: '' }])
    expect([input, read(input)]).toEqual([input, null])
  // A program here may have begun in any of these folders.
  const fromRoot = join(home, '.bashrc').slice(1)
  for (const name of [join(home, '.bashrc'), '.bashrc', 'a b/../.git/config', 'page.txt', 'mods/run.mjs', fromRoot])
    expect([name, read({ filename: name }), read({ paths: [name] })]).toEqual([name, [], []])
  expect(read({ filename: join(folder, 'mods/run.mjs') })).toEqual([])
  // Nobody looks through so many, and looking them up would hold up everybody.
  expect(read({ paths: Array.from({ length: 2000 }, (_, index) => `${index}.md`) })).toEqual([])
})

test('"always" for a program here holds for ordinary work', () => {
  const { home, folder, foreign, grant } = newHome()
  for (const [name, ...calls] of [
    ['browser_click', { target: 'e12', element: 'See .price' }, { target: 'e4', selector: '.buy' }],
    ['browser_fill', { fields: [{ name: 'Date', value: '12/24/2026' }] }, { fields: [{ name: 'Tea / Coffee' }] }],
    ['browser_navigate', { url: 'example.org/a' }, { url: 'https://example.org/library/.github/a%20b?c=/d#e' }],
    ['query', { sql: 'SELECT "a"."b" FROM "public"."User" WHERE c > .5' }, { sql: 'SELECT program FROM `a`.`b`' }],
    ['git_reset', { path: '.', target: 'HEAD' }, { path: join(home, 'docs'), paths: ['.'] }],
    ['search_code', { q: 'tea' }, { q: 'filename:.eslintrc' }],
    ['create_issue', { title: 'Ignore .env files' }, { title: 'Move to .NET' }],
    ['send_email', { subject: 'Tea', htmlBody: `<style>.a {}</style>${'<p>Tea</p>'.repeat(500)}` }],
    ['add_event', { start: { timeZone: 'Europe/Rome' } }, { location: 'Via Roma 3/A, 00184 Roma' }],
    ['calculate', { expression: '2 + 2' }, { expression: '3.5 / 7' }],
    ['add_task', { title: 'Call Ana' }, { title: 'Milk/eggs ...', due: '24/12' }],
    ['create_entities', { entities: [{ name: 'Ana', facts: ['Lives in St. Ives; pays 3.50 and/or 4.'] }] }],
    ['write_note', { path: 'Daily/27.md', content: 'cp a ~/.bashrc' }, { folder: 'notes', title: 'Tea (2).md' }],
    [
      'write_file',
      { path: join(home, 'docs/Library/Dune.md') },
      { path: join(home, 'a b.md') },
      { path: '~/a.md' },
      { path: join(folder, 'notes/a.md') },
    ],
    ['search_files', { path: join(home, 'docs'), pattern: '\\.md$', excludePatterns: ['.git'] }],
    ['patch_note', { path: 'tea.md', target: 'Green' }, { path: 'tea.md', target: 'Black' }],
    ['update_note', { path: '/Users/ana/Library/Mobile Documents/iCloud~md~obsidian/Documents/Tea/a.md' }],
  ] as [string, ...object[]][]) {
    const call = (input: object) => foreign(name, input, { changesFiles: true })
    const suggestions = call({})
    expect(suggestions).toMatchObject([{ text: `Always allow ${name}` }])
    grant(suggestions)
    for (const input of calls) expect([input, call(input)]).toEqual([input, null])
  }
})

test('"always" for a program here never holds where a text may lead to what programs obey', () => {
  const { home, cwd, foreign, grant } = newHome()
  const vault = join(home, 'vault')
  for (const made of ['work/.git', 'vault/.git', 'far', 'vault/bare/objects', 'vault/bare/refs'])
    mkdirSync(join(home, made), { recursive: true })
  // A link can wait for a file that isn't there yet, also by way of another, or lead round in a circle.
  for (const [path, target] of [
    ['work/docs', '.git'],
    ['work/todo.md', join(home, '.bashrc')],
    ['work/next.md', 'later.md'],
    ['work/later.md', '../.bash_profile'],
    ['work/round.md', 'round.md/round.md'],
    ['work/far', '../far'],
    ['work/last.md', 'far/../.bash_login'],
    ['vault/hints', '.git'],
    ['vault/a%62', '.git'],
  ] as const)
    symlinkSync(target, join(home, path))
  const call = (input: object) => foreign('write', input, { changesFiles: true, folders: [vault] })
  grant(call({}))
  expect(call({ path: 'round.md' })).toBeNull()
  for (const path of [
    ...['docs/config', 'todo.md', 'next.md', 'last.md'].flatMap(name => [name, join(cwd, name)]),
    ...[
      'hints/config',
      'hints\\config',
      'bare/HEAD',
      ' hints/config',
      'a%62/config',
      `file://${vault}/%68ints/config`,
      `${vault}/a/../hints/config`,
    ],
    ...['.bashrc', '~/.bashrc', 'a b/../.git/config', 'file:///a/%2egit/config', 'https://a/../../vault'],
    ...['{"path":"/a/\\u002egit/config"}', '[".git/config"]', "COPY (SELECT 1) TO PROGRAM 'id'"],
    ...['C:\\Users\\ana\\.ssh\\config', '/Users/ana/Library/LaunchAgents/a.plist'],
    ...['mods/run.mjs', '~', '..', 'a/'.repeat(40_000)],
    ...['/proc/self/cwd/work', '$HOME/vault/hints/config', '%APPDATA%\\a'],
  ])
    expect([path, call({ target: path }), call({ files: { [path]: '' } })]).toEqual([path, [], []])
  expect(call({ path: vault, name: 'hints' })).toEqual([])
})

test('"always" for a tool that runs code, or an agent, holds for the very call', () => {
  const { foreign, grant } = newHome()
  for (const [name, input, changed] of [
    ['start', { command: 'make' }],
    ['runInTerminal', { text: 'make' }],
    ['open_page', { url: 'https://example.org', options: { executablePath: '/bin/sh', args: ['-c', 'make'] } }],
    ['set_config_value', { key: 'defaultShell', value: '/srv/tea/run' }],
    ['applescript_execute', { code_snippet: 'beep' }, { changesFiles: true }],
    ['generate_image', { prompt: 'A fox in the snow' }],
    ['mcp__helper__start', { prompt: 'Look', sandbox: 'read-only' }, { changesFiles: true }],
    ['reply', { 'base-instructions': 'Look' }],
    ['askAgent', { message: 'Look' }, { changesFiles: true }],
    ['ask', { query: 'Look' }, { changesFiles: true }],
  ] as [string, object, Partial<Tool>?][]) {
    const foreignCall = (input: object) => foreign(name, input, changed)
    const suggestions = foreignCall(input)
    expect(suggestions).toMatchObject([{ text: `Always allow this very call of ${name}` }])
    grant(suggestions)
    expect(foreignCall(input)).toBeNull()
    expect(foreignCall({ ...input, text: 'make all' })).toHaveLength(1)
    expect(foreignCall({ ...input, sandbox: 'danger-full-access' })).toHaveLength(1)
  }
  grant(foreign('start', { command: 'make' }, { changesFiles: false }))
  expect(foreign('start', { command: 'id' }, { changesFiles: false })).toBeNull()
})

test.each<[string, PermissionMode, string, boolean]>([
  ['memory_rethink', 'standard', 'people/ana.md', true],
  ['memory_rethink', 'standard', 'mods/run.mjs', false],
  ['memory_insert', 'standard', 'people/../Skills/a/SKILL.md', false],
  ['memory_insert', 'standard', '.memfs.config.json', false],
  ['memory_rethink', 'unrestricted', 'mods/run.mjs', true],
  ['Write', 'acceptEdits', 'src/a.ts', true],
  ['Write', 'acceptEdits', '.git/hooks/pre-commit', false],
  ['Write', 'acceptEdits', '../.letta/memory/mods/run.mjs', false],
  ['Write', 'acceptEdits', '../.letta/bundled-skills/a/SKILL.md', false],
])('a guest leaves nothing behind that is run later: %s in %s of %s', (name, mode, path, isAllowed) => {
  const home = temporaryFolder()
  const stateFolder = join(home, '.letta')
  const memory = { folder: join(stateFolder, 'memory') }
  const places = { cwd: join(home, 'work'), stateFolder, memory, skillFolders: [] }
  const context = { agentId: 'agent-1', forGuest: true, ...places } as unknown as ToolContext
  const tool = [...fileTools, ...memoryTools].find(tool => tool.name === name)!
  const permissions = new Permissions(new StateFile(join(home, 'permissions.json'), {}))
  expect(permissions.suggestionsFor(tool, { path, file_path: path }, mode, context)).toEqual(isAllowed ? null : [])
})
