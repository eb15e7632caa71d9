/*
 * Takes one application through its settings: a model server, the appearance, and the place where
 * companions live. The model server is connected first because the new companion's reply depends
 * on it. That reply, "Hello!", is looked for again at the end, after a move to another place, a
 * failed one to a dead address and the return to this computer.
 */
import { expect, onTestFinished, test } from 'vitest'
import { modelServer } from '../main/providers/providers.fixture.ts'
import { startCloud } from '../platform/cloud/index.ts'
import { eventually } from '../platform/eventually.fixture.ts'
import { Application } from './fixture/application.ts'

test('a model server is connected and talked to, and the companions move house and back', async () => {
  const cloud = await startCloud()
  onTestFinished(() => cloud.close())
  const server = await modelServer({ key: 'right' })
  const application = await Application.start({
    env: {
      TALLOWMERE_LETTA_SIGN_IN_URL: cloud.signInUrl,
      TALLOWMERE_LETTA_CLOUD_API_URL: cloud.apiUrl,
      TALLOWMERE_LETTA_OAUTH_CLIENT_ID: 'tallowmere',
    },
  })
  const { page, controls } = application
  const button = (name: string | RegExp) => page.getByRole('button', { name })
  const tab = (name: string) => page.getByRole('tab', { name }).click()
  const place = (name: RegExp) => page.getByRole('radio', { name }).click()
  await controls.send({ command: 'storage', mode: 'keyring' })

  await page.getByText('Meet your first companion').waitFor()
  // Exact, unlike the button helper, whose string names also match as part of a longer name.
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await tab('Model providers')
  const connect = async (address: string, key: string) => {
    await page.getByLabel('Server address').fill(address)
    await page.getByLabel(/^API key/).fill(key)
    await page.keyboard.press('Enter')
  }
  // The button's name ends in the state, so waiting for the whole name waits for that state.
  const shows = (state: string) =>
    button(`Other model server Any server with the OpenAI chat interface ${state}`).waitFor()
  await button(/^Other model server/).click()
  // An address that doesn't answer is still saved, while a key that the server refuses, as below,
  // is not.
  await connect('http://127.0.0.1:9/v1', '')
  await shows('Saved, server not answering')
  await button(/^Other model server/).click()
  await connect(server.baseUrl, 'wrong')
  await page.getByText('refused that key, so it wasn’t saved').waitFor()
  // The form stays open after a refusal, so it is filled again without being reopened.
  await connect(server.baseUrl, 'right')
  await shows('Connected')

  await tab('Appearance')
  await page.getByRole('radio', { name: 'Dark' }).click()
  await page.getByRole('radio', { name: 'Large' }).click()
  await page.locator(':root[data-text-size=large]').waitFor()
  // Asks the browser engine itself, so the choice has to reach its colour scheme and not just the
  // page's styles.
  expect(await page.evaluate(() => matchMedia('(prefers-color-scheme: dark)').matches)).toBe(true)

  // The system's own colours for high contrast replace all others, and a switch can still be told from the page.
  await tab('General')
  const behind = (selector: string) =>
    page
      .locator(selector)
      .first()
      .evaluate(element => getComputedStyle(element).backgroundColor)
  await page.emulateMedia({ forcedColors: 'active' })
  // Tried repeatedly, since the new colours needn't be in place as soon as the emulation is
  // switched on.
  await eventually(async () => expect(await behind('[role=switch]')).not.toBe(await behind('body')))
  await page.emulateMedia({ forcedColors: null })

  await page.keyboard.press('Escape')
  await button('New companion').click()
  await button('Blank agent').click()
  await page.keyboard.type('Ada')
  await page.keyboard.press('Enter')
  await application.openMainChat()
  await page.getByPlaceholder('Message Ada').fill('Hi')
  await page.keyboard.press('Enter')
  await page.getByText('Hello!').waitFor()

  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await tab('Connection')
  await place(/^Ruror Oviva/)
  await button('Sign in with Letta').click()
  // The throw makes eventually try again until a link has been noted; the target of the first one
  // is the sign-in address.
  const address = await eventually(async () => {
    for (const note of await controls.noted()) if (note.kind === 'url') return note.target
    throw new Error('No browser was opened.')
  })
  // The result of the sign-in reaches the application through another start, as a link opened by
  // the browser would.
  await application.startAgain(cloud.authorize(address))
  await page.getByText('Signed in with Letta').waitFor()
  await page.getByText('Connected to Ruror Oviva').waitFor()

  await place(/^Self-hosted server/)
  await page.getByLabel('Server URL').fill('ws://127.0.0.1:9')
  await button('Save').click()
  await page
    .getByText(/^Could not reach the Letta server at ws:\/\/127.0.0.1:9/)
    .first()
    .waitFor()
  await place(/^This computer/)
  await button('Save').click()
  await page.getByText('Connected to This computer').waitFor()
  await button('Back to the chat').click()
  // The reply from before the moves is back, so the local chat outlived them.
  await page.getByText('Hello!').waitFor()
  expect(await application.quit()).toBe(0)
})
