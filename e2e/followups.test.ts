/*
 * Follows one appointment from a chat message to a settled follow-up. The settings panel switches
 * the noticing on, a message creates an item, and moving its reminder into the past lets the
 * application ask by itself. The panel and the chat are used in turn, so the panel is closed
 * before each step in the chat. One planted companion and its main chat are shared by all steps.
 */
import { expect, onTestFinished, test } from 'vitest'
import { eventually } from '../platform/eventually.fixture.ts'
import { Application } from './fixture/application.ts'
import { AGENT, plantCompanion } from './fixture/planted-chat.ts'

/**
 * Also the item's name in the panel and part of the companion's question. One of its words must
 * not turn up in the log.
 */
const PLAN = 'I have a dentist appointment tomorrow at 3pm'
/** The application looks for what is due once a minute. */
const NEXT_PASS_MS = 130_000

test('an appointment is mentioned, kept in mind, asked about and settled', { timeout: 300_000 }, async () => {
  // A fixed time zone makes the stored time predictable: 3pm in Berlin is 13:00 UTC in summer and
  // 14:00 in winter, which is why `T1[34]` is accepted below.
  const application = new Application({ env: { TZ: 'Europe/Berlin' } })
  onTestFinished(() => application.end())
  plantCompanion(application)
  await application.start()
  const { page } = application
  const chat = page.getByRole('main')
  const panel = page.getByRole('region', { name: 'Things your companion is keeping in mind' })
  const button = (name: string) => panel.getByRole('button', { name, exact: true })
  const tick = (name: RegExp) => panel.getByRole('checkbox', { name }).click()
  async function openPanel() {
    await page.getByRole('complementary').getByRole('button', { name: 'Settings', exact: true }).click()
    await page.getByRole('tab', { name: 'Intentions Beta' }).click()
    await panel.getByText('This conversation is private to this desktop app.').waitFor()
  }
  async function closePanel() {
    await page.keyboard.press('Escape')
    await panel.waitFor({ state: 'hidden' })
  }

  // Nothing is switched on without a model and the person's consent.
  await application.openMainChat()
  await openPanel()
  await panel.getByText('For Wren · Main chat · Checks while this app is open').waitFor()
  await tick(/^Enable conversational/)
  await tick(/^Let my companion bring/)
  await panel.getByLabel('Quiet hours start').fill('08:00')
  // Everything else is filled in, but without the consent box there is no saving.
  expect(await button('Save settings').isDisabled()).toBe(true)
  await tick(/^I understand/)
  await button('Save settings').click()
  await panel.getByRole('alert').getByText('Choose the model that should do the noticing').waitFor()
  await panel.getByRole('combobox', { name: /^Model for noticing/ }).click()
  await page.getByRole('option', { name: /built-in/i }).click()
  // Ticked a second time because the consent doesn't outlast the refused save and the choice of a
  // model. Were it still ticked, this click would remove it and block the button.
  await tick(/^I understand/)
  await button('Save settings').click()
  await panel.getByText('Noticing is on, using built-in/companion. 0 of 40 checks used today.').waitFor()
  // The form has gone, and the keyboard isn't lost with it.
  await button('Manage').and(page.locator(':focus')).waitFor()
  await closePanel()

  await application.openMainChat()
  await page.keyboard.insertText(PLAN)
  await page.keyboard.press('Enter')
  // The item comes from a check that runs apart from the sending, so it is asked for until it is
  // there.
  await eventually(async () => {
    const { items } = await page.evaluate(id => bridge.getFollowups(id, `main:${id}`), AGENT)
    expect(items).toHaveLength(1)
  })
  await openPanel()
  const item = panel.getByRole('article', { name: PLAN })
  await item.getByText('pending · Dispatch: not-requested').waitFor()
  await button('Inspect provenance and timing').click()
  await item.getByText('Europe/Berlin').waitFor()
  await item
    .getByText(/T1[34]:00:00.000Z$/)
    .first()
    .waitFor()

  // It is made due, and the companion asks by itself.
  await button('Remind later').click()
  await item.getByRole('button', { name: 'Advanced: explicit-offset ISO' }).click()
  // One minute in the past, so the next pass finds it due.
  await item.getByLabel('Choose date and time (ISO)').fill(new Date(Date.now() - 60_000).toISOString())
  await button('Save reminder time').click()
  await item.getByText(/^deferred/).waitFor()
  await closePanel()
  const question = chat.getByText(`You mentioned “${PLAN}”. How did it go?`)
  await question.waitFor({ timeout: NEXT_PASS_MS })
  const automatic = { name: 'Automatic follow-up · app controller, not you' }
  await chat.getByRole('button', automatic).waitFor()

  // The chat read anew still knows who wrote what, and the search knows nothing of the checks.
  await page.reload()
  await application.openMainChat()
  await chat.getByRole('button', automatic).waitFor()
  expect(await page.evaluate(id => bridge.searchMessages(id, 'Data to label'), AGENT)).toEqual([])

  await openPanel()
  // Asking doesn't settle the item. It waits for a reply until it is resolved by hand.
  await item.getByText('awaiting-reply · Dispatch: delivered').waitFor()
  await button('Resolve').click()
  await panel.getByText('No follow-ups in this conversation.').waitFor()
  expect(await application.quit()).toBe(0)
  // The words of the appointment must stay out of the log, not only errors.
  expect(application.log()).not.toMatch(/dentist|\[intentions\]|ERROR/)
})
