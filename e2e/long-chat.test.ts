/*
 * Plants chats in the store before the application starts and then checks how the transcript shows
 * them: where it stands while things change, how a search hit is opened, and what becomes of odd
 * markup. The scrolling test mostly measures: it takes the distance from the end, or the height at
 * which a known question stands, before and after a disturbance. `textOf` makes this possible,
 * because each question carries its own index and so names one place in the chat.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PNG } from 'pngjs'
import { expect, test } from 'vitest'
import { eventually } from '../platform/eventually.fixture.ts'
import { Application } from './fixture/application.ts'
import { AGENT, plantChat, plantCompanion } from './fixture/planted-chat.ts'

const CODE = '```js\nconst next = boats.find(boat => boat.leaves > now)\n```'
/**
 * Even indexes are questions, odd ones answers of uneven length: 185 gives 5 fillers (185 % 90),
 * 269 gives 89. A guess at the height of rows not yet drawn would therefore be off, and show up as
 * a jump.
 */
const textOf = (index: number) =>
  index % 2 === 0
    ? `Question ${index}?`
    : `Answer ${index}, **with** code.\n\n${CODE}\n\n${'And words. '.repeat(index % 90)}`

test('whoever reads in a long chat stays where they are, and whoever is at its end follows', async () => {
  const application = new Application({ env: { BUILT_IN_SCRIPTS: '1' } })
  const store = plantCompanion(application)
  plantChat(store, 'Long', 320, textOf)
  plantChat(store, 'Other', 6, textOf)
  try {
    await application.start()
    const { page } = application
    const open = (name: string) =>
      page
        .getByRole('complementary')
        .getByRole('button', { name: new RegExp(`^${name}`) })
        .click()
    const scroller = page.locator('[data-transcript]')
    const scrollTo = (top: number) => scroller.evaluate((element, top) => element.scrollTo(0, top), top)
    // Pixels left to scroll: a height of 5000 with 4200 scrolled in a window of 800 gives 0. The
    // checks allow just under 2, because scroll positions can be fractions.
    const fromEnd = () =>
      scroller.evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight)
    // Measured from the top of the window, not of the transcript, so it stays the same as long as
    // the reader sees no movement. The text must be on the page and have a box, or this throws.
    const placeOf = async (text: string) => Math.round((await page.getByText(text, { exact: true }).boundingBox())!.y)
    // A fixed wait, because "nothing moved" cannot be polled for: a retrying check would pass at
    // once, before a late shift had its chance.
    const settled = () => page.waitForTimeout(400)

    await open('Long')
    // Of 320 messages the last is answer 319, so 318 is the last question.
    await page.getByText('Question 318?').waitFor()
    await eventually(async () => expect(await fromEnd()).toBeLessThan(2))

    // Earlier messages come in above what is read, whatever was open while they were on their way.
    await scrollTo(0)
    const first = await placeOf('Question 220?')
    // A stopped runtime cannot answer, so the request for earlier messages stays open while the
    // chats are switched. Without this the answer could arrive before the switch, and the case
    // would not be tested.
    await application.disturbRuntime('SIGSTOP')
    await page.getByRole('button', { name: 'Load earlier messages' }).click()
    await open('Other')
    await page.getByRole('heading', { name: 'Other' }).waitFor()
    await open('Long')
    await page.getByText('Question 220?').waitFor()
    await application.disturbRuntime('SIGCONT')
    // Question 120 belongs to the earlier batch, so its presence tells that the batch has come in.
    // It stands above the visible part, hence `attached`.
    await page.getByText('Question 120?').waitFor({ state: 'attached' })
    await settled()
    expect(Math.abs((await placeOf('Question 220?')) - first)).toBeLessThan(2)

    // Another chat and back.
    await page.getByText('Question 160?', { exact: true }).scrollIntoViewIfNeeded()
    await settled()
    const left = await placeOf('Question 160?')
    await open('Other')
    await page.getByText('Question 4?').waitFor()
    await open('Long')
    await settled()
    expect(Math.abs((await placeOf('Question 160?')) - left)).toBeLessThan(2)

    // Who is called to a new reply finds it, wherever they had read.
    await open('Other')
    // The window must be without focus and another chat open, so that the reply to "Long" comes as
    // a notification. The message goes through the bridge for the same reason: writing it in the
    // window would mean opening that chat.
    await application.controls.send({ command: 'window', action: 'blur' })
    await page.evaluate(async agentId => {
      const { id } = (await bridge.listConversations(agentId)).find(({ title }) => title === 'Long')!
      await bridge.sendMessage({ agentId, conversationId: id, text: '!say Good morning.', otid: 'morning', cwd: '' })
    }, AGENT)
    // Retried, since there is nothing to click until the reply has raised the notification.
    await eventually(() => application.controls.send({ command: 'notification', action: 'click' }))
    await page.getByText('Good morning.', { exact: true }).waitFor()
    await eventually(async () => expect(await fromEnd()).toBeLessThan(2))

    // A reply that begins is followed, until the person scrolls up; pictures that come late move nothing.
    const picture = join(application.folder, 'big.png')
    // At 1400 pixels high, the picture would push the text far if it were given its room only once
    // loaded.
    writeFileSync(picture, PNG.sync.write(new PNG({ width: 900, height: 1400 })))
    const field = page.getByRole('textbox', { name: /^Message/ })
    const seen = `!call generate_image {"prompt":"A fox"} => Image saved as: ${picture}`
    // The pause before the picture leaves time to scroll up. The second stream follows it, so the
    // reply goes on growing while the person reads further up.
    await field.fill(
      `!stream 300 5\n!call Read {"file_path":"a"} => b\n!pause 700\n${seen}\n!stream 300 5\n!say The end.`,
    )
    await field.press('Enter')
    await page.getByText(/^word1 word2/).waitFor()
    await eventually(async () => expect(await fromEnd()).toBeLessThan(2))
    // The wheel acts on whatever is under the pointer, so the pointer has to be over the
    // transcript first.
    await scroller.hover()
    await page.mouse.wheel(0, -900)
    await settled()
    const reading = await placeOf('Question 318?')
    await page.getByRole('img', { name: 'A fox' }).waitFor({ state: 'attached' })
    await settled()
    expect(await placeOf('Question 318?')).toBe(reading)
    await page.getByRole('button', { name: 'Jump to latest' }).click()
    // Both streams end in word300, but only the second is followed by "The end.", so this matches
    // once the whole reply is in.
    const end = page.getByText(/word300 The end\.$/)
    await end.waitFor()
    await eventually(async () => expect(await fromEnd()).toBeLessThan(2))
    // That the reply is over, and the time that it gets a little later, move nothing.
    const ended = await end.boundingBox()
    await page.getByRole('article').last().locator('time').waitFor({ state: 'attached' })
    // Compares position and size without any tolerance: even one pixel of movement fails.
    expect(await end.boundingBox()).toEqual(ended)
    // No button means that the application itself still counts the reader as being at the end.
    expect(await page.getByRole('button', { name: 'Jump to latest' }).count()).toBe(0)

    // A sent picture becomes its name while the answer comes: the end is followed all the same.
    const chooser = page.waitForEvent('filechooser')
    await page.getByRole('button', { name: 'Add', exact: true }).click()
    await page.getByRole('menuitem', { name: /^Attach files/ }).click()
    await (await chooser).setFiles(picture)
    await page.getByRole('button', { name: 'Remove big.png' }).waitFor()
    await field.fill('!say At once.')
    await field.press('Enter')
    await page.getByText('At once.', { exact: true }).waitFor()
    // Settles first, because the retrying check below would be content with a moment at the end
    // before a late shift.
    await settled()
    await eventually(async () => expect(await fromEnd()).toBeLessThan(2))
  } finally {
    await application.end()
  }
})

