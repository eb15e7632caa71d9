/*
 * Drives the real application through its memory screen and checks what a person sees there. One
 * test builds its companion through the interface on a local, cloud or remote backend; the others
 * go through `openPlanted`, which puts a memory on disk before the application starts. A canvas
 * has no text to query, so the globe is judged by counts of coloured pixels and by where its
 * headings lie. Nothing is measured before `drawn` has resolved.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { PNG } from 'pngjs'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../platform/cloud/index.ts'
import { eventually } from '../platform/eventually.fixture.ts'
import { TestServer } from '../platform/letta-runtime/server.fixture.ts'
import { Application } from './fixture/application.ts'
import { AGENT, plantCompanion } from './fixture/planted-chat.ts'
import { drawn, manyNotes, memoryNote, NO_WEBGL, plantMemory, WEBGL } from './fixture/planted-memory.ts'

/**
 * Each entry starts what its backend needs and returns the environment that points the application
 * at it. They are functions, so a server starts only for the case that uses it, and
 * `onTestFinished` is called while that test runs.
 */
const BACKENDS = {
  local: async () => ({}),
  async cloud() {
    const cloud = await startCloud()
    onTestFinished(cloud.close)
    return { LETTA_BASE_URL: cloud.apiUrl, LETTA_API_KEY: cloud.createApiKey() }
  },
  async remote() {
    const { url, token } = await TestServer.start()
    return { LETTA_SERVER_URL: url, LETTA_SERVER_TOKEN: token }
  },
}

/**
 * Binds the page once, so that a test can write `button('Save')`. Playwright ignores `exact` for a
 * regular expression, so such names carry their own `^` where the start matters.
 */
const buttonsOf = (page: Page) => (name: string | RegExp) => page.getByRole('button', { name, exact: true })

test.each(['local', 'cloud', 'remote'] as const)(
  '%s: what a companion keeps is found on the globe, edited and restored',
  async backend => {
    // The servers have to be up before the application is started, because their addresses are
    // part of its environment.
    const env = { BUILT_IN_SCRIPTS: '1', LETTA_BACKEND: backend, ...(await BACKENDS[backend]()) }
    const application = await Application.start({ env, args: [NO_WEBGL] })
    const { page } = application
    const button = buttonsOf(page)
    await button('New companion').click()
    await page.getByRole('button', { name: 'Blank agent' }).press('Enter')
    await page.keyboard.type('Wren')
    await page.keyboard.press('Enter')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await button(/^Main chat/)
      .first()
      .click()
    // Makes one line of the script that the built-in model follows, such as `!call memory_insert
    // {"path":"people/MEMORY.md","text":"- Zoë"}`. `JSON.stringify` escapes the line breaks inside
    // a text, so a call stays on one line even when its text has several.
    const insert = (input: object) => `!call memory_insert ${JSON.stringify(input)}`
    const index = { path: 'people/MEMORY.md', text: '- Zoë' }
    const file = { path: 'people/zoë b.md', text: '# Zoë\n\nHas two cats.', description: 'Read before a visit' }
    await page
      .getByRole('textbox', { name: /^Message/ })
      .fill([insert(index), '!say Now her.', insert(file), '!say Kept: $results'].join('\n'))
    await page.keyboard.press('Enter')
    await page.getByText(/^Kept: Saved/).waitFor()

    // Her commit marks her on the globe.
    await button('Memory').click()
    await page
      .getByRole('complementary')
      .getByRole('button', { name: /zoë b\.md/ })
      .click()
    await page.getByText('+ Has two cats.').waitFor()
    await page.locator('.memory-cosmos-file.is-changed', { hasText: 'Zoë' }).click()
    await page
      .getByRole('complementary', { name: 'Memory detail' })
      .getByText(/^Last change · .* · Wren/)
      .waitFor()

    await button('Open in editor').click()
    await button('Edit').click()
    // A locator is looked up anew at each use, so this one still works after the reload and for
    // each later edit.
    const editor = page.getByLabel(`Text of ${file.path}`)
    // The text as the companion saved it. Each later version is made from it by changing "two", so
    // the number word tells which write won.
    const first = await editor.inputValue()
    await editor.fill(first.replace('two', 'three'))
    // The draft outlasts another screen, and the page itself.
    await button('Skills').click()
    await page.reload()
    await button('Memory').click()
    // Save is clicked without a click on Edit or any typing since the reload, so the "three"
    // awaited next can only come from the kept draft.
    await button('Save').click()
    await page.getByRole('article').getByText('Has three cats.').waitFor()
    await button('History').click()
    // `nth` counts from zero, so this is the second version in the list. Restoring it has to bring
    // "two" back after the edit to "three".
    await page.getByRole('list', { name: 'Versions' }).getByRole('button').nth(1).click()
    await button('Restore this version').click()
    await page.getByRole('article').getByText('Has two cats.').waitFor()

    // The companion writes while the person does.
    await button('Edit').click()
    await editor.fill(first.replace('two', 'four'))
    // Writes "five" past the open editor, which holds "four", so the save that follows rests on a
    // text that is no longer current. Path and text are passed as arguments because a function run
    // in the page can't reach the variables of the test.
    await page.evaluate(
      async ([path, text]) => bridge.writeMemoryFile((await bridge.getSettings()).agentId!, path, text),
      [file.path, first.replace('two', 'five')] as const,
    )
    await button('Save').click()
    await page.getByText(/^This memory file changed while you were editing it/).waitFor()
    // A refused save must not cost the person what they typed.
    expect(await editor.inputValue()).toContain('four')

    await button('New file').click()
    // The refused draft is still unsaved, and has to be given up before the form for a new file
    // can be filled.
    await button('Discard').click()
    await page.getByLabel('File path').fill('tea')
    await page.getByLabel('Description (required)').fill('Before making tea')
    await page.getByLabel('Text of the new file').fill('Green,\nnever bitter.')
    await button('Save').click()
    // `getByText` folds white space, so a line break passes for a space here. The check of
    // `innerText` below is the one that tells them apart.
    await page.getByRole('article').getByText('Green, never bitter.').waitFor()
    expect(await page.getByRole('article').innerText()).toBe('Green,\nnever bitter.')
    // Copied into a letter, it has its lines there, too.
    expect(await page.getByRole('article').innerHTML()).toContain('Green,<br>')
    await button(/^tea\.md/).waitFor()
    await button('Delete').click()
    await button('Confirm delete').click()
    await button(/^tea\.md/).waitFor({ state: 'detached' })
    await page.getByRole('tab', { name: 'Web' }).click()
    await button(/^Delete tea\.md in Tallowmere/).waitFor()
    // The log covers the whole run, so an error that never reached the screen fails the test too.
    expect(application.log()).not.toContain('ERROR')
  },
  120_000,
)

