// Every screen of the window, by keyboard alone and under the eyes of axe-core.

import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { playReleases } from '../main/update/releases.fixture.ts'
import { eventually } from '../platform/eventually.fixture.ts'
import { accountWithDesk } from './fixture/account.ts'
import { Application } from './fixture/application.ts'
import { axeFindings, axeFindingsInBothThemes, turnTheme } from './fixture/axe.ts'
import { keyboardOf } from './fixture/keyboard.ts'
import { LivedInProfile } from './fixture/lived-in-profile.ts'
import { plantCompanion, plantHistory } from './fixture/planted-chat.ts'
import { RESTORE, SCREENS, UNCONNECTED, WELCOME } from './fixture/screens.ts'
import { type Holding, type Screen, visitScreens } from './fixture/visit.ts'

/** Goes through the screens by keyboard; gives what is wrong, each thing with the first screen that has it. */
async function findingsOn(application: Application, screens: Screen[], has: Holding[], only?: RegExp) {
  // A restore is among what is waited for.
  application.page.setDefaultTimeout(120_000)
  const keyboard = await keyboardOf(application.page)
  // Keyed by the finding without its screen, so what many screens share is told once, under the
  // first. What noteUnless adds is keyed by its place instead, so the same message on two screens
  // stays two entries.
  const found = new Map<string, string>()
  function note(where: string, findings: string[]) {
    for (const finding of findings) if (!found.has(finding)) found.set(finding, `${where} · ${finding}`)
  }
  /** The keyboard may be a moment behind what it follows. */
  const noteUnless = (where: string, check: () => Promise<void>) =>
    eventually(check).catch(({ message }: Error) => found.set(where, `${where} · ${message}`))

  await visitScreens(application, screens, {
    has,
    only,
    by: 'keyboard',
    // Nothing here throws for a finding: it is noted and the walk goes on, so one run tells of all
    // the screens.
    async onScreen({ name }) {
      await noteUnless(name, keyboard.expectInPlace)
      note(name, await axeFindingsInBothThemes(application))
      note(name, await keyboard.findings())
    },
    // After a screen is left, the keyboard has to be in place again. Where Escape led out and the
    // opener is known, it must also be back on that very opener; in other cases the first check is
    // all.
    onLeft: ({ name, back }, opener) =>
      noteUnless(`after ${name}`, async () => {
        await keyboard.expectInPlace()
        if (back !== 'Escape' || !opener) return
        // The count is 1 only if the opener itself has the focus. The error goes to eventually,
        // and if that gives up, its message becomes the finding.
        if ((await opener.and(application.page.locator(':focus')).count()) === 0)
          throw new Error("the keyboard hasn't come back")
      }),
  })
  // A Map keeps the order of insertion, so the findings come in the order of the walk. An empty
  // list means that nothing was wrong.
  return [...found.values()]
}

/** The walks are long, and a busy computer makes them several times as long. */
const TIME_LIMIT_MS = 900_000

// Two walks in one application: first the screens that there are without a companion, then, once
// one has been made, most of the others. The findings of both are joined and judged at the end.
test(
  'an empty profile: every screen works by keyboard and passes axe-core, in light and dark',
  async () => {
    const application = await Application.start({ env: { TALLOWMERE_SKIP_WELCOME: '', BUILT_IN_SCRIPTS: '1' } })
    const { page } = application
    const findings = await findingsOn(application, [...WELCOME, ...SCREENS], [], /^welcome|^first screen|^companions/)

    await page.getByRole('button', { name: 'New companion', exact: true }).click()
    await page.getByRole('button', { name: /^Blank agent/ }).click()
    await page.getByLabel('Name').fill('Ada')
    await page.keyboard.press('Enter')
    // The dialog has to be gone before the second walk looks for its first screen.
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    // The lookahead drops names that begin with "chat" and those with ": new", ": link" or ":
    // heartbeat" anywhere in them.
    findings.push(...(await findingsOn(application, SCREENS, ['companion'], /^(?!chat|.*: (new|link|heartbeat))/)))
    expect(findings).toEqual([])
  },
  TIME_LIMIT_MS,
)

