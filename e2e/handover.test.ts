/*
 * Moves a companion's duties to a restored copy and back, and checks that at each stage just one
 * of the two acts. `wrenAtWork` builds the starting point and hands out the checks both tests
 * share. The first test goes through the window and restarts in the middle. The second calls the
 * bridge directly, kills the application within a chosen step, and expects a rollback to lead home
 * from there. The journals on disk tell how far a handover got, so they are read anew each time.
 */
import { globSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { HandoverAction, HandoverJournal } from '../bridge/records/handover.ts'
import { ana, answeredWith, startMessengers } from '../platform/messengers/fixture/messengers.ts'
import { Application } from './fixture/application.ts'
import { AGENT, plantChat, plantCompanion, plantMemory } from './fixture/planted-chat.ts'

const LONG_MS = 180_000
/**
 * The short interval matters to `killIn`, which has to catch a step soon after it begins.
 */
const soon = <Value>(read: () => Value) => expect.poll(read, { timeout: LONG_MS, interval: 10 })

/**
 * What `dutiesOf` gives for the companion in charge, compared as a whole.
 */
const ACTING = { selected: true, schedule: 'active', bot: 'running' }

/** Wren has a schedule, a Telegram bot that has answered Ana, and a backup folder. */
async function wrenAtWork() {
  const messengers = await startMessengers()
  onTestFinished(messengers.close)
  const phone = messengers.telegram.newBot()
  const env: NodeJS.ProcessEnv = { BUILT_IN_SCRIPTS: '1', ...messengers.env }
  const here = new Application({ env })
  onTestFinished(() => here.end())
  // Temporary files go into the test's own folder, where the last check can count what was left.
  // It has to exist before the start.
  env.TMPDIR = join(here.folder, 'tmp')
  mkdirSync(env.TMPDIR)
  const store = plantCompanion(here)
  plantMemory(store)
  plantChat(store, 'Earlier days', 20)
  await here.start()
  await here.openMainChat()
  // Laid ready for the folder dialog that `chooseBackupFolder` opens.
  await here.controls.send({ command: 'answer', paths: [join(here.folder, 'Backups')] })
  await here.page.evaluate(
    async ([agentId, token]) => {
      await bridge.chooseBackupFolder()
      // Due at 03:00 on 29 February, so it stays active without running during the test on nearly
      // every day.
      await bridge.addSchedule({ agentId, name: 'Leap day', cron: '0 3 29 2 *', recurring: true, prompt: 'Celebrate' })
      await bridge.setupChannel({ channelId: 'telegram', agentId, name: 'Pocket', access: 'open', config: { token } })
    },
    [AGENT, phone.token] as const,
  )

  /** Ana writes, and has her answer when the turn is over. */
  async function answers(words: string): Promise<void> {
    phone.write(ana, answeredWith('telegram', words))
    await soon(() => phone.textsIn(ana.id).at(-1)).toBe(words)
    // The text reaches Ana before the turn is over. So the history is read until nothing runs and
    // its last row is the tool call; while the turn runs this gives `false` and the polling goes
    // on.
    await soon(() =>
      here.page.evaluate(async agentId => {
        const chats = await bridge.listConversations(agentId)
        const { rows, running } = await bridge.loadHistory(chats.find(chat => chat.channel)!.id, 5)
        return !running && rows.at(-1)?.kind
      }, AGENT),
    ).toBe('tool_call')
  }
  await answers('Hello Ana')

  const dutiesOf = (agentId: string) =>
    here.page.evaluate(async agentId => {
      const bots = await bridge.listChannelAccounts('telegram', agentId)
      // The list can hold a bot that belongs to the other companion, so the owner decides. With no
      // bot of its own, `bot` is `undefined`, which is what the resting one must show.
      const own = bots.find(bot => bot.ownerAgentId === agentId)
      return {
        selected: (await bridge.getSettings()).agentId === agentId,
        schedule: (await bridge.listSchedules(agentId))[0]?.status,
        bot: own && (own.running ? 'running' : 'off'),
      }
    }, agentId)
  const send = (agentId: string) =>
    here.page.evaluate(agentId => {
      // Each message gets a new `otid`, so repeated sends don't share one.
      const message = { text: 'Hello?', cwd: '/', otid: crypto.randomUUID() }
      return bridge.sendMessage({ agentId, conversationId: `main:${agentId}`, ...message })
    }, agentId)

  /** The one has the selection, the schedule and the bot; the other refuses a message. */
  async function expectActing(acting: string, resting: string): Promise<void> {
    // Only the acting side is polled. Once it has everything, the resting one must have given it
    // up already, so that is looked at once.
    await soon(() => dutiesOf(acting)).toEqual(ACTING)
    expect(await dutiesOf(resting)).toMatchObject({ selected: false, bot: undefined })
    // The schedule may be missing or there in another state, as long as it isn't active.
    expect((await dutiesOf(resting)).schedule).not.toBe('active')
    expect(await send(resting)).toMatchObject({ error: expect.stringContaining('is fenced for recovery') })
  }
  return { here, phone, answers, send, expectActing }
}

test('a restored copy takes over the schedule and the bot, keeps them over a restart, and gives them back', async () => {
  const { here, answers, send, expectActing } = await wrenAtWork()
  const wren = () => here.page.getByRole('region', { name: 'Wren', exact: true })
  // The long wait covers buttons that appear or become usable only when a backup, restore or
  // handover is through.
  const press = (name: string) => wren().getByRole('button', { name, exact: true }).first().click({ timeout: LONG_MS })
  const shows = (text: string | RegExp) => here.page.getByText(text).first().waitFor({ timeout: LONG_MS })
  const companionShown = () => here.page.locator('[data-tour=agents] button').first().textContent()
  async function openBackups() {
    await here.page.getByRole('button', { name: 'Settings', exact: true }).click()
    await here.page.getByRole('tab', { name: 'Backups' }).click()
  }

  await openBackups()
  await press('Back up now')
  await press('1 backup kept')
  await press('Preview recovery')
  await press('Restore local copy')
  await shows('Local copy restored.')
  const copy = await here.page.evaluate(async () => (await bridge.listRecoveryCopies())[0]!.targetAgentId)
  // Restoring alone hands nothing over: the original still acts and the copy refuses messages.
  await expectActing(AGENT, copy)

  await press('Preview guarded handover')
  for (const capability of ['manual', 'schedules', 'channels']) {
    await here.page.getByRole('checkbox', { name: `Approve ${capability}` }).click({ timeout: LONG_MS })
  }
  await press('Confirm guarded handover')
  await shows(/: active · forward$/)
  await soon(companionShown).toContain('Wren (recovery copy)')
  await expectActing(copy, AGENT)

  expect(await here.quit()).toBe(0)
  await here.start()
  // Who acts must come from what was stored, since nothing was pressed after the start.
  await expectActing(copy, AGENT)
  await openBackups()
  await press('1 restored copy')
  await shows('a handover to this copy is unfinished')
  await press('Open or roll back…')
  await press('Request guarded rollback')
  await shows(/: rolled-back · rollback$/)
  await here.page.getByText('a handover to this copy is unfinished').waitFor({ state: 'detached' })
  // Accepts "Wren" only where " (recovery copy" doesn't follow. The copy's name contains the
  // original's, so a plain search for it would pass too early.
  await soon(companionShown).toMatch(/Wren(?! \(recovery copy)/)
  await expectActing(AGENT, copy)
  // Shows that the bot really works for the original again, beyond what its status says.
  await answers('Here I am again')
  expect(await send(AGENT)).not.toHaveProperty('error')
  expect(await here.quit()).toBe(0)
  expect(here.log()).not.toMatch(/ ERROR /)
}, 600_000)

// Each row names the forward step to be killed in and, where there is a second name, a step of the
// rollback to be killed in as well. `['enable-target', 'restore-source']` thus means two kills and
// two restarts before the rollback that must succeed.
test.each<[HandoverAction, HandoverAction?]>([
  ['fence-source'],
  ['configure-target', 'fence-target'],
  ['select-target'],
  ['enable-target', 'restore-source'],
])('a rollback leads out of a kill in %s', { timeout: 600_000 }, async (forward, backward) => {
  const { here, phone, answers, expectActing } = await wrenAtWork()
  const { id, token, receipt } = await here.page.evaluate(async agentId => {
    const backup = await bridge.backUpNow(agentId)
    // Each call needs what the one before gave: the backup's id, the preview's token, then the
    // receipt for the handover.
    const { receiptId } = await bridge.restoreBackupCopy((await bridge.previewBackupRestore(agentId, backup.id)).token)
    return bridge.previewRecoveryHandover(receiptId!)
  }, AGENT)
  const read = (path: string) => JSON.parse(readFileSync(join(here.userData, path), 'utf8'))
  const journal = (): HandoverJournal => read(`recovery-handovers/${id}.json`)

  // The gateway's process number as its owner file has it now; another number after a restart
  // would mean another gateway.
  const gatewayPid = (): number => read('sandbox-home/.letta/channels/.tallowmere-gateway.owner/owner.json').childPid
  const rollBack = () => here.page.evaluate(id => bridge.rollbackRecoveryHandover(id), id)

  /** As soon as the step has begun to change something. Nothing goes on by itself after the next start. */
  async function killIn(action: HandoverAction, begin: () => Promise<unknown>): Promise<void> {
    // Both ways end with the bot's start. So while Telegram is silent, no run can be over before the kill.
    phone.trouble('getMe', 'silent')
    let hasEnded = false
    // An error becomes a plain value here, because the kill cuts this call off and nobody is yet
    // waiting for it. `hasEnded` tells whether it was over before that.
    const cutOff = begin()
      .catch(error => error)
      .finally(() => (hasEnded = true))
    const logs = () => globSync('recovery-handover-operations/*.operation.json', { cwd: here.userData }).map(read)
    // The first entry in the step's log marks that something was changed. An early end stops the
    // waiting too, and then the next line fails the test with the outcome instead of letting it
    // run out of time.
    await soon(() => hasEnded || logs().some(log => log.action === action && log.entries.length > 0)).toBe(true)
    if (hasEnded) throw await cutOff
    // The gateway outlives the application until the next one wants its place.
    const orphan = gatewayPid()
    // Frozen, the gateway keeps its process number but can neither act nor make way. So the state
    // after the next start can be compared with the one at the kill.
    process.kill(orphan, 'SIGSTOP')
    try {
      await here.kill()
      await cutOff
      await here.nothingRuns()
      phone.takeTrouble('getMe')
      const left = journal()
      // A kill on the way forward leaves `running`, one in the rollback `rolling-back`.
      expect(left.state).toBe(action === forward ? 'running' : 'rolling-back')
      await here.start()
      // Waits until the new application has turned to the channel service. Only then does an
      // unchanged journal show that it left the handover alone.
      await soon(() => here.page.evaluate(async () => (await bridge.getChannelServiceStatus()).state)).not.toBe('off')
      expect([journal(), gatewayPid()]).toEqual([left, orphan])
    } finally {
      // Also after a failed check, or the frozen process would stay behind.
      process.kill(orphan, 'SIGCONT')
    }
  }

  await killIn(forward, () =>
    here.page.evaluate(token => bridge.confirmRecoveryHandover(token, ['manual', 'schedules', 'channels']), token),
  )
  if (backward) await killIn(backward, rollBack)
  // Called on the application started after the last kill, it must finish from whatever state the
  // journal was left in.
  expect(await rollBack()).toMatchObject({ state: 'rolled-back' })
  await expectActing(AGENT, receipt.target.agentId)
  await answers('Here I am again')
  // The working folders of the cut-off runs must go too, though perhaps a little later, hence the
  // polling.
  await soon(() => globSync('tmp/tallowmere-{source,local}*', { cwd: here.folder })).toEqual([])
})
