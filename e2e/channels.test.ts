/*
 * Connects a Telegram and a Discord bot to one companion through the interface, and lets two
 * people write to them on local messenger servers. What the bots send is read back from `phone`
 * and `server`, what the person at the desk sees from the page. The steps build on each other:
 * approval, channel settings and the schedule must be in place before the loop that closes and
 * crashes the application. The totals at the end cover the whole walk, so an added message changes
 * them.
 */
import { PNG } from 'pngjs'
import { expect, onTestFinished, test } from 'vitest'
import { listProcesses } from '../ground/programs/process-tree.ts'
import { ana, answeredWith, bo, startMessengers } from '../platform/messengers/fixture/messengers.ts'
import { Application } from './fixture/application.ts'

/**
 * Reads again until the matcher holds or 30 seconds are over; `read` may also return a promise.
 */
const soon = <Value>(read: () => Value) => expect.poll(read, { timeout: 30_000 })

/**
 * One RGBA pixel repeated over the whole buffer. The width of 240 is what the chat's image is
 * checked for later.
 */
function picture(): Buffer {
  const png = new PNG({ width: 240, height: 160 })
  png.data.fill(Buffer.from([90, 140, 110, 255]))
  return PNG.sync.write(png)
}

test('a companion answers on Telegram and Discord, also after a restart and a crash', async () => {
  const messengers = await startMessengers()
  onTestFinished(messengers.close)
  const phone = messengers.telegram.newBot()
  const server = messengers.discord.newBot()
  const [plans, cats] = server.join('Garden', 'plans', 'cats').channels
  const application = await Application.start({ env: { BUILT_IN_SCRIPTS: '1', ...messengers.env } })
  // These helpers look up `application.page` when called, since each restart in the loop replaces
  // it.
  const press = (name: string | RegExp) => application.page.getByRole('button', { name, exact: true }).click()
  const see = (text: string | RegExp) => application.page.getByText(text).first().waitFor()
  const fill = (label: string, text: string) => application.page.getByLabel(label).fill(text)
  async function openTile(title: RegExp) {
    await press('Presence')
    await application.page.getByRole('main').getByRole('button', { name: title }).click()
  }
  const mention = (channel: string, words: string) =>
    server.write(ana, `${server.mention} Hello${answeredWith('discord', words)}`, { channel })
  // Looks through the processes of the whole computer, so gateways of other applications can be
  // among them; the loop narrows them down by parent.
  const gateways = async () =>
    (await listProcesses()).filter(({ command }) => command.includes('channel-gateway') && command.includes('letta.js'))

  await press('New companion')
  await press(/^Blank agent/)
  await application.page.keyboard.type('Ada')
  await application.page.keyboard.press('Enter')
  await application.openMainChat()
  await openTile(/No companion-owned channels/)

  // A Telegram bot, and its first person.
  await press('Telegram details')
  await press('Connect a Telegram bot for Ada')
  await fill('Name (optional)', 'Pocket')
  await fill('Bot token', '123:wrong')
  await press('Connect')
  await see("Telegram didn't accept that token.")
  await fill('Bot token', phone.token)
  await press('Connect')
  await see("Waiting for you to approve the first person's DM.")
  phone.write(ana, 'Hello?')
  await see('1 waiting for you')
  // Finds the code from Ana's first message on the page. For "code is K7" the replacement leaves
  // "code K7", and the group catches "K7"; without it the group would catch "is".
  await see(/code (\w+)/.exec(phone.textsIn(ana.id)[0]!.replace('code is', 'code'))![1]!)
  await press('Approve')
  await see('Allowed:')
  // Bo was never approved. The last count expects that he got no message at all.
  phone.write(bo, 'Me too!')
  phone.write(ana, 'Remember that my cat is called Moss', { photo: picture() })
  await soon(() => phone.textsIn(ana.id).at(-1)).toContain('in my memory now')
  await application.openMainChat()
  await see('via Telegram · Accepted by channel')
  const shown = application.page.getByRole('main').locator('img[alt*="image"]')
  // An image that hasn't loaded has a natural width of 0, so 240 shows that the picture itself
  // arrived and not just its element.
  await soon(() => shown.evaluate(image => (image as HTMLImageElement).naturalWidth)).toBe(240)

  // What somebody set off there is seen while it works, and can be stopped.
  phone.write(ana, '!say Let me think.\n!silent')
  await see('Let me think.')
  await press('Stop')
  await application.page.getByRole('button', { name: /^Stop/ }).waitFor({ state: 'detached' })
  // Stopping at the desk isn't silent for the person on the phone, who gets this apology.
  await soon(() => phone.textsIn(ana.id).at(-1)).toBe('Your message couldn’t be answered. Please try again later.')

  // A Discord bot, turned off in one channel.
  await openTile(/1 running bot · 1 channel chat visible/)
  await press('Discord details')
  await press('Connect a Discord bot for Ada')
  await fill('Name (optional)', 'Pip')
  await fill('Bot token', server.token)
  await press('Connect')
  await application.page.getByLabel("Where Pip's server messages go").selectOption('server')
  await press('Answers in 2 channels across 1 server · Manage')
  await application.page
    .getByRole('listitem')
    .filter({ hasText: '#cats' })
    .getByRole('button', { name: 'Turn off' })
    .click()
  await see('Not answering in')
  await press('Permissions per server')
  await press('Garden')
  // The muted channel is written to first. The array has to match in length too, so an answer in
  // `cats` would fail the next check.
  mention(cats, 'Unheard')
  mention(plans, 'In the garden')
  await soon(() => server.sent).toMatchObject([{ chat: plans, text: 'In the garden' }])

  // A schedule reaches the phone.
  await openTile(/No active schedules/)
  await press(/^New schedule/)
  await fill('Name', 'Morning')
  await fill('Message to the agent', answeredWith('telegram', 'Good morning', { account_id: 'Pocket' }))
  await application.page.getByLabel('Send the result to').selectOption({ label: 'Telegram · Pocket' })
  await press('Save')
  await see('sends to Telegram (Pocket)')
  await press('Run now')
  await soon(() => phone.textsIn(ana.id).at(-1)).toBe('Good morning')
  await see(/^Last ran .* \(success\)/)

  // What is written while the application is closed or has crashed is answered when it is back.
  for (const [round, end] of [() => application.quit(), () => application.kill()].entries()) {
    // Taken before the end, while the gateway's parent is still the running application;
    // afterwards its process id is all there is to find it by.
    const own = (await gateways()).filter(({ parent }) => parent === application.process.pid)
    expect(own).toHaveLength(1)
    await end()
    // Also after the kill, when the application had no chance to stop its gateway, the old one has
    // to go before the next start.
    await soon(async () => (await gateways()).map(({ pid }) => pid)).not.toContain(own[0]!.pid)
    // Telegram's message is written while nothing runs. Discord's mentions wait further down until
    // the bot is online again.
    phone.write(ana, answeredWith('telegram', `Back ${round}`))
    await application.start()
    await soon(() => phone.textsIn(ana.id).at(-1)).toBe(`Back ${round}`)
    await soon(() => server.isOnline).toBe(true)
    mention(cats, 'Unheard')
    mention(plans, `Back ${round}`)
    await soon(() => server.textsIn(plans).at(-1)).toBe(`Back ${round}`)
  }
  await see('Ada: Back 1')
  await openTile(/2 running bots/)
  await see('Channel service running · recovered after an unclean exit')
  // Discord's three are "In the garden", "Back 0" and "Back 1"; the mentions in `cats` added none.
  expect([phone.textsIn(ana.id).length, phone.textsIn(bo.id), server.sent.length]).toEqual([7, [], 3])
  for (const { token } of [phone, server]) expect(application.log()).not.toContain(token)
  expect(await application.quit()).toBe(0)
})