/**
 * Opens the memory screen on 120 committed notes with 150 links in three folders. Files in
 * `uncommitted` are written after the commit, so they lie in the folder without being part of its
 * history.
 */
async function openPlanted(drawing: string, uncommitted: Record<string, string> = {}) {
  const application = new Application({ args: [drawing, '--force-prefers-reduced-motion'] })
  // Registered before anything is planted or started, so the application is also ended when one of
  // those steps fails.
  onTestFinished(() => application.end())
  const memory = plantMemory(plantCompanion(application))
  memory.commit('Take notes', manyNotes(120, { links: 150, folders: ['journal', 'people', 'skills'] }))
  for (const [path, text] of Object.entries(uncommitted)) writeFileSync(join(memory.folder, path), text)
  await application.start()
  const { page } = application
  const button = buttonsOf(page)
  await page.emulateMedia({ colorScheme: 'dark', reducedMotion: 'reduce' })
  await button('Memory').click()
  await drawn(page)
  return { application, page, button }
}

/** How many pixels of the canvas, without what is written over it, are clearly of each kind. */
async function coloursOf(page: Page) {
  // Playwright applies this style only while it takes the picture. Opacity hides the labels
  // without moving anything in the layout.
  const style = '.memory-cosmos-stage > div, .memory-cosmos-toolbar { opacity: 0 }'
  const { data } = PNG.sync.read(await page.locator('.memory-cosmos-stage').screenshot({ style }))
  const counts = { warm: 0, blue: 0, dark: 0 }
  // A pixel takes four bytes: red, green, blue and alpha. Only red and blue are compared.
  for (let at = 0; at < data.length; at += 4) {
    const [red, blue] = [data[at]!, data[at + 2]!]
    // The margin of 30 keeps greys out: red 120 with blue 100 counts as neither, red 140 with blue
    // 100 as warm. Dark is counted apart from the hue, so red 90 with blue 40 is both warm and
    // dark.
    if (red > blue + 30) counts.warm++
    if (blue > red + 30) counts.blue++
    if (red + blue < 300) counts.dark++
  }
  return counts
}

