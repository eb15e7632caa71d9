/*
 * Drives a guarded handover through the Backups settings: a backup becomes a local copy, the copy
 * takes over, and a rollback hands the work back. `AGENT` and `copy` swap places in `expectActing`
 * at each turn, with the one that should be acting named first. A full quit and start in between
 * checks that the takeover is kept.
 */
import { expect, test } from 'vitest'
import { LONG_MS, soon, wrenAtWork } from '../fixture/handover.ts'
import { AGENT } from '../fixture/planted-chat.ts'

test('a restored copy takes over the schedule and the bot, keeps them over a restart, and gives them back', async () => {
  const { here, answers, send, expectActing } = await wrenAtWork()
  // The helpers read `here.page` at each call instead of keeping it, so they still work with
  // whatever page is current after the restart.
  const wren = () => here.page.getByRole('region', { name: 'Wren', exact: true })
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
  await expectActing(copy, AGENT)
  await openBackups()
  await press('1 restored copy')
  await shows('this copy has taken over')
  await press('Open or roll back…')
  await press('Request guarded rollback')
  await shows(/: rolled-back · rollback$/)
  await here.page.getByText('this copy has taken over').waitFor({ state: 'detached' })
  // The copy's name begins with Wren as well, so the lookahead tells them apart: "Wren (recovery
  // copy)" fails here, plain "Wren" passes.
  await soon(companionShown).toMatch(/Wren(?! \(recovery copy)/)
  await expectActing(AGENT, copy)
  await answers('Here I am again')
  expect(await send(AGENT)).not.toHaveProperty('error')
  expect(await here.quit()).toBe(0)
  expect(here.log()).not.toMatch(/ ERROR /)
}, 600_000)
