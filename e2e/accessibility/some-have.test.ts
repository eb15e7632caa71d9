/*
 * Covers what only some profiles have: an account, GIFs, a lost connection, a history, mods and an
 * update. The first three tests each prepare an application, walk only the screens in question and
 * expect no findings. The last walks nothing: it fills a dialog with samples of words on surfaces
 * and has axe-core measure their contrast for many colours in both themes.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { playReleases } from '../../main/update/releases.fixture.ts'
import { accountWithDesk } from '../fixture/account.ts'
import { Application } from '../fixture/application.ts'
import { axeFindings, turnTheme } from '../fixture/axe.ts'
import { plantCompanion, plantHistory } from '../fixture/planted-chat.ts'
import { findingsOn, TIME_LIMIT_MS } from '../fixture/screen-findings.ts'
import { SCREENS, UNCONNECTED } from '../fixture/screens.ts'

test(
  'what only some have: an account, GIFs, and a connection that is lost',
  async () => {
    const account = await accountWithDesk()
    onTestFinished(account.end)
    const application = await Application.start({ env: { ...account.env, TALLOWMERE_GIF_API_KEY: 'played' } })
    const only = /^(chat: places|chat: GIFs|settings: connection)$/
    const findings = await findingsOn(application, SCREENS, ['companion', 'account', 'gifs'], only)
    // Saved through the page's own bridge, so the running window loses its backend without a
    // restart.
    await application.page.evaluate(() => bridge.updateSettings({ backend: 'remote', serverUrl: 'ws://127.0.0.1:9' }))
    findings.push(...(await findingsOn(application, UNCONNECTED, [])))
    expect(findings).toEqual([])
  },
  TIME_LIMIT_MS,
)

test("a restored companion's history, and mods", async () => {
  // Not started yet: what is planted below has to be there when the application starts.
  const application = new Application()
  onTestFinished(() => application.end())
  const store = plantCompanion(application)
  plantHistory(store)
  // The mods folder lies beside the store, not in it, and is made here because writing the file
  // wouldn't create it.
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
  releases.publish('99.0.0', '#!/bin/sh', 'It is calmer.')
  // Asks for the check at once; the release published above is what it has to find before the walk
  // looks for the offer.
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
  // evaluateAll doesn't wait, and on a dialog that is still being filled it would give an empty
  // list.
  await swatches.first().waitFor()
  const offered = await swatches.evaluateAll(all => all.map(({ ariaLabel }) => ariaLabel!.slice(-7)))
  // Wipes the swatches, so their colours are read before. It runs in the page, cut off from this
  // module's constants.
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
      // One more than the real findings, namely the sample that is meant to fail. This shows in
      // each round that axe-core has really measured the samples.
      expect(found).toHaveLength(others.length + 1)
      // The colour and the theme are added because the same pair may fail in several rounds.
      findings.push(...others.map(finding => `${colour} ${dark ? 'dark' : 'light'} · ${finding}`))
    }
  }
  expect(findings).toEqual([])
})

/** In place of the dialog's content: each colour of words on each colour that it may stand on. */
function showEveryPairing(dialog: HTMLElement): void {
  const surfaces = ['surface', 'surface-2', 'surface-3', 'surface-hover', 'sidebar', 'card', 'chosen', 'bad-tint']
  const words = ['text', 'text-2', 'text-3', 'accent-ink', 'good', 'warn', 'bad']
  // Each word colour meets each surface, 7 × 8 = 56 pairs; a colour added to either list is tested
  // against the whole other list.
  const pairs = words.flatMap(word => surfaces.map(surface => [word, surface]))
  pairs.push(['on-accent', 'accent'], ['on-accent', 'accent-hover'], ['surface', 'bad'], ['surface', 'text'])
  // The first name of a pair colours the words and the second the ground, so the order within a
  // pair matters.
  const samples = pairs.map(([word, on]) => `<p style="color:var(--${word});background:var(--${on})">Words</p>`)
  // Colours that axe-core can't make out would pass in silence.
  samples.push('<p style="color:var(--border-strong);background:var(--chosen)">Too weak</p>')
  dialog.innerHTML = `<div style="columns:6">${samples.join('')}</div>`
}
