/*
 * Walks the whole way from the first window to a companion's first answer using only keys. A local
 * model server answers by quoting the last message and keeps each request, so the test can check
 * both what is shown and what was sent. The order of steps is the application's own: model,
 * companion, tour, chat. Each helper goes on from where the last one left the focus. A restart at
 * the end shows that the chat and the finished welcome were kept.
 */
import { expect, test } from 'vitest'
import { startModelServer } from '../platform/model-server.fixture.ts'
import { Application } from './fixture/application.ts'

test('a new person comes to the first answer of a companion of their own, without a mouse or a manual', async () => {
  const models = await startModelServer(
    ({ messages }) => `Hello! You wrote: ${JSON.stringify(messages.at(-1)!.content)}`,
  )
  const application = await Application.start({ env: { TALLOWMERE_SKIP_WELCOME: '' } })
  const { page } = application
  const { keyboard } = page
  /** Goes on with the Tab key until the keyboard is there. */
  const tabTo = async (role: 'button' | 'radio' | 'textbox' | 'combobox', name: string | RegExp) => {
    const wanted = page.getByRole(role, { name, exact: true })
    await wanted.waitFor()
    // Looks before each Tab, so a control that already has the focus costs no key. At most 40 Tabs
    // are pressed; then the control counts as out of reach and the test fails with its name.
    for (let steps = 0; steps < 40; steps++) {
      if (await wanted.evaluate(element => element === document.activeElement)) return
      await keyboard.press('Tab')
    }
    throw new Error(`The Tab key doesn't lead to ${name}.`)
  }
  const press = async (name: string | RegExp) => {
    await tabTo('button', name)
    await keyboard.press('Enter')
  }
  // Types without clearing, so the field has to be empty.
  const answer = async (label: string, text: string) => {
    await tabTo('textbox', label)
    await keyboard.type(text)
  }

  await press(/^I'm new here/)
  // Only reached, not pressed: the radio button must be on the keyboard's way, and the choice
  // stays as it was.
  await tabTo('radio', /^This computer/)
  await press('Continue')
  await press(/^Other model server/)
  await answer('Server address', models.url)
  await keyboard.press('Enter')
  await page.getByRole('button', { name: /^Other model server.*Connected$/ }).waitFor()
  await press('Continue')
  await press('Start here')

  await answer('Name (needed)', 'Rowan')
  await answer('Identity (needed)', 'A gardener who reads.')
  await press('Next')
  await answer('Your name (needed)', 'Ana')
  await answer('Context (needed)', 'Teaches maths.')
  // Leaves the steps in between as they are, until the one with the model.
  await press('Next')
  await press('Next')
  await press('Next')
  // Enter opens the list, the typing looks for the model and the second Enter takes it. The
  // request checked at the end must name `small`.
  await tabTo('combobox', /^Model/)
  await keyboard.press('Enter')
  await keyboard.type('small')
  await keyboard.press('Enter')
  await press('Create Rowan')

  // The tour waits for the dialog to go.
  await page.getByRole('dialog', { name: 'Your companions' }).waitFor()
  await keyboard.press('Enter')
  await page.getByRole('dialog', { name: 'Chats' }).waitFor()
  // It leaves the home to show where one writes, and comes back.
  for (const stop of ['Memory', 'Talking']) {
    await keyboard.press('Enter')
    await page.getByRole('dialog', { name: stop }).waitFor()
  }
  await page.getByPlaceholder('Message Rowan').waitFor()
  await keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })

  // After the tour the keyboard is on the way to the conversation.
  await page.locator('button:focus', { hasText: 'Open main chat' }).waitFor()
  await keyboard.press('Enter')
  await page.locator('textarea:focus').waitFor()
  await keyboard.type('Good morning')
  await keyboard.press('Enter')
  await page.getByText('Hello! You wrote:').waitFor()
  expect(models.asked.at(-1)).toMatchObject({ model: 'small' })
  // The whole request is searched as text, so it doesn't matter which message carries the person's
  // words.
  const sent = JSON.stringify(models.asked.at(-1))
  for (const known of ['A gardener who reads.', 'Teaches maths.', 'Good morning']) expect(sent).toContain(known)

  expect(await application.quit()).toBe(0)
  await application.start()
  await application.page.getByText('Rowan: Hello! You wrote:').waitFor()
  const { welcomed, toured } = await application.page.evaluate(() => bridge.getSettings())
  expect([welcomed, toured]).toEqual([true, true])
  expect(application.log()).not.toContain('ERROR')
})
