/*
 * Walks an empty profile by keyboard, then makes a companion and walks the screens that this opens
 * up. Both walks use one application, and their findings are judged together at the end, so a
 * fault in the first doesn't hide those of the second.
 */
import { expect, test } from 'vitest'
import { Application } from '../fixture/application.ts'
import { findingsOn, TIME_LIMIT_MS } from '../fixture/screen-findings.ts'
import { SCREENS, WELCOME } from '../fixture/screens.ts'

test(
  'an empty profile: every screen works by keyboard and passes axe-core, in light and dark',
  async () => {
    const application = await Application.start({ env: { TALLOWMERE_SKIP_WELCOME: '', BUILT_IN_SCRIPTS: '1' } })
    const { page } = application
    // Each alternative has its own anchor, so all three match only at the start of a name.
    const findings = await findingsOn(application, [...WELCOME, ...SCREENS], [], /^welcome|^first screen|^companions/)

    await page.getByRole('button', { name: 'New companion', exact: true }).click()
    await page.getByRole('button', { name: /^Blank agent/ }).click()
    await page.getByLabel('Name').fill('Ada')
    await page.keyboard.press('Enter')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    findings.push(...(await findingsOn(application, SCREENS, ['companion'], /^(?!chat|.*: (new|link|heartbeat))/)))
    expect(findings).toEqual([])
  },
  TIME_LIMIT_MS,
)
