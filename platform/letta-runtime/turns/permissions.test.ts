/*
 * Checks which tool calls run by themselves, which are asked about with something to allow for
 * good, and which are asked about with nothing to allow. Real folders are laid out under a
 * temporary home, then `suggestionsFor` is asked about one call at a time. Null lets the call run,
 * a list means asking, and an empty list offers no lasting grant. The first test keeps one
 * `Permissions` throughout, so what it grants changes what the lines after it expect.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import type { PermissionMode } from '../protocol/frames.ts'
import { StateFile } from '../system/state-file.ts'
import { fileTools } from '../tools/files.ts'
import { memoryTools } from '../tools/memory.ts'
import { shellTool } from '../tools/shell.ts'
import type { ToolContext } from '../tools/tool.ts'
import { Permissions } from './permissions.ts'

test('a tool looks around in its own places alone, and keys are never read unasked', () => {
  const home = temporaryFolder()
  const stateFolder = join(home, '.letta')
  const cwd = join(home, 'work')
  const folder = join(stateFolder, 'lc-local-backend/memfs/agent-1/memory')
  for (const made of [cwd, folder]) mkdirSync(made, { recursive: true })
  // By its text `link/providers` lies in the working folder, but on disk it is in the state
  // folder. The loop below expects the second to count.
  symlinkSync(stateFolder, join(cwd, 'link'))
  const context = { agentId: 'agent-1', cwd, stateFolder, memory: { folder } } as unknown as ToolContext
  const permissions = new Permissions(new StateFile(join(home, 'permissions.json'), {}))
  const asks = (name: string, mode: PermissionMode, path: string) => {
    const tool = [...fileTools, shellTool].find(tool => tool.name === name)!
    // The same value goes in as file and as command, so one helper serves both the file tools and
    // the shell.
    return permissions.suggestionsFor(tool, { file_path: path, command: path }, mode, context)
  }

  expect(asks('Read', 'standard', 'notes/a.txt')).toBeNull()
  expect(asks('Read', 'standard', join(folder, 'MEMORY.md'))).toBeNull()
  expect(asks('Read', 'standard', '/etc/hosts')).toEqual([{ id: 'Read in /etc', text: 'Always allow Read in /etc' }])
  expect(asks('Read', 'unrestricted', '/etc/hosts')).toBeNull()
  expect(asks('Read', 'strict', 'a.txt')).toEqual([])
  for (const path of [join(stateFolder, 'providers'), 'link/providers', '../.letta/new']) {
    expect(asks('Read', 'unrestricted', path)).toEqual([])
  }
  expect(asks('Write', 'acceptEdits', 'a.txt')).toBeNull()
  // One level above `work` is neither the tool's own place nor the state folder, so there is one
  // suggestion.
  expect(asks('Write', 'acceptEdits', '../a.txt')).toHaveLength(1)

  expect(asks('Bash', 'standard', 'ls')).toEqual([{ id: 'Bash: ls', text: 'Always allow “ls”' }])
  permissions.grant('agent-1', ['Bash: ls', 'Read in /etc'])
  expect(asks('Bash', 'standard', 'ls')).toBeNull()
  // The grant was for `ls` as a whole command; `ls -a` makes another key.
  expect(asks('Bash', 'standard', 'ls -a')).toHaveLength(1)
  expect(asks('Read', 'standard', '/etc/hosts')).toBeNull()
  expect(asks('Bash', 'strict', 'ls')).toEqual([])
})

// The last column is true for null and false for an empty list. One path reaches the skills
// through `..` and with a capital letter, so comparing the text as written would miss it.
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
  const places = { cwd: join(home, 'work'), stateFolder, memory: { folder: join(stateFolder, 'memory') } }
  const context = { agentId: 'agent-1', forGuest: true, ...places } as unknown as ToolContext
  const tool = [...fileTools, ...memoryTools].find(tool => tool.name === name)!
  const permissions = new Permissions(new StateFile(join(home, 'permissions.json'), {}))
  expect(permissions.suggestionsFor(tool, { path, file_path: path }, mode, context)).toEqual(isAllowed ? null : [])
})
