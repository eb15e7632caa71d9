/*
 * Backs up a companion with several chats, replays one of them through the command line entry, and
 * judges the result by the log, the restored home and the processes still running. The calls that
 * must do nothing come first, as they have to leave the diagnostics folder unmade. The two replays
 * after them append to the same log, so its lines stand in the order of the calls.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { listProcesses } from '../../../ground/programs/process-tree.ts'
import { startCloud } from '../../../platform/cloud/index.ts'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { backupsFixture } from '../../backup/fixture/backups.ts'
import { runChatReplayFromArgv } from './chat-replay.ts'

test('one chat is restored into a home of its own, and each step is logged', { timeout: 180_000 }, async () => {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const stored = { backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: `raw:${cloud.createApiKey()}` }
  const { newCompanion, say, backUp, program, store } = await backupsFixture(stored)
  const agentId = await newCompanion()
  const { chat } = await say(agentId, '!say This one.', { conversationId: null })
  await say(agentId, '!say Another.', { conversationId: null })
  const snapshot = await backUp(agentId)
  // The folder `d` isn't made here, so its absence later proves that a refused call wrote nothing.
  const [temporary, elsewhere, diagnosticsFolder] = [temporaryFolder(), temporaryFolder(), join(temporaryFolder(), 'd')]
  vi.stubEnv('TMPDIR', temporary)
  // A store named in the environment, which the replay must not use: it has to be empty at the
  // end.
  vi.stubEnv('LETTA_LOCAL_BACKEND_DIR', elsewhere)
  onTestFinished(() => void vi.unstubAllEnvs())
  const needs = { diagnosticsFolder, resolveLettaCli: () => program.resolveLettaCli(), openStore: () => store }
  const replay = (value: string) => runChatReplayFromArgv(needs, ['app', `--tallowmere-replay-chat=${value}`])

  expect(await runChatReplayFromArgv(needs, ['app'])).toBe(false)
  // Two parts name an agent and a snapshot but no chat.
  await expect(replay('a/b')).rejects.toThrow('replay: expected <sourceAgentId>/<snapshotId>/<conversationId>')
  expect(existsSync(diagnosticsFolder)).toBe(false)
  expect(await replay(`${agentId}/${snapshot.id}/${chat.id}`)).toBe(true)
  // The chat's id here is `a/b`, as it may hold slashes. A replay that fails still answers true;
  // the failure is found in the log.
  expect(await replay(`${agentId}/gone/a/b`)).toBe(true)

  const log = readFileSync(join(diagnosticsFolder, 'replay.log'), 'utf8').trim().split('\n')
  const lines = log.map(line => JSON.parse(line))
  expect(lines).toMatchObject([
    { step: 'start', conversationId: chat.id, agentId, snapshotId: snapshot.id },
    { step: 'preview', excludedChats: 1 },
    { step: 'previewed', blockers: [], chats: 3, excluded: 1 },
    { step: 'restored', ok: true, error: null },
    { step: 'start', conversationId: 'a/b' },
    { step: 'failed', error: expect.any(String) },
  ])
  const { home, destination } = lines[3]
  // One companion was restored into the home, and it is the one the log names.
  expect(readdirSync(join(home, '.letta', 'lc-local-backend', 'memfs'))).toEqual([destination])
  expect(readdirSync(elsewhere)).toEqual([])
  // The home lies below this TMPDIR, so a runtime left running would show the path in its command.
  expect((await listProcesses()).filter(({ command }) => command.includes(temporary))).toEqual([])
})
