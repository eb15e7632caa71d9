// Two desktops of one account, with another computer online.
import { expect, onTestFinished, test } from 'vitest'
import { accountWithDesk } from './fixture/account.ts'
import { Application } from './fixture/application.ts'

// Follows one shared chat as its replies run on the first desktop, the second, the desk, and the
// second again. The waits between messages matter: each desktop writes only when the reply before
// it has got far enough, and questions must be pending or settled at known points. Where a command
// ran is read from its output.
test('two desktops share their chats, and whoever writes is asked, wherever it runs', async () => {
  const { env, desk, end } = await accountWithDesk()
  onTestFinished(end)
  const one = await Application.start({ env })
  const two = await Application.start({ env })
  const button = ({ page }: Application, name: string | RegExp) => page.getByRole('button', { name, exact: true })
  // The exact match passes over the message that holds the script, since "!say From the first." is
  // more than "From the first.", and last takes the newest.
  const said = ({ page }: Application, text: string) => page.getByText(text, { exact: true }).last()
  const write = async ({ page }: Application, ...lines: string[]) => {
    await page.getByRole('textbox', { name: /^Message / }).fill(lines.join('\n'))
    await page.keyboard.press('Enter')
  }
  for (const application of [one, two]) await application.openMainChat()

  // Both run their replies themselves, one right after the other.
  await write(one, '!say From the first.')
  await said(one, 'From the first.').waitFor()
  await write(two, '!say From the second.')
  await said(two, 'From the second.').waitFor()

  // The other computer still has the chat when the second desktop writes.
  await button(one, /^Runs on: This app|^Where this conversation runs|Open this to change|^Running/).click()
  await one.page.getByRole('menuitem', { name: /^Desk/ }).click()
  await button(one, /Desk/).waitFor()
  await write(one, '!say On the desk.')
  await said(one, 'On the desk.').waitFor()

  // What asks there asks on after the reply that sent it, and after the application that began it.
  const asks = '!call Bash {"command":"touch here && echo helped | tr a-z A-Z"}\n!say $result'
  // JSON.stringify turns the prompt's line break into \n, so the inner script stays on one line of
  // the outer one. The two-second pause lets the outer reply end before the background task asks.
  const task = { description: 'Look', prompt: `!pause 2000\n${asks}`, run_in_background: true }
  await write(one, `!call Task ${JSON.stringify(task)}`, '!say It is on its way.')
  await said(one, 'It is on its way.').waitFor()
  await button(one, 'Allow').click()
  await button(one, 'Allow').waitFor({ state: 'detached' })
  await button(one, /^Stop/).waitFor({ state: 'detached' })
  await write(one, '!call Bash {"command":"touch here && echo asked | tr a-z A-Z"}', '!say $result')
  await button(one, 'Allow').waitFor()
  // Quits with the question still open. After the start, Stop and Allow must both be there, as the
  // reply went on at the desk.
  await one.quit()
  await one.start()
  await one.openMainChat()
  await button(one, 'Stop').waitFor()
  await button(one, 'Allow').click()
  // tr makes the output upper case, so it can't be mistaken for the "asked" in the command.
  await said(one, 'ASKED').waitFor()
  await button(two, 'Allow').waitFor({ state: 'detached' })
  await button(two, /^Running on Desk/).waitFor()
  await write(two, '!call Bash {"command":"touch here && pwd"}', '!say $result')
  await button(two, 'Allow').click()
  await said(two, desk.home).waitFor()
  await button(two, /^Stop/).waitFor({ state: 'detached' })
  // After "Thinking." the reply stays open with nothing more to show, until Stop ends it.
  await write(two, '!say Thinking.', '!silent')
  await said(two, 'Thinking.').waitFor()
  await button(two, 'Stop').click()
  await button(two, /^Stop/).waitFor({ state: 'detached' })

  // The chip doesn't go on naming a computer that has let go of the chat.
  await button(two, /^Running on Desk/).waitFor({ state: 'detached' })
  await write(two, '!call Bash {"command":"touch here && pwd"}', '!say $result')
  await button(two, 'Allow').click()
  // The same command gave desk.home before; now it gives the second desktop's own folder, so the
  // chat runs there again.
  await said(two, `${two.folder}/home`).waitFor()

  await one.page
    .getByRole('button', { name: /^New chat/i })
    .first()
    .click()
  await write(one, '!say A new one.')
  await said(one, 'A new one.').waitFor()
  await two.page.getByRole('complementary').getByText('!say A new one.').first().waitFor()
  expect(await two.page.getByRole('alert').count()).toBe(0)
}, 180_000)
