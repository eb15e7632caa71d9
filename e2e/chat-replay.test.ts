/*
 * Replays a chat from a backup by command-line flag, first through a second start that hands over
 * to the running application, then through a first start. Progress is read from `replay.log`, and
 * at the end no recovery copy and no additional companion may exist.
 */
import { mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Application } from './fixture/application.ts'
import { AGENT, plantChat, plantCompanion, plantMemory } from './fixture/planted-chat.ts'

test('a second start and a first one replay a chat of a backup, and no companion comes of it', async () => {
  const env: NodeJS.ProcessEnv = {}
  // Built without starting, so that the temporary folder and the planted store exist before the
  // first launch. Its `end` therefore has to be registered by hand.
  const application = new Application({ env })
  onTestFinished(() => application.end())
  env.TMPDIR = join(application.folder, 'tmp')
  mkdirSync(env.TMPDIR)
  const store = plantCompanion(application)
  plantMemory(store)
  const chatId = plantChat(store, 'earlier', 20)
  await application.start()
  await application.controls.send({ command: 'answer', paths: [join(application.folder, 'Backups')] })
  const snapshot = await application.page.evaluate(async agentId => {
    await bridge.chooseBackupFolder()
    return bridge.backUpNow(agentId)
  }, AGENT)
  const flag = `--tallowmere-replay-chat=${AGENT}/${snapshot.id}/${chatId}`
  const logged = () =>
    readFileSync(join(application.userData, 'recovery-diagnostics', 'replay.log'), 'utf8')
      .trim()
      .split('\n')
      .map(line => JSON.parse(line))
  // A replay logs four steps, so number 2 skips the first four lines. A log that is missing or
  // still empty throws, and the wait tries again.
  async function expectReplay(number: number) {
    const steps = () => logged().slice((number - 1) * 4)
    await vi.waitFor(() => expect(steps().at(-1).step).toMatch(/restored|failed/), { timeout: 90_000, interval: 100 })
    expect(steps()).toMatchObject([
      { step: 'start', conversationId: chatId },
      { step: 'preview' },
      { step: 'previewed', blockers: [] },
      { step: 'restored', ok: true, error: null },
    ])
  }

  // Two parts instead of three: it is refused in the application's log and must add no step to the
  // replay's.
  await application.startAgain('--tallowmere-replay-chat=a/b')
  await application.startAgain(flag)
  await expectReplay(1)
  expect(application.log()).toContain('replay: expected <sourceAgentId>/<snapshotId>/<conversationId>')
  expect(await application.quit()).toBe(0)

  await application.start([flag])
  await expectReplay(2)
  expect(await application.page.evaluate(() => bridge.listRecoveryCopies())).toEqual([])
  expect(readdirSync(join(store, 'agents'))).toHaveLength(1)
  expect(await application.quit()).toBe(0)
}, 300_000)
