/*
 * Takes one companion through home, calendar, reminder, schedule and Presence in a single run,
 * where the later steps look for what the earlier ones left. The calendar feed is served over
 * HTTPS on loopback, with a certificate that the application is told to accept through its
 * environment. `resume` commands play the computer waking up, which brings the reminder. At the
 * end the desktop notes must hold that reminder once, and the secret part of the feed's address
 * must be in neither the log, the calendar file nor the page.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { feedOf } from '../main/schedules/feeds/feed.fixture.ts'
import { eventually } from '../platform/eventually.fixture.ts'
import { loopbackCertificate, serveOnLoopback } from '../platform/loopback.fixture.ts'
import { Application } from './fixture/application.ts'
import { plantCompanion } from './fixture/planted-chat.ts'

const HOUR = 3_600_000
const inHours = (hours: number) => new Date(Date.now() + hours * HOUR).toISOString()

test('from the home to the calendar, a reminder and a schedule, and back to find them there', async () => {
  const certificate = await loopbackCertificate()
  // Turns the ISO time into the compact form that iCalendar uses: hyphens, colons and milliseconds
  // go, so `T09:30:05.123Z` becomes `T093005Z`.
  const rehearsal = inHours(48).replace(/[-:]|\.\d+/g, '')
  // Three weekly events, 2, 9 and 16 days from now. All lie within the 60 days that the calendar
  // shows, hence the 3 expected below.
  const feed = feedOf([`UID:choir | SUMMARY:Choir | DTSTART:${rehearsal} | RRULE:FREQ=WEEKLY;COUNT=3`])
  const { url } = await serveOnLoopback((_request, response) => response.end(feed), certificate)
  const env = { BUILT_IN_SCRIPTS: '1', NODE_EXTRA_CA_CERTS: '' }
  const application = new Application({ env })
  onTestFinished(() => application.end())
  // The path needs `application.folder`, so it can be filled in only after the application object
  // exists. It must be in place before `start()`, because Node reads this variable when a process
  // launches. The object is changed in place, since the application was given this very one.
  env.NODE_EXTRA_CA_CERTS = join(application.folder, 'feed.pem')
  writeFileSync(env.NODE_EXTRA_CA_CERTS, certificate.cert)
  plantCompanion(application)
  await application.start()
  const { page, controls } = application
  await controls.send({ command: 'storage', mode: 'keyring' })
  const screen = page.getByRole('main')
  const button = (name: string | RegExp) => screen.getByRole('button', { name, exact: true })
  const goTo = (name: string) =>
    page.getByRole('navigation', { name: 'Companion' }).getByRole('button', { name }).click()

  // The window opens on the home, whose tile leads to the calendar.
  await screen.getByRole('heading', { name: 'Wren' }).waitFor()
  await screen.getByText('No active schedules.').waitFor()
  await button(/Calendar is not shared with Wren\./).click()
  await screen.getByText('Nothing in the next 60 days.').waitFor()
  await screen.getByRole('checkbox', { name: 'Let Wren see and add to your calendar' }).click()

  await application.openMainChat()
  // A model that has lost its way does the same twice.
  const add = `!call calendar_add {"title":"Ferry","start":"${inHours(24)}"}\n`
  // `insertText` sends no key presses, so the line breaks in the script do not send the message
  // early.
  await page.keyboard.insertText(`${add}${add}!say It is in.`)
  await page.keyboard.press('Enter')
  await screen.getByText('It is in.', { exact: true }).waitFor()

  await goTo('Calendar')
  await button('Add a calendar link').click()
  await page.keyboard.type('Music')
  // Entered in the `webcal` form, although the server speaks HTTPS. The last part of the path is
  // the mark that is searched for at the end.
  await screen.getByLabel('Calendar link', { exact: true }).fill(`${url.replace('https', 'webcal')}/s3cret.ics`)
  await page.keyboard.press('Enter')
  await screen.getByText(/^3 events · refreshed/).waitFor()
  // `waitFor` fails when a locator matches twice, so this also shows that the repeated call added
  // no second Ferry.
  await button(/Ferry/).waitFor()
  // Events from the link appear as disabled buttons, unlike the person's own. They are counted
  // with retries because they may come in one after the other.
  await eventually(async () =>
    expect(await screen.getByRole('button', { name: /Choir.*Music/, disabled: true }).count()).toBe(3),
  )
  await screen.getByRole('radio', { name: 'Month' }).click()
  const days = screen.getByRole('list', { name: 'Days' })
  await days.getByTitle(/· Ferry$/).waitFor()
  await days
    .getByTitle(/· Choir \(Music\)$/)
    .first()
    .waitFor()

  // A reminder that is due when the computer wakes comes once: to the desktop, and to the companion.
  await button('New event').click()
  await page.keyboard.type('Tea')
  await button(/^Advanced/).click()
  // 15 minutes ahead: the event has not begun, yet its reminder is due at the next `resume`.
  await screen.getByLabel('Start (ISO override)').fill(inHours(0.25))
  await screen.getByRole('checkbox', { name: 'Also tell Wren' }).click()
  await button('Add').click()
  await days.getByTitle(/· Tea$/).waitFor()
  await screen.locator('button:focus', { hasText: 'New event' }).waitFor()
  await controls.send({ command: 'resume' })
  await application.openMainChat()
  await button('Automatic follow-up · app controller, not you').waitFor()
  // Waking a second time must not bring the reminder again; the count of 1 near the end depends on
  // this step.
  await controls.send({ command: 'resume' })

  await goTo('Schedules')
  await button('New schedule · This computer').click()
  await page.keyboard.type('Morning')
  await screen.getByLabel('Message to the agent').fill('!say The kettle is on.')
  await screen.getByLabel('Repeat').selectOption('Custom (advanced cron)')
  // Nine o'clock on 29 February. The schedule is most unlikely to come due during the test, so the
  // single run counted below is the one from "Run now".
  await screen.getByLabel('Cron pattern').fill('0 9 29 2 *')
  await button('Save').click()
  await screen.getByText("Hasn't run yet").waitFor()
  await button('Run now').click()
  await screen.getByText(/^Last ran just now/).waitFor()
  await eventually(async () => {
    const runs = await page.evaluate(async () => {
      const [schedule] = await bridge.listSchedules((await bridge.getSettings()).agentId!)
      return bridge.listScheduleRuns(schedule!.id)
    })
    expect(runs).toHaveLength(1)
  })
  await button('Message and history').click()
  await screen.getByText(/: success · The kettle is on\.$/).waitFor()

  await goTo('Presence')
  await button(/^Main chat.*Wren: The kettle is on\./).waitFor()
  await button(/Morning · Custom: 0 9 29 2 \*/).waitFor()
  await button(/Calendar Tea · /).waitFor()

  // Looked at last, so that a reminder repeated at any earlier step would be counted as well.
  const reminders = (await controls.noted()).filter(note => 'title' in note && /Tea$/.test(String(note.title)))
  expect(reminders).toHaveLength(1)
  const kept = [
    application.log(),
    readFileSync(join(application.userData, 'calendar.json'), 'utf8'),
    await page.content(),
  ]
  expect(kept.join()).not.toContain('s3cret')
  expect(application.log()).not.toContain('ERROR')
})