test(
  'a full profile: every screen works by keyboard and passes axe-core, in light and dark',
  async () => {
    const profile = new LivedInProfile({ SIGN_IN_PLAY: 'confirm' })
    // Registered before the profile is made, so it is ended even if making it fails.
    onTestFinished(() => profile.end())
    await profile.make()
    const { application } = profile
    // Comes before the walk, since 'plan' is among the holdings that the walk is told of.
    await signInToPlan(application.page)
    const has: Holding[] = [
      'companion',
      'chats',
      'memory',
      'plans',
      'bots',
      'connectors',
      'followups',
      'backup',
      'plan',
    ]
    // What shows nothing of the profile has been seen in the empty one.
    const only = /^(?!new companion|builder|settings: (appearance|connection|account|server|confirm|about))/
    // A soft expectation marks the test as failed but lets it go on, so the two steps below still
    // run and tell what they find.
    expect.soft(await findingsOn(application, SCREENS, has, only)).toEqual([])
    await keepsItsPlace(application.page)
    expect(await findingsOn(application, RESTORE, has)).toEqual([])
  },
  TIME_LIMIT_MS,
)

/** Through a month, and where what has the keyboard is switched off for a while or deleted. */
async function keepsItsPlace(page: Page): Promise<void> {
  const { keyboard } = page
  // Playwright focuses the button before it sends the key, so the keyboard starts from there, as
  // it would for a person.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).first().press('Enter')
  const focused = page.locator(':focus')

  await press('Calendar')
  // Waits until the heading is the focused element: opening a page has to move the keyboard to its
  // title.
  await page.getByRole('heading', { name: 'Calendar', level: 1 }).and(focused).waitFor()
  await page.getByRole('list', { name: 'Days' }).getByRole('button', { pressed: true }).focus()
  // The count of days since the epoch. A date without a time is parsed as UTC, so a change to
  // summer time can't put a fraction into the difference of two days.
  const dayOf = async () => Date.parse((await focused.getAttribute('data-day'))!) / 86_400_000
  const first = await dayOf()
  // Beyond the six weeks that are shown.
  for (const key of [...Array(7).fill('ArrowDown'), 'ArrowLeft']) await keyboard.press(key)
  // Seven weeks down and one day back are 7 × 7 − 1 = 48 days. The focused day must also be the
  // pressed one, so the choice has moved along with the keyboard.
  expect([(await dayOf()) - first, await focused.getAttribute('aria-pressed')]).toEqual([48, 'true'])

  await press('Channels')
  await press('Telegram details')
  const access = page.getByRole('combobox', { name: 'Who can DM Pocket' })
  await access.press('ArrowDown')
  // Polled, as the new value needn't be there as soon as the key is up. The line after it then
  // waits until the same box has the focus.
  await expect.poll(() => access.inputValue()).toBe('pairing')
  await access.and(focused).waitFor()

  await press('Schedules')
  await press('Message and history')
  await press('Delete this schedule')
  await page.getByText('No schedules yet.').waitFor()
  // The button that had the focus is gone with its schedule. The focus has to land on something
  // inside the main region; if it fell back to the body, nothing would match and the wait would
  // run out.
  await page.getByRole('main').locator(focused).waitFor()
}

/**
 * Leaves the window with the settings closed, ready for a walk. The text "% left" is waited for as
 * the sign that the plan's usage has arrived, and first() is needed because a wait on several
 * matches would fail.
 */
async function signInToPlan(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('tab', { name: 'Model providers' }).click()
  await page.getByRole('button', { name: /^ChatGPT/ }).click()
  await page.getByRole('button', { name: /^Sign in with ChatGPT/ }).click()
  await page
    .getByText(/% left/)
    .first()
    .waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
}

test(
  'what only some have: an account, GIFs, and a connection that is lost',
  async () => {
    const account = await accountWithDesk()
    onTestFinished(account.end)
    const application = await Application.start({ env: { ...account.env, TALLOWMERE_GIF_API_KEY: 'played' } })
    // The group stands between both anchors, so just these three whole names match.
    const only = /^(chat: places|chat: GIFs|settings: connection)$/
    const findings = await findingsOn(application, SCREENS, ['companion', 'account', 'gifs'], only)
    // The function runs inside the page, where bridge is a global. From here on the window is set
    // to a remote server that the test doesn't start, which is the state that the next walk looks
    // at.
    await application.page.evaluate(() => bridge.updateSettings({ backend: 'remote', serverUrl: 'ws://127.0.0.1:9' }))
    findings.push(...(await findingsOn(application, UNCONNECTED, [])))
    expect(findings).toEqual([])
  },
  TIME_LIMIT_MS,
)

