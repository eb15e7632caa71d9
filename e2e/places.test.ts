import { expect, onTestFinished, test } from 'vitest'
import { eventually } from '../platform/eventually.fixture.ts'
import { accountWithDesk } from './fixture/account.ts'
import { Application } from './fixture/application.ts'

test('a running chat moves to another computer, is answered and stopped there, and comes home after a restart', async () => {
  const { call, agentId, desk, env, end } = await accountWithDesk()
  onTestFinished(end)
  const application = await Application.start({ env })
  // These helpers read `application.page` at each call and so go on working after the restart. The
  // plain `page` below belongs to the first start and is used only before the kill.
  const button = (name: string | RegExp) => application.page.getByRole('button', { name, exact: true })
  const said = (text: string) => application.page.getByText(text, { exact: true })
  const place = (name: RegExp) => application.page.getByRole('menuitem', { name })
  const replied = () => button(/^Stop/).waitFor({ state: 'detached' })
  const write = async (...lines: string[]) => {
    await application.page.getByRole('textbox', { name: 'Message Ada' }).fill(lines.join('\n'))
    await application.page.keyboard.press('Enter')
  }
  const { page } = application

  await button('Settings').click()
  await page.getByRole('tab', { name: 'Connection' }).click()
  // Playwright doesn't count the options of a closed select as visible, so this waits for the
  // option to exist.
  await page.getByRole('option', { name: 'Desk' }).waitFor({ state: 'attached' })
  await page.getByRole('switch', { name: 'Keep this computer reachable from Ruror Oviva' }).click()
  await page.getByLabel('Name on Letta').fill('Study')
  await page.keyboard.press('Enter')
  await said('Reachable as Study').waitFor()
  await button('Close').last().click()

  // The reply finishes here, and the chat belongs to the other computer from then on.
  await application.openMainChat()
  await write('!ask Write {"path":"notes.md"} => Written', '!say Done here.')
  // The reply now hangs on this permission, which keeps it running while the chat is told to move.
  await button('Allow').waitFor()
  await button(/^Running in this app/).click()
  await place(/^Study/).waitFor()
  await place(/^Desk/).click()
  await button(/^Stop: This conversation is moving/).waitFor()
  await button('Allow').click()
  await said('Done here.').waitFor()
  await button(/^Running on Desk/).waitFor()
  expect(await button(/^Working folder/).count()).toBe(0)

  // A message from the website runs there, and its approval is asked here.
  const text = '!call Bash {"command":"touch here && pwd"}\n!say $result'
  const messages = [{ role: 'user', content: [{ type: 'text', text }] }]
  await call('POST /v1/conversations/default/messages/enqueue', {
    agent_id: agentId,
    client_message_id: 'afar',
    messages,
  })
  await button('Allow').click()
  await said(desk.home).waitFor()
  await replied()
  await write('!say Thinking there.', '!silent')
  await said('Thinking there.').waitFor()
  await button('Stop').click()
  await replied()

  // Killed, the application leaves no listener behind.
  await application.kill()
  await application.nothingRuns('letta.js')
  await application.start()
  await application.openMainChat()
  await said('Thinking there.').waitFor()
  // After the restart the label may give the place in either of two wordings, depending on what is
  // known of the desk by then.
  await button(/Desk.* Open this to change where it runs\.$|^Running on Desk/).click()
  await place(/^This app/).click()
  await button(/^The next message is set to run here/).waitFor()
  await write('!call Bash {"command":"touch here && pwd"}', '!say $result')
  await button('Allow').click()
  await said(`${application.folder}/home`).waitFor()
  await replied()
  // Exactly one of each: the move and the restart must neither lose a message nor show it twice.
  for (const once of ['Done here.', desk.home, 'Thinking there.']) expect(await said(once).count()).toBe(1)

  const statuses = async () => (await call('GET /v1/environments')).body.connections
  await eventually(async () =>
    expect(await statuses()).toMatchObject([{ name: 'Desk' }, { name: 'Study', status: 'online' }]),
  )
  expect(await application.quit()).toBe(0)
  // Index 1 is Study, by the order checked just above. After quitting, the account must no longer
  // show this computer as reachable.
  await eventually(async () => expect((await statuses())[1].status).toBe('offline'))
}, 180_000)
