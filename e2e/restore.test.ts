/*
 * Takes a backup in one application and restores it in another that has its own folder. The
 * restore is begun three times: a quit interrupts the first, a kill the second, and the third
 * completes. The interrupted ones leave locked companions behind, which the later checks count on.
 * At the end the finished copy is opened and its long planted chat is continued.
 */
import { globSync, mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../platform/eventually.fixture.ts'
import { Application } from './fixture/application.ts'
import { AGENT, plantChat, plantCompanion, plantMemory } from './fixture/planted-chat.ts'

/** Backs up a companion with one long chat; gives the backup folder and its recovery code. */
async function backedUpElsewhere() {
  const application = new Application()
  onTestFinished(() => application.end())
  const store = plantCompanion(application)
  plantMemory(store)
  plantChat(store, 'Earlier days', 5000)
  await application.start()
  const folder = join(application.folder, 'Backups')
  // Sent before chooseBackupFolder is called, so that the answer is ready when the folder is asked
  // for.
  await application.controls.send({ command: 'answer', paths: [folder] })
  const code = await application.page.evaluate(async agentId => {
    const chosen = await bridge.chooseBackupFolder()
    await bridge.backUpNow(agentId)
    return chosen!.recoveryCode!
  }, AGENT)
  await application.quit()
  return { folder, code }
}

test('on a new computer a companion comes back from its backup, after a quit and a kill, and an old chat goes on', async () => {
  const { folder, code } = await backedUpElsewhere()
  // Handed over empty and filled later: the temporary folder lies inside here.folder, which is
  // known only once the application object exists. It has to stay the same object, and TMPDIR has
  // to be set before the start.
  const env: NodeJS.ProcessEnv = {}
  const here = new Application({ env })
  onTestFinished(() => here.end())
  const temporary = join(here.folder, 'tmp')
  mkdirSync(temporary)
  env.TMPDIR = temporary
  await here.start()
  const button = (name: string | RegExp) => here.page.getByRole('button', { name, exact: true })
  const shows = (text: string | RegExp) => here.page.getByText(text).first().waitFor({ timeout: 90_000 })
  const leftovers = () => readdirSync(temporary).filter(name => /^tallowmere-(native|local)/.test(name))
  const leftInStore = () => globSync('sandbox-home/.letta/*/memfs/*/tallowmere-*', { cwd: here.userData })
  async function openBackups() {
    await button('Settings').click()
    await here.page.getByRole('tab', { name: 'Backups' }).click()
  }
  // Needs the Backups tab open, so each new start is followed by openBackups first.
  async function beginRestore() {
    await button('1 backup kept').click()
    await button('Preview recovery').click()
    await shows('Native context: all captured conversations, including compaction state.')
    await button('Restore local copy').click()
  }

  await openBackups()
  await here.controls.send({ command: 'answer', paths: [folder] })
  await button('Choose…').click()
  await here.page.getByLabel('Recovery code').fill(code)
  await here.page.keyboard.press('Enter')

  // A quit while a runtime of the restore's own reads the chats.
  await beginRestore()
  // Polls every 20 ms, because the folder is looked for while the restore is still under way.
  await vi.waitFor(() => expect(leftovers().join()).toContain('native-runtime'), { timeout: 90_000, interval: 20 })
  expect(await here.quit()).toBe(0)
  expect([...leftovers(), ...leftInStore()]).toEqual([])

  // A kill while the application's own runtime is stopped for the copy's chats.
  await here.start()
  await openBackups()
  // Not awaited here: the listener has to be set before the restore begins, and awaiting it now
  // would wait for events that nothing has caused yet.
  const stopped = here.page.evaluate(
    () =>
      new Promise<void>(resolve => {
        // Remembers that the save step was reached. A "connecting" seen before then belongs to
        // something else, such as the start, and must not trigger the kill.
        let isSaving = false
        bridge.onEvent(event => {
          isSaving ||= event.type === 'recovery.progress' && event.step === 'save'
          if (isSaving && event.type === 'connection' && event.state.status === 'connecting') resolve()
        })
      }),
  )
  await beginRestore()
  await stopped
  await here.kill()
  await here.nothingRuns()
  // Shows that the kill did leave something, without which the later check for an empty list would
  // prove nothing.
  expect(leftInStore()).not.toEqual([])

  await here.start()
  await openBackups()
  await beginRestore()
  await shows('Local copy restored.')
  // The two that were cut short are there, locked and without a receipt.
  const { copies, refusals } = await here.page.evaluate(async () => {
    const sent = (await bridge.listAgents()).map(({ id }) =>
      bridge.sendMessage({
        agentId: id,
        conversationId: `main:${id}`,
        text: 'Hello?',
        cwd: '/',
        otid: crypto.randomUUID(),
      }),
    )
    return { copies: await bridge.listRecoveryCopies(), refusals: await Promise.all(sent) }
  })
  // Only the restore that completed is listed as a copy.
  expect(copies).toHaveLength(1)
  // What the kill left of the companion's data has gone.
  await expect.poll(() => [...leftovers(), ...leftInStore()]).toEqual([])
  // Three companions refuse: the two cut short and the finished copy, which stays closed until it
  // is opened below.
  expect(refusals).toMatchObject(Array(3).fill({ error: expect.stringContaining('is fenced for recovery') }))

  await button('Close preview').click()
  await button('1 restored copy').click()
  await button('Open this copy…').click()
  await button('Preview manual-only opening').click()
  await button('Confirm standalone manual-only opening').click()
  await shows(`Opened ${copies[0]!.targetAgentId} for manual-only use.`)
  await here.page.keyboard.press('Escape')

  await here.page.getByRole('complementary').getByText('Earlier days').click()
  // The planted chat has 5000 messages counted from 0, so this is its last.
  await shows(/^Message 4999: /)
  await here.page.getByRole('textbox', { name: /^Message / }).fill('My name is Rosalind.')
  await here.page.keyboard.press('Enter')
  // The planted chat is the one that isn't main. The reply counts as done once nothing runs and
  // the last row is the assistant's.
  await eventually(async () => {
    const { rows, running } = await here.page.evaluate(async agentId => {
      const chats = await bridge.listConversations(agentId)
      return bridge.loadHistory(chats.find(chat => !chat.main)!.id, 10)
    }, copies[0]!.targetAgentId)
    expect([running, rows.at(-1)?.kind]).toEqual([false, 'assistant'])
    expect(rows).toContainEqual(expect.objectContaining({ kind: 'user', text: 'My name is Rosalind.' }))
  })
  expect(await here.quit()).toBe(0)
}, 300_000)
