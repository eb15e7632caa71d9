/*
 * Runs the handlers for companion settings and for the working folder against a backend fixture
 * instead of mocks. The first test writes secrets, a toolset and dream settings through the
 * request table and reads them back. The second reads real files of this repository and of a
 * temporary folder, then checks the diagnostics before and after the switch to the person's own
 * home folder.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { plainConversations } from '../../chat/road.fixture.ts'
import { backendFixture } from '../../companions/backend.fixture.ts'
import { getDiagnostics } from '../../runtime/diagnostics.ts'
import type { Services } from '../services.ts'
import { agentSettingsHandlers } from './agent-settings.ts'
import { workingFolderHandlers } from './working-folder.ts'

test('the runtime keeps secrets, tools and dreams for each companion', async () => {
  const { live, newCompanion, newChat } = await backendFixture()
  const conversations = plainConversations(live)
  // The cast lets the test pass just the two services that this table takes apart.
  const requests = agentSettingsHandlers({ live, conversations } as Services)
  const agentId = await newCompanion()

  // Names differ by case, so a_key and A_KEY stay two secrets. The expected order is that of
  // character codes: capitals, then the underscore, then small letters.
  for (const name of ['a_key', '_Z', 'B', 'A_KEY']) await requests.setSecret(agentId, name, `value of ${name}`)
  expect(await requests.listSecretNames(agentId)).toEqual(['A_KEY', 'B', '_Z', 'a_key'])
  expect(await requests.removeSecret(agentId, 'B')).toEqual(['A_KEY', '_Z', 'a_key'])
  // A leading digit, a hyphen, a space and a trailing line break are each refused. The error comes
  // at once and not as a rejected promise, which is why the call is wrapped in a function.
  for (const name of ['1TOKEN', 'MY-TOKEN', 'A B', 'A\n']) {
    expect(() => requests.setSecret(agentId, name, 'x')).toThrow('Use letters, numbers and underscores')
  }

  const chatId = await newChat(agentId, 'Plans')
  // The spy is set after the chat exists and lets requests through, so the runtime really changes
  // while the calls are recorded.
  const asked = vi.spyOn(live.control, 'request')
  expect(await requests.getToolset(agentId)).toMatchObject({
    preference: 'auto',
    options: [{ id: 'auto' }, { id: 'default' }, { id: 'codex' }, { id: 'letta' }, { id: 'none' }],
  })
  expect(await requests.setToolset(agentId, 'none')).toMatchObject({ preference: 'none', current: 'none' })
  const changes = asked.mock.calls.filter(([type]) => type === 'update_toolset')
  // One choice for the companion must reach its default conversation and each listed chat, here
  // two updates in this order.
  expect(changes.map(([, { runtime }]) => runtime)).toEqual([
    { agent_id: agentId, conversation_id: 'default' },
    { agent_id: agentId, conversation_id: chatId },
  ])

  const dreams = { trigger: 'step-count', stepCount: 25, merge: 'auto', mergeInstructions: '' } as const
  expect(await requests.getDreamSettings(agentId)).toEqual(dreams)
  // The step count is changed along with the trigger to show that 7 is kept even while dreaming is
  // off. The second read proves that the values were stored and not merely echoed.
  const chosen = { ...dreams, trigger: 'off', stepCount: 7, mergeInstructions: 'Be brief.' } as const
  expect(await requests.setDreamSettings(agentId, chosen)).toEqual(chosen)
  expect(await requests.getDreamSettings(agentId)).toEqual(chosen)
})

test('the working folder is read by the runtime, and a problem can be reported', async () => {
  const { live, program, folder, newCompanion } = await backendFixture()
  await newCompanion()
  const { listDirectory, readWorkingFile } = workingFolderHandlers({ live } as Services)
  // Three levels up from this folder lies the root of the repository, so moving this test changes
  // what it reads.
  const root = join(import.meta.dirname, '../../..')
  const { folders, files } = await listDirectory(root, '')
  expect(folders).toEqual(expect.arrayContaining(['bridge', 'main']))
  expect(folders.filter(name => name.startsWith('.git') || name === 'node_modules')).toEqual([])
  expect(files).toContain('package.json')
  expect(files).not.toContain('.gitignore')
  expect(await readWorkingFile(root, 'package.json')).toBe(readFileSync(join(root, 'package.json'), 'utf8'))
  // In latin1 the bytes of "ü" and "ß" aren't valid UTF-8 here, so the reader has to fall back.
  // The UTF-16 file is known by its byte order mark, which must not appear in the text.
  for (const encoding of ['latin1', 'utf16le'] as const) {
    writeFileSync(join(folder, 'old.txt'), `${encoding === 'utf16le' ? '\uFEFF' : ''}Grüße`, encoding)
    expect(await readWorkingFile(folder, 'old.txt')).toBe('Grüße')
  }
  await expect(readWorkingFile(root, 'none')).rejects.toThrow()
  await expect(readWorkingFile(root, 'renderer/icon.png')).rejects.toThrow("This file isn't plain text")
  await expect(listDirectory('main', '')).rejects.toThrow('Choose a working folder first.')
  await expect(listDirectory(root, '..')).rejects.toThrow("That's outside the working folder.")

  // Nothing writes this file, and the expected log tail is empty text rather than an error.
  const logPath = join(folder, 'none.log')
  expect(getDiagnostics(program, '1.2.3', logPath)).toMatchObject({
    appVersion: '1.2.3',
    runtimeVersion: '0.34.36',
    platform: `${process.platform} ${process.arch}`,
    logTail: '',
    lettaHome: join(folder, 'sandbox-home'),
    sandbox: true,
  })
  program.setUseRealLettaHome(true)
  expect(getDiagnostics(program, '1.2.3', logPath)).toMatchObject({
    lettaHome: `${join(folder, 'home', '.letta')} (your own)`,
    sandbox: false,
  })
})