test.each([
  ['WebGL', WEBGL],
  ['software', NO_WEBGL],
])(
  'in %s the globe is drawn, takes the colours of the page, and opens on approach',
  async (way, drawing) => {
    const { application, page, button } = await openPlanted(drawing)
    expect(await page.getByText('Software 3D').count()).toBe(way === 'software' ? 1 : 0)
    // A handle to this very element, not a locator, which would also find a replacement. It shows
    // at the end that the new colours were taken without a new canvas.
    const canvas = await page.locator('canvas').elementHandle()
    const first = await coloursOf(page)
    // Both limits must hold: with 500 blue pixels more than 2000 warm ones are needed, with 3000
    // blue ones more than 3000.
    expect(first.warm).toBeGreaterThan(Math.max(2000, first.blue))

    await page.evaluate(() => {
      document.documentElement.toggleAttribute('data-themed', true)
      document.documentElement.style.setProperty('--companion', '#3366ff')
    })
    await eventually(async () => expect((await coloursOf(page)).blue).toBeGreaterThan(first.blue + 2000))
    await page.emulateMedia({ colorScheme: 'light' })
    await eventually(async () => {
      const { dark, blue } = await coloursOf(page)
      // Something dark must still be drawn, but not a whole dark background. Comparing three
      // booleans at once lets a failure show which of them was off.
      expect([dark > 100, dark < 20_000, blue > 500]).toEqual([true, true, true])
    })
    expect(await canvas!.evaluate(element => element.isConnected)).toBe(true)

    const heading = button(/^journal \d+ memories/)
    const before = await heading.boundingBox()
    await page.mouse.move(560, 420)
    await page.mouse.down()
    await page.mouse.move(700, 560, { steps: 3 })
    await page.mouse.up()
    await eventually(async () => expect(await heading.boundingBox()).not.toEqual(before))
    const name = button(/^journal\/note-\d+\.md: Retrieved when needed/).first()
    const focused = page.getByText(/^\d memories in focus/)
    // Drawn without a graphics card, the globe may still be turning away from under the key.
    await eventually(async () => {
      // Each try first looks whether an earlier one got there after all, and does the opening step
      // only if the note isn't in sight. The short timeouts let a try fail early enough for
      // another.
      if (await focused.isVisible()) return
      if (!(await name.isVisible()))
        await button(/^Explore \d+ files in journal/)
          .first()
          .press('Enter')
      await name.press('Enter', { timeout: 3000 })
      await focused.waitFor({ timeout: 8000 })
    })
    await page.getByRole('group', { name: /^Memory cosmos: 120 files, 150 links/ }).press('Escape')
    await heading.waitFor()
    expect(application.log()).not.toContain('ERROR')
  },
  120_000,
)

test('a globe that is built anew leaves nothing of the old one, and goes on without its context', async () => {
  const { page, button } = await openPlanted(WEBGL)
  const devtools = await page.context().newCDPSession(page)
  // Counts the listeners on `document` through the DevTools protocol, as a script in the page has
  // no way to list them.
  async function listeners() {
    const { result } = await devtools.send('Runtime.evaluate', { expression: 'document' })
    return (await devtools.send('DOMDebugger.getEventListeners', { objectId: result.objectId! })).listeners.length
  }
  // Asked again for the same kind of context, a canvas returns the one it already has, so this is
  // the context the globe draws with. The handle keeps hold of it after the canvas is replaced.
  const context = () =>
    page.locator('canvas').evaluateHandle((canvas: HTMLCanvasElement) => canvas.getContext('webgl2')!)
  const [old, listening, headings] = [
    await context(),
    await listeners(),
    await page.locator('.memory-cosmos-region').count(),
  ]
  // The added note is the 121st file, and with it the globe is built anew. The new count is
  // awaited before anything is compared, or the old globe would be measured twice.
  await page.evaluate(([agentId, text]) => bridge.writeMemoryFile(agentId, 'skills/ann.md', text), [
    AGENT,
    memoryNote('Ann'),
  ] as const)
  await page.getByText('121 files · 150 real links').waitFor()
  await drawn(page)
  expect(await old.evaluate(lost => lost.isContextLost())).toBe(true)
  expect([await listeners(), await page.locator('.memory-cosmos-region').count()]).toEqual([listening, headings])

  // Takes the context away as a failing graphics driver would. The globe has to go on in software,
  // in its colours and still answering the wheel.
  await (await context()).evaluate(current => current.getExtension('WEBGL_lose_context')!.loseContext())
  await page.getByText('Software 3D').waitFor()
  await eventually(async () => expect((await coloursOf(page)).warm).toBeGreaterThan(2000))
  const heading = button(/^journal \d+ memories/)
  const before = await heading.boundingBox()
  await page.mouse.move(560, 420)
  await page.mouse.wheel(0, 600)
  await eventually(async () => expect(await heading.boundingBox()).not.toEqual(before))
  await page.getByRole('tab', { name: 'Files' }).click()
  await eventually(async () => expect(await listeners()).toBeLessThan(listening))
}, 120_000)

test('a paused memory is unlocked by saving exactly what was read', async () => {
  // `tea.md` lies uncommitted beside the pause marker, so there is a change to look through, and
  // its "Green" is what the preview has to show.
  const { page, button } = await openPlanted(NO_WEBGL, { '.git/sync-paused': '', 'tea.md': memoryNote('Tea', 'Green') })
  await page.getByRole('tab', { name: 'Files' }).click()
  await button('Check local status').click()
  await page.getByText(/^Local memory has uncommitted changes/).waitFor()
  expect(await button('New file').isDisabled()).toBe(true)

  await button('Review and save changes').click()
  await page.getByRole('checkbox', { name: 'tea.md (new)' }).click()
  await button('Preview selected snapshots').click()
  await page.getByRole('region', { name: 'Exact snapshot preview' }).getByText('Green').waitFor()
  await page.getByRole('checkbox', { name: /^I approve/ }).click()
  await button('Save approved snapshots').click()
  await page.getByText('Local backend: no remote upload applies.').waitFor()
  await button('Close review').click()
  // That the file opens and offers Edit again is the proof that the pause is over.
  await button(/^tea\.md/).click()
  await button('Edit').waitFor()
}, 120_000)
