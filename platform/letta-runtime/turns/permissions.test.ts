import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { PermissionMode } from '../protocol.ts'
import { StateFile } from '../server/state-file.ts'
import { temporaryHome } from '../server.fixture.ts'
import { fileTools } from '../tools/files.ts'
import { shellTool } from '../tools/shell.ts'
import type { ToolContext } from '../tools/tool.ts'
import { Permissions } from './permissions.ts'

test('a tool looks around in its own places alone, and keys are never read unasked', () => {
  const home = temporaryHome()
  const stateFolder = join(home, '.letta')
  const cwd = join(home, 'work')
  const folder = join(stateFolder, 'lc-local-backend/memfs/agent-1/memory')
  for (const made of [cwd, folder]) mkdirSync(made, { recursive: true })
  symlinkSync(stateFolder, join(cwd, 'link'))
  const context = { agentId: 'agent-1', cwd, stateFolder, memory: { folder } } as unknown as ToolContext
  const permissions = new Permissions(new StateFile(join(home, 'permissions.json'), {}))
  const asks = (name: string, mode: PermissionMode, path: string) => {
    const tool = [...fileTools, shellTool].find(tool => tool.name === name)!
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
  expect(asks('Write', 'acceptEdits', '../a.txt')).toHaveLength(1)

  expect(asks('Bash', 'standard', 'ls')).toEqual([{ id: 'Bash: ls', text: 'Always allow “ls”' }])
  permissions.grant('agent-1', ['Bash: ls', 'Read in /etc'])
  expect(asks('Bash', 'standard', 'ls')).toBeNull()
  expect(asks('Bash', 'standard', 'ls -a')).toHaveLength(1)
  expect(asks('Read', 'standard', '/etc/hosts')).toBeNull()
  expect(asks('Bash', 'strict', 'ls')).toEqual([])
})