test('a found message stands in its whole chat, also in an archived one', async () => {
  const application = new Application({ env: { BUILT_IN_SCRIPTS: '1' } })
  const store = plantCompanion(application)
  plantChat(store, 'Long', 322, textOf)
  plantChat(store, 'Heron', 6, index => `Heron ${index}`, { archived: true })
  // The letter's second message has some 16,500 characters after its greeting, far more than fit
  // into a window.
  plantChat(store, 'Letter', 2, index => (index === 0 ? 'Write.' : `Dear Ana.\n\n${'And words. '.repeat(1500)}`))
  try {
    await application.start()
    const { page } = application
    const search = page.getByRole('textbox', { name: 'Search chats' })
    const find = async (words: string) => {
      await search.fill(words)
      await search.press('Enter')
      await page
        .getByRole('region', { name: 'Message search results' })
        .getByRole('button', { name: words })
        .first()
        .click()
    }
    const main = page.getByRole('main')
    const shows = (text: string) => main.getByText(text, { exact: true }).waitFor({ state: 'attached' })

    await find('Question 40?')
    await shows('Question 40?')
    await eventually(async () => expect(await main.getByText('Question 40?', { exact: true }).isVisible()).toBe(true))
    // The last question is not loaded yet, so the chat was opened around the hit and not at its
    // end.
    expect(await main.getByText('Question 320?', { exact: true }).count()).toBe(0)
    // Reading on leads to the end without a gap.
    for (const next of [180, 280]) {
      await page.getByRole('button', { name: 'Load later messages' }).click()
      await shows(`Question ${next}?`)
    }
    await page.getByRole('button', { name: 'Load later messages' }).waitFor({ state: 'detached' })
    // Looks for 17 questions, 0 to 320. Any gap of 20 messages or more contains one of them and so
    // would be noticed.
    for (let index = 0; index < 322; index += 20) await shows(`Question ${index}?`)

    // Of a message that is longer than the window, what was searched for is in sight.
    await find('dear ana')
    const greeting = main.getByText('Dear Ana.', { exact: true })
    // Had the chat scrolled to the end of the letter, the greeting would be above the window with
    // a negative `y`.
    await eventually(async () => expect((await greeting.boundingBox())!.y).toBeGreaterThan(0))

    await find('Heron 2')
    await page.getByRole('heading', { name: 'Heron' }).waitFor()
    const field = page.getByRole('textbox', { name: /^Message/ })
    await field.fill('!say Here again.')
    await field.press('Enter')
    await main.getByText('Here again.', { exact: true }).waitFor()
    // The chat was planted as archived. Finding it in the sidebar after a reload shows that
    // writing in it has a lasting effect, not just one in the open page.
    await page.reload()
    await search.fill('')
    await page
      .getByRole('complementary')
      .getByRole('button', { name: /^Heron/ })
      .waitFor()
  } finally {
    await application.end()
  }
})

