/*
 * Walks the running application through two stories, plan usage with its chart and picture making.
 * Both begin with walk, whose helpers look up application.page at the moment of use and so also
 * serve after a restart. The tests then change the surroundings, through the readings file or
 * imagePrograms.play, and check the page, the disk and the recorded program runs. Counts of
 * readings, runs and pictures add up within a test, so its steps can't be reordered freely.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { eventually } from '../platform/eventually.fixture.ts'
import { Application } from './fixture/application.ts'
import { plantCompanion } from './fixture/planted-chat.ts'

async function walk() {
  const application = new Application({ env: { BUILT_IN_SCRIPTS: '1', SIGN_IN_PLAY: 'confirm' } })
  // Registered before the start, so that a start that fails is still followed by the cleanup.
  onTestFinished(() => application.end())
  plantCompanion(application)
  await application.start()
  return {
    application,
    press: (name: string | RegExp) => application.page.getByRole('button', { name, exact: true }).first().click(),
    shows: (text: string | RegExp) => application.page.getByText(text).first().waitFor(),
    // Runs meanwhile between the quit and the new start, so files can be changed with no old
    // process left to overwrite them.
    async restart(meanwhile = () => {}): Promise<void> {
      expect(await application.quit()).toBe(0)
      meanwhile()
      await application.start()
      await application.openMainChat()
    },
  }
}

test('a person sees what is left of their plan and spends a reset, and the chart goes on after a restart', async () => {
  const { application, press, shows, restart } = await walk()
  const { page } = application
  await press('Settings')
  await page.getByRole('tab', { name: 'Model providers' }).click()
  await press(/^ChatGPT/)
  await press(/^Sign in with ChatGPT/)
  await shows('38% left · resets in 5 hours')
  await press('View')
  await shows('One reading so far.')
  await page.keyboard.press('Escape')

  await application.openMainChat()
  await press('ChatGPT plan usage')
  await shows('2 resets available · next expires in 30 days')
  await press('View resets and readings')
  await page.getByRole('img', { name: 'Percent left across 2 readings: from 38% to 38%' }).waitFor()
  await page.keyboard.press('Tab')
  expect(await page.evaluate(() => document.activeElement!.ariaLabel)).toBe('Refresh: Read usage again')
  await press('Use this reset')
  await press('Yes, use this reset')
  await shows('The reset was applied to your ChatGPT plan.')
  await shows('1 reset available')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'ChatGPT plan usage: Every 5 hours 100% left' }).waitFor()

  // Ten days of looking at it.
  await restart(() => {
    const path = join(application.userData, 'gpt-usage-readings.json')
    const file = JSON.parse(readFileSync(path, 'utf8'))
    // Hourly readings, oldest first, from 240 hours ago (hour 0) to 4 hours ago (hour 236). The
    // use climbs by 4 and wraps: hour 25 gives 100, hour 26 gives 104 % 104 = 0, so it stays
    // within 0 to 100. With 237 planted, three of the 240 expected below are the application's
    // own.
    const earlier = Array.from({ length: 237 }, (_, hour) => ({
      ...file.readings[0],
      at: new Date(Date.now() - (240 - hour) * 3_600_000).toISOString(),
      usedPercent: (hour * 4) % 104,
    }))
    writeFileSync(path, JSON.stringify({ ...file, readings: [...earlier, ...file.readings] }))
  })
  await press('ChatGPT plan usage')
  await press('Manage this plan in Settings…')
  await press(/^ChatGPT Use/)
  await press('View')
  await application.page.getByRole('img', { name: 'Percent left across 240 readings' }).hover()
  await shows(/^\d+% left · \w+ \d+, /)
  await press('Show readings')
  expect(await application.page.getByRole('row').count()).toBe(241)
})

test('a companion makes a picture, which outlives a stopped reply, a lost runtime and a restart', async () => {
  const { application, press, shows, restart } = await walk()
  const { page, imagePrograms } = application
  await press('More')
  await press('Connectors')
  await shows('Installed. Not signed in yet.')
  imagePrograms.play({ held: true })
  await press('Sign in with a code instead')
  await shows('ABCD-12345')
  await page.getByRole('link', { name: 'Open the ChatGPT sign-in page' }).click()
  // Searches the notes as JSON, where a text with quotes or line breaks would be escaped and not
  // match.
  const isNoted = (text: string) =>
    eventually(async () => expect(JSON.stringify(await application.controls.noted())).toContain(text))
  await isNoted('https://auth.openai.com/codex/device')
  imagePrograms.play({})
  await shows('Connected to your ChatGPT account (using the Codex you installed).')
  await page.getByLabel('Image engine').selectOption('ChatGPT')
  await expect.poll(() => page.getByLabel('Image engine').inputValue()).toBe('codex')

  // Sends a script as the message and allows the tool call, but doesn't wait for the picture:
  // callers poll for that. It first waits until no reply is running, which the missing Stop button
  // shows.
  async function askFor(prompt: string): Promise<void> {
    await application.page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })
    const script = `!call generate_image ${JSON.stringify({ prompt })}\n!say Here it is.`
    await application.page.getByRole('textbox', { name: 'Message Wren' }).fill(script)
    await application.page.keyboard.press('Enter')
    await press('Allow')
  }
  const generations = () => imagePrograms.runs().filter(({ args }) => args[0] === 'exec')
  // naturalWidth is 0 until a picture has loaded, so a 384 also proves that it can be shown.
  const widths = () =>
    application.page
      .locator('main img[src^="data:image/png"]')
      .evaluateAll(pictures => pictures.map(picture => (picture as HTMLImageElement).naturalWidth))
  await application.openMainChat()
  await askFor('A sky at dusk')
  await expect.poll(widths).toEqual([384])

  imagePrograms.play({ held: true })
  await askFor('The same sky, later')
  // The run must have begun before Stop is pressed, or there would be no picture under way to
  // outlive the reply.
  await expect.poll(generations).toHaveLength(2)
  await press('Stop')
  await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })
  imagePrograms.play({})
  await expect.poll(widths).toEqual([384, 384])

  imagePrograms.play({ held: true })
  await askFor('The first stars')
  await expect.poll(generations).toHaveLength(3)
  await application.disturbRuntime('SIGKILL')
  await shows('The Letta runtime restarted.')
  imagePrograms.play({})
  await isNoted('Your image is ready')
  await expect.poll(() => page.evaluate(() => bridge.getConnection())).toMatchObject({ status: 'ready' })
  await askFor('The first stars')
  await expect.poll(widths).toEqual([384, 384, 384])
  // The same prompt was asked twice, yet there are still three runs: the picture finished after
  // the kill was used instead of a new one being made.
  expect(generations()).toHaveLength(3)

  // The quit takes an unfinished one with it.
  imagePrograms.play({ held: true, stubborn: true })
  await askFor('Night')
  await expect.poll(generations).toHaveLength(4)
  await restart()
  expect(existsSync(generations()[3]!.cwd)).toBe(false)
  await expect.poll(widths).toEqual([384, 384, 384])
  // One file for each finished picture; the run cut short by the quit left none.
  expect(readdirSync(join(imagePrograms.env.HOME, 'Pictures/Tallowmere'))).toHaveLength(3)
})