test("a restored companion's history, and mods", async () => {
  // Made without being started, because the companion, its history and the mod have to be on disk
  // before the application first reads them.
  const application = new Application()
  onTestFinished(() => application.end())
  const store = plantCompanion(application)
  plantHistory(store)
  mkdirSync(join(store, '../mods'))
  writeFileSync(join(store, '../mods/quiet.js'), 'export default () => {}\n')
  await application.start()
  expect(await findingsOn(application, SCREENS, ['companion', 'history', 'mod'], /^history|^mods: /)).toEqual([])
})

test('the offer of an update', async () => {
  const releases = await playReleases()
  const application = await Application.start({
    env: {
      ELECTRON_STANDIN_PACKAGED: '1',
      TALLOWMERE_RELEASES_URL: releases.url,
      TALLOWMERE_RELEASES_KEY: releases.key,
    },
  })
  // Published before the check below, which would otherwise have no release to find.
  releases.publish('99.0.0', '#!/bin/sh', 'It is calmer.')
  await application.page.evaluate(() => bridge.checkForUpdates())
  expect(await findingsOn(application, SCREENS, ['update'], /^update$/)).toEqual([])
})

/** Beside those that are offered: the lightest and darkest, the most garish, and middling ones. */
const OWN_COLOURS = ['#ffffff', '#000000', '#ffff00', '#00ff00', '#0000ff', '#ff0000', '#999999', '#00a0a0', '#ff00ff']

test("words can be read on every surface, whatever a companion's colour", async () => {
  const application = new Application()
  onTestFinished(() => application.end())
  plantCompanion(application)
  await application.start()
  const { page } = application
  await page.getByRole('button', { name: /^Wren/, expanded: false }).click()
  await page.getByRole('button', { name: 'Agent settings...' }).click()
  const swatches = page.getByRole('button', { name: /^Colour #/ })
  await swatches.first().waitFor()
  // The label ends in the colour, and its last seven characters are "#" and six hex digits:
  // "Colour #12ab34" gives "#12ab34".
  const offered = await swatches.evaluateAll(all => all.map(({ ariaLabel }) => ariaLabel!.slice(-7)))
  // Only after the offered colours have been read, for this replaces the swatches. The function is
  // sent to the page as source text, so it can use nothing from the module around it.
  await page.getByRole('dialog').evaluate(showEveryPairing)

  const findings: string[] = []
  for (const dark of [false, true]) {
    await turnTheme(application, dark)
    for (const colour of ['', ...offered, ...OWN_COLOURS]) {
      await page.evaluate(colour => {
        document.documentElement.toggleAttribute('data-themed', colour !== '')
        document.documentElement.style.setProperty('--companion', colour)
      }, colour)
      const found = await axeFindings(page, ['color-contrast'])
      const others = found.filter(finding => !finding.includes('Too weak'))
      // Exactly one finding has to be the sample that is too weak on purpose. With two real
      // findings, three are found and 3 = 2 + 1; if the sample went unnoticed, an empty list would
      // prove nothing.
      expect(found).toHaveLength(others.length + 1)
      findings.push(...others.map(finding => `${colour} ${dark ? 'dark' : 'light'} · ${finding}`))
    }
  }
  expect(findings).toEqual([])
})

/** In place of the dialog's content: each colour of words on each colour that it may stand on. */
function showEveryPairing(dialog: HTMLElement): void {
  const surfaces = ['surface', 'surface-2', 'surface-3', 'surface-hover', 'sidebar', 'card', 'chosen', 'bad-tint']
  const words = ['text', 'text-2', 'text-3', 'accent-ink', 'good', 'warn', 'bad']
  // Seven colours of words on eight surfaces make 56 pairs; the four below make 60, and the weak
  // sample is the 61st paragraph.
  const pairs = words.flatMap(word => surfaces.map(surface => [word, surface]))
  pairs.push(['on-accent', 'accent'], ['on-accent', 'accent-hover'], ['surface', 'bad'], ['surface', 'text'])
  const samples = pairs.map(([word, on]) => `<p style="color:var(--${word});background:var(--${on})">Words</p>`)
  // Colours that axe-core can't make out would pass in silence.
  samples.push('<p style="color:var(--border-strong);background:var(--chosen)">Too weak</p>')
  dialog.innerHTML = `<div style="columns:6">${samples.join('')}</div>`
}
