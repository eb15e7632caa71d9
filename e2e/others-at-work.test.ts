/*
 * Checks that a reply begun by a schedule, not by the person, behaves on screen like any other.
 * The companion is planted before the start, and each script goes in as the prompt of a schedule
 * that is then run at once through `bridge`. The three runs share one chat, so each waits for its
 * reply to show before the next begins.
 */
import { expect, onTestFinished, test } from 'vitest'
import { Application } from './fixture/application.ts'
import { plantCompanion } from './fixture/planted-chat.ts'

test('what a schedule sets off is seen, asks for its permission after a reload too, has the calendar, and is stopped', async () => {
  const application = new Application({ env: { BUILT_IN_SCRIPTS: '1' } })
  onTestFinished(() => application.end())
  plantCompanion(application)
  await application.start()
  const { page } = application
  const screen = page.getByRole('main')
  const button = (name: string | RegExp) => screen.getByRole('button', { name, exact: true })
  const runs = (prompt: string) =>
    page.evaluate(async text => {
      const agentId = (await bridge.getSettings()).agentId!
      // A single run set for the year 9999 never comes due during the test, so only
      // `runScheduleNow` sets it off.
      const never = { recurring: false, cron: '0 9 1 1 *', scheduledFor: '9999-01-01T00:00:00.000Z' }
      const { id } = await bridge.addSchedule({ agentId, name: 'Tea', prompt: text, ...never })
      await bridge.runScheduleNow(id)
    }, prompt)
  await screen.getByRole('heading', { name: 'Wren' }).waitFor()
  await button(/^Main chat/).waitFor()

  await runs('!ask Write {"path":"notes.md"} => Written\n!say The kettle is on.')
  await screen.getByText('Waiting for you').first().waitFor()
  // The request for permission has to come back from the running reply, as the new page knows
  // nothing of what the old one showed.
  await page.reload()
  await screen.getByText('Waiting for you').first().waitFor()
  await application.openMainChat()
  await button('Allow').click()
  await screen.getByText('The kettle is on.', { exact: true }).waitFor()
  await button(/^Stop/).waitFor({ state: 'detached' })

  await page.evaluate(async () => {
    const { agentId } = await bridge.getSettings()
    await bridge.setCalendarAccess(agentId!, true)
    const start = new Date(Date.now() + 3_600_000).toISOString()
    await bridge.saveCalendarEvent({ title: 'Tea with Ana', start })
  })
  await runs('!call calendar_list {}\n!say $result')
  await screen
    .getByText(/Tea with Ana/)
    .first()
    .waitFor()

  // The script says one thing and then keeps the reply open, which leaves time to press Stop.
  await runs('!say Let me think.\n!silent')
  await screen.getByText('Let me think.', { exact: true }).waitFor()
  await button('Stop').click()
  await button(/^Stop/).waitFor({ state: 'detached' })
  expect(application.log()).not.toContain('ERROR')
})
