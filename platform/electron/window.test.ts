/*
 * Starts the fixture application anew for each test and looks at it from several sides.
 * `page.evaluate` sees what the page sees, `operate` asks the main side through that page,
 * `fixture.told` lists what the application has heard, and `controls` plays the person and the
 * desktop. A test usually acts on one side and compares the others. Where an effect comes some
 * time after its cause, the test polls or waits with `hears` instead of looking once.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { PART, pageScripts, WORLD } from './chromium/page-scripts.ts'
import { Fixture, operate } from './fixture/start.ts'

// biome-ignore lint/suspicious/noExplicitAny: what the fixture's page has as globals
declare const bridge: any, seen: any[], stop: () => void

// All calls are made inside one `evaluate`, and each expected failure is turned into its message
// there, so a single comparison covers them all.
test('requests and events cross unchanged and in order, and the page reaches nothing but the bridge', async () => {
  const page = await new Fixture().page()
  const answer = await page.evaluate(async () => ({
    arguments: await bridge.ask(
      'inspect',
      undefined,
      null,
      { absent: undefined, $: 'undefined' },
      [Number.NaN],
      new Date(0),
    ),
    absent: (await bridge.reply()) === undefined,
    frame: await bridge.ask('frame'),
    refused: await bridge.reply('bad').catch((error: Error) => error.message),
    failed: await bridge.ask('fail').catch((error: Error) => error.message),
    unknown: await bridge.ask('nothing').catch((error: Error) => error.message),
    unanswerable: await bridge.ask('operation', 'function').catch((error: Error) => error.message),
    uncloneable: await bridge.ask('echo', { run() {} }).catch((error: Error) => error.message),
    keys: Object.keys(bridge),
    reachable: ['require', 'process', 'electronSend', 'electronReceive'].filter(name => name in window),
    frozen: Object.isFrozen(bridge) && !Reflect.set(window, 'bridge', 1),
  }))
  // `arguments` is a printed text, because a comparison with `toEqual` would take a missing
  // property and an undefined one for the same. The object with the key `$` has to arrive as plain
  // data, not be taken for a sign that stands for undefined.
  expect(answer).toEqual({
    arguments: "[ undefined, null, { absent: undefined, '$': 'undefined' }, [ NaN ], 1970-01-01T00:00:00.000Z ]",
    absent: true,
    frame: expect.stringMatching(/^file:\/\/\/.*\/fixture\/page\.html$/),
    refused: 'Refused.',
    failed: "Error invoking remote method 'fail': Error: It did not work.",
    unknown: "Error invoking remote method 'nothing': Error: No handler registered for 'nothing'",
    unanswerable: "Error invoking remote method 'operation': Error: An object could not be cloned.",
    uncloneable: 'An object could not be cloned.',
    keys: ['platform', 'ask', 'reply', 'onEvent'],
    reachable: [],
    frozen: true,
  })

  // `seen` is filled by a listener of the page itself, which `stop` ends. The numbers reach both
  // listeners, `later` only the second one, and `last` neither.
  const events = await page.evaluate(async () => {
    const other: unknown[] = []
    const stopOther = bridge.onEvent((event: unknown) => other.push(event))
    await Promise.all([1, 2, 3].map(number => bridge.ask('echo', { number })))
    stop()
    // Stopping twice must not take away the other listener, which still has to hear `later`.
    stop()
    await bridge.ask('echo', 'later')
    stopOther()
    await bridge.ask('echo', 'last')
    return { seen, other }
  })
  const numbers = [{ number: 1 }, { number: 2 }, { number: 3 }]
  expect(events).toEqual({ seen: numbers, other: [...numbers, 'later'] })
})

// The first `hold` belongs to a page that is gone when `release` comes. Its answer must not settle
// a call of the new page, although both pages have asked the same thing.
test('an answer reaches the page that asked, not the one that was loaded after it', async () => {
  const page = await new Fixture().page()
  // `void` keeps `evaluate` from waiting for the answer, so the reload happens while the call is
  // still open.
  await page.evaluate(() => void bridge.ask('hold'))
  await page.reload()
  // Both calls go out together, since waiting for `hold` first would keep `release` from being
  // sent.
  const answer = page.evaluate(() => Promise.all([bridge.ask('hold'), bridge.ask('release')]))
  expect(await answer).toEqual([1, undefined])
})

// The scripts are registered a second time beside those that the fixture's start has brought, so
// the reloaded page meets both sets.
test('a page that is loaded anew while its scripts are being exchanged runs the later ones too', async () => {
  const fixture = new Fixture({ args: ['--hidden'] })
  const page = await fixture.page()
  const session = await page.context().newCDPSession(page)
  const script = readFileSync(join(import.meta.dirname, 'fixture/bridge.cjs'), 'utf8')
  // The presence given here contradicts the hidden start on purpose: the page can say `visible`
  // below only if these later scripts have run.
  const { main, own } = pageScripts(script, { accelerators: [], presence: { visible: true, focused: true } })
  await session.send('Page.enable')
  await session.send('Page.addScriptToEvaluateOnNewDocument', { source: main })
  // The second script runs in a world of its own, apart from the page's globals; the first runs
  // among them.
  await session.send('Page.addScriptToEvaluateOnNewDocument', { source: own, worldName: WORLD })
  await page.reload()
  expect(await page.evaluate(() => bridge.ask('frame'))).toContain('page.html')
  expect(await page.evaluate(() => document.visibilityState)).toBe('visible')
  expect(fixture.errors).not.toContain('bridge script failed')
})

// That is 224 million characters on the way there in a single call. On the way back one text is
// enough.
test('eight attachments of 28 million characters arrive, there and back', async () => {
  const page = await new Fixture().page()
  const lengths = await page.evaluate(async () => {
    const texts = Array.from({ length: 8 }, () => 'x'.repeat(28_000_000))
    const there = await bridge.ask('lengths', texts)
    const back = await bridge.ask('echo', texts.slice(0, 1))
    // Only lengths leave the page, so that the test's own connection doesn't have to carry the
    // texts.
    return [there, back.map((text: string) => text.length)]
  })
  expect(lengths).toEqual([Array(8).fill(28_000_000), [28_000_000]])
})

// The pattern has nine UTF-16 units, two of them for the emoji, so repeated `PART` times it is
// nine times `PART` long. Quote and backslash are in it because they grow when they are escaped.
test('a long text may be cut into parts in the middle of any character', async () => {
  const page = await new Fixture().page()
  const same = await page.evaluate(async repeats => {
    // Of an odd length, so that the cuts fall on each of its places in turn.
    const text = '😀"é\\語xyz'.repeat(repeats)
    // Compared within the page, so that only a yes or no travels to the test.
    return (await bridge.ask('echo', text)) === text
  }, PART)
  expect(same).toBe(true)
})

// The clicks cover a plain link, one for a new window, a mail address, Control, the middle button,
// `window.open` and a link inside a frame.
test('no link leads the window away, opens a second one or starts a program', async () => {
  const fixture = new Fixture()
  const page = await fixture.page()
  for (const link of ['elsewhere', 'new', 'mail']) await page.click(`#${link}`)
  await page.click('#elsewhere', { modifiers: ['Control'] })
  await page.click('#elsewhere', { button: 'middle' })
  await page.evaluate(() => window.open('https://example.org/opened'))
  await page.frameLocator('iframe').locator('#out').click()
  // The page's own address with a query is the one navigation that has to go through.
  await page.click('#own')
  await page.waitForURL(/page\.html\?own$/)
  // The bridge must still answer after the page has been loaded under its new address.
  expect(await page.evaluate(() => bridge.ask('frame'))).toMatch(/page\.html\?own$/)
  // The order is that of the clicks: Control and the middle button give the two equal entries, and
  // neither the link in the frame nor `#own` adds one.
  expect(fixture.told.filter(([what]) => what === 'will-navigate' || what === 'new window')).toEqual([
    ['will-navigate', 'https://example.org/elsewhere'],
    ['new window', 'https://example.org/new'],
    ['will-navigate', 'mailto:someone@example.org'],
    ['new window', 'https://example.org/elsewhere'],
    ['new window', 'https://example.org/elsewhere'],
    ['new window', 'https://example.org/opened'],
  ])
  expect(page.context().pages()).toHaveLength(1)
})

// A target created over the browser's own session stands in for the menu, which a test can't click
// in the page.
test('what Chromium’s own menu would open in a new tab goes to the browser', async () => {
  const fixture = new Fixture()
  const page = await fixture.page()
  const session = await page.context().browser()!.newBrowserCDPSession()
  const url = 'http://127.0.0.1:9/linked'
  await session.send('Target.createTarget', { url })
  // Waiting for this first makes sure that the tab was noticed; a count of one page alone would
  // also hold before it had appeared.
  await fixture.hears('new window', url)
  const pages = async () => (await session.send('Target.getTargets')).targetInfos.filter(({ type }) => type === 'page')
  await expect.poll(pages).toHaveLength(1)
})

// Each step gives both views of the same window. Minimised, it still counts as visible on the main
// side while the page is hidden.
test('the page knows whether it is seen and has the focus, with a debugger attached too', async () => {
  const fixture = new Fixture({ args: ['--keep-window'] })
  const page = await fixture.page()
  const controls = await fixture.controls()
  const inPage = () => page.evaluate(() => [document.visibilityState, document.hasFocus()])
  const steps = [
    { action: 'blur', page: ['visible', false], main: { visible: true, focused: false, minimised: false } },
    { action: 'focus', page: ['visible', true], main: { visible: true, focused: true, minimised: false } },
    { action: 'minimise', page: ['hidden', false], main: { visible: true, focused: false, minimised: true } },
    { action: 'focus', page: ['visible', true], main: { visible: true, focused: true, minimised: false } },
    { action: 'close', page: ['hidden', false], main: { visible: false, focused: false, minimised: false } },
  ] as const
  for (const { action, page: page_, main } of steps) {
    await controls.send({ command: 'window', action })
    // The action is the message of the comparison, so a failure tells which step it was.
    expect([await operate(page, 'state'), await inPage()], action).toEqual([main, page_])
  }
  await operate(page, 'show')
  // Blur and focus give one event each; minimise, focus, close and show give two each, which makes
  // ten. Visibility is told before focus every time.
  expect(await page.evaluate(() => seen)).toEqual([
    'blur',
    'focus',
    'hidden',
    'blur',
    'visible',
    'focus',
    'hidden',
    'blur',
    'visible',
    'focus',
  ])
})

// Only the width is below what the window allows: 600 becomes 760, while the height of 600 stays.
test('a window that was made too small grows back', async () => {
  const page = await new Fixture().page()
  const session = await page.context().newCDPSession(page)
  const { windowId } = await session.send('Browser.getWindowForTarget')
  const bounds = async () => (await session.send('Browser.getWindowBounds', { windowId })).bounds
  await session.send('Browser.setWindowBounds', { windowId, bounds: { width: 600, height: 600 } })
  await expect.poll(bounds).toMatchObject({ width: 760, height: 600 })
})

test('a hidden start shows nothing, and the page knows it', async () => {
  const page = await new Fixture({ args: ['--hidden'] }).page()
  // Both sides are asked, since a page could believe itself visible in a window that isn't.
  expect(await operate(page, 'state')).toMatchObject({ visible: false, focused: false })
  expect(await page.evaluate(() => [document.visibilityState, document.hasFocus()])).toEqual(['hidden', false])
})

// Under the test's controls the desktop counts as light until a command says otherwise, so
// `system` first gives false.
test('the page follows the chosen theme, and the desktop where none is chosen', async () => {
  const fixture = new Fixture()
  const page = await fixture.page()
  const controls = await fixture.controls()
  const dark = () => page.evaluate(() => matchMedia('(prefers-color-scheme: dark)').matches)
  await operate(page, 'theme', 'dark')
  await expect.poll(dark).toBe(true)
  await operate(page, 'theme', 'system')
  await expect.poll(dark).toBe(false)
  // The choice is still `system` here, so the desktop's change has to reach the page without a
  // reload.
  await controls.send({ command: 'dark', dark: true })
  await expect.poll(dark).toBe(true)
  expect(await operate(page, 'dark')).toBe(true)
  // The desktop is still dark, which shows that a choice outranks it.
  await operate(page, 'theme', 'light')
  await expect.poll(dark).toBe(false)
})

// The key is pressed in the page but has to arrive as a menu item. A tray command without an item
// is told as a bare `tray`.
test('menu keys work from the page, and the menu and the tray by their labels', async () => {
  const fixture = new Fixture()
  const page = await fixture.page()
  const controls = await fixture.controls()
  await page.keyboard.press('Control+n')
  await fixture.hears('menu', 'New Chat')
  await controls.send({ command: 'tray', item: 'Open' })
  await controls.send({ command: 'tray' })
  await expect(controls.send({ command: 'menu', item: 'Nothing' })).rejects.toThrow('There is no menu item "Nothing".')
  // The refused menu command must have left no entry between or after these three.
  expect(fixture.told.slice(-3)).toEqual([['menu', 'New Chat'], ['tray', 'Open'], ['tray']])
  // The page may be gone before it has answered.
  await page.keyboard.press('Control+q').catch(() => {})
  // Control+Q has to end the whole process in order, with the exit code 0.
  expect(await fixture.ended).toBe(0)
})

test('the page writes dates as the computer does', async () => {
  const page = await new Fixture({ env: { LC_ALL: '', LC_TIME: 'de_DE.UTF-8' } }).page()
  // Months count from 0, so this is the third of February; an American format would put the month
  // first.
  expect(await page.evaluate(() => new Date(2026, 1, 3).toLocaleDateString())).toBe('3.2.2026')
  // A time field's value is `17:30` in any language, so the width is what gives away how it is
  // written.
  const widths = await page.evaluate(() =>
    ['de-DE', 'en-US'].map(lang => {
      const field = Object.assign(document.createElement('input'), { type: 'time', lang, value: '17:30' })
      // A field outside the document has no layout and would measure 0.
      document.body.append(field)
      return field.offsetWidth
    }),
  )
  // Only the American one has "PM".
  expect(widths[0]).toBeLessThan(widths[1]!)
})