test('what a companion writes runs nothing, fetches nothing and opens nothing that is not there', async () => {
  const application = new Application()
  const store = plantCompanion(application)
  // Three of these would change the page's title if they ran, which the title check below would
  // show. Blank lines between the pieces make each a Markdown block of its own.
  const text = [
    '<img src=x onerror="document.title=`ran`"> ![pixel](https://example.org/pixel.png)',
    '<script>document.title="ran"</script>',
    '[run](javascript:document.title="ran") [gone](/nowhere/report.pdf) [page](notes.html)',
    '<iframe src="https://example.org"></iframe>',
    `|${' a wide column |'.repeat(20)}\n|${'---|'.repeat(20)}`,
  ].join('\n\n')
  plantChat(store, 'Strange', 2, index => (index === 0 ? 'Hello' : text))
  try {
    await application.start()
    const { page } = application
    const fetched: string[] = []
    // Listens before the chat is opened, so that requests made while its text is first drawn are
    // recorded too.
    page.on('request', request => fetched.push(request.url()))
    await page
      .getByRole('complementary')
      .getByRole('button', { name: /^Strange/ })
      .click()
    await page.getByText('Image not loaded: pixel').waitFor()
    await page.getByText('run', { exact: true }).click()
    await page.getByRole('link', { name: 'page' }).click()
    await page.getByText("That file (notes.html) wasn't found in the working folder.").waitFor()
    await page.getByRole('link', { name: 'gone' }).click()
    await page.getByText("That file (/nowhere/report.pdf) isn't on this computer").waitFor()
    expect(await page.title()).toBe('Tallowmere')
    const table = page.getByRole('table').locator('..')
    // The table is wider than its parent, which has to hold the overflow within itself.
    expect(await table.evaluate(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth)).toBe(true)
    // Scripts and images are sought inside articles, since the application's own page may have
    // some elsewhere.
    expect(await page.locator('iframe, article script, article img').count()).toBe(0)
    expect(fetched.filter(address => address.startsWith('http'))).toEqual([])
    // Still one page: none of the clicked links has opened a window.
    expect(page.context().pages()).toHaveLength(1)
  } finally {
    await application.end()
  }
})
