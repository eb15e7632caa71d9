/*
 * Kills or freezes the runtime at awkward moments and checks that nothing a person typed is lost:
 * neither the message being written, nor the one waiting in the queue, nor one sent but never
 * read, nor half-filled forms. Both tests make their own companion first. They then wait for a
 * visible sign of the crash or the restart before they look at the text, since earlier checks
 * would say nothing about recovery.
 */
import { expect, test } from 'vitest'
import { eventually } from '../platform/eventually.fixture.ts'
import { Application } from './fixture/application.ts'

test('a runtime that crashes in the middle of a talk costs no word', async () => {
  const application = await Application.start({ env: { BUILT_IN_SCRIPTS: '1' } })
  const { page } = application
  const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click()
  const field = page.getByRole('textbox', { name: 'Message Ada' })
  const queue = page.getByRole('region', { name: 'Queued messages' })
  const write = async (text: string) => {
    await field.fill(text)
    await page.keyboard.press('Enter')
  }
  await press('New companion')
  await press(/^Blank agent/)
  await page.keyboard.type('Ada')
  await page.keyboard.press('Enter')
  await application.openMainChat()

  // While a reply comes in, one message waits and another is being written.
  await write('!stream 2000 20')
  await page.getByText(/word5 /).waitFor()
  await write('!say Here again.')
  await field.fill('Half a thought')
  await application.disturbRuntime('SIGKILL')
  await page.getByText('The Letta runtime restarted. Send your message again.').waitFor()
  // The queued message has outlived the crash and is sent by hand from there.
  await queue.getByRole('button', { name: 'Send now' }).click()
  await page.getByText('Here again.', { exact: true }).waitFor()
  // "Stop" goes away when the reply is over. The next part needs this, or its message would be
  // queued instead of sent.
  await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })
  expect(await field.inputValue()).toBe('Half a thought')

  // What the runtime never read is there to be sent again: in the queue or, when it had left that, in the field.
  await application.disturbRuntime('SIGSTOP')
  await write('Into the void')
  await page.getByRole('article', { name: 'You' }).getByText('Into the void').waitFor()
  await application.disturbRuntime('SIGKILL')
  await eventually(async () => {
    const waiting = await queue.getByRole('listitem').allTextContents()
    // The text may be in either place, so the field and the queue are joined and searched
    // together.
    expect([await field.inputValue(), ...waiting].join('\n')).toContain('Into the void')
  })
})

test('a runtime that is started again disturbs no form', async () => {
  const application = await Application.start({ env: { BUILT_IN_SCRIPTS: '1' } })
  const { page } = application
  const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click()
  // More than one view may show this notice, and a wait on two matches would fail; hence `first()`
  // wherever it is used.
  const away = page.getByText('What you see here may be out of date. Nothing that you typed is lost.')
  await press('New companion')
  await press(/^Blank agent/)
  await page.keyboard.type('Ada')
  await page.keyboard.press('Enter')
  await press('More')
  await press('Schedules')
  await press('Add a heartbeat')
  await page.getByLabel('Name', { exact: true }).fill('Half a name')
  await press('Settings')
  await page.getByRole('tab', { name: 'Intentions' }).click()
  await press('Create a follow-up')
  // Two forms are now half filled, the heartbeat in Schedules and this one in Settings, and just
  // the latter is in view when the runtime dies.
  await page.getByLabel('Summary').fill('Half a follow-up')

  await application.disturbRuntime('SIGKILL')
  await away.first().waitFor()
  // The notice has to come and go again: only then is the restart over and a form that it had
  // reset would show.
  await away.first().waitFor({ state: 'detached' })
  expect(await page.getByLabel('Summary').inputValue()).toBe('Half a follow-up')
  await press('Back to the chat')
  expect(await page.getByLabel('Name', { exact: true }).inputValue()).toBe('Half a name')
  // What was typed outlasts the page too.
  await page.reload()
  await press('Settings')
  await page.getByRole('tab', { name: 'Intentions' }).click()
  // Retried, because the draft may be put back a moment after the reloaded form appears.
  await eventually(async () => expect(await page.getByLabel('Summary').inputValue()).toBe('Half a follow-up'))
  await press('Back to the chat')
  // Before the reload, going back led straight to the open form; now Schedules has to be opened
  // anew.
  await page.getByRole('navigation', { name: 'Companion' }).getByRole('button', { name: 'Schedules' }).click()
  expect(await page.getByLabel('Name', { exact: true }).inputValue()).toBe('Half a name')
  // Saving shows that the restored draft is a form that still works, not just text that is
  // displayed.
  await press('Save')
  await page.getByRole('listitem', { name: 'Half a name' }).waitFor()
})
