/*
 * Fills a profile, signs it in to a plan and walks its screens by keyboard, expecting an empty
 * list of findings. Then it tests where the focus goes in the calendar, the channels and the
 * schedules, and walks the screens of a restore. All steps share one window, so each begins where
 * the one before has left it.
 */
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { LivedInProfile } from '../fixture/lived-in-profile.ts'
import { findingsOn, TIME_LIMIT_MS } from '../fixture/screen-findings.ts'
import { RESTORE, SCREENS } from '../fixture/screens.ts'
import type { Holding } from '../fixture/visit.ts'

test(
  'a full profile: every screen works by keyboard and passes axe-core, in light and dark',
  async () => {
    const profile = new LivedInProfile({ SIGN_IN_PLAY: 'confirm' })
    // Ending is arranged first, so a failure while the profile is being made still cleans up.
    onTestFinished(() => profile.end())
    await profile.make()
    const { application } = profile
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
    // Soft, so that findings here don't keep the later steps from running.
    expect.soft(await findingsOn(application, SCREENS, has, only)).toEqual([])
    await keepsItsPlace(application.page)
    expect(await findingsOn(application, RESTORE, has)).toEqual([])
  },
  TIME_LIMIT_MS,
)

/** Through a month, and where what has the keyboard is switched off for a while or deleted. */
async function keepsItsPlace(page: Page): Promise<void> {
  const { keyboard } = page
  const press = (name: string) => page.getByRole('button', { name, exact: true }).first().press('Enter')
  const focused = page.locator(':focus')

  await press('Calendar')
  await page.getByRole('heading', { name: 'Calendar', level: 1 }).and(focused).waitFor()
  await page.getByRole('list', { name: 'Days' }).getByRole('button', { pressed: true }).focus()
  // Turns the day's date into a whole number of days, so that two of them can be subtracted.
  const dayOf = async () => Date.parse((await focused.getAttribute('data-day'))!) / 86_400_000
  const first = await dayOf()
  // Beyond the six weeks that are shown.
  for (const key of [...Array(7).fill('ArrowDown'), 'ArrowLeft']) await keyboard.press(key)
  // 7 weeks × 7 days − 1 day = 48, and the day reached has to be the chosen one too.
  expect([(await dayOf()) - first, await focused.getAttribute('aria-pressed')]).toEqual([48, 'true'])

  await press('Channels')
  await press('Telegram details')
  const access = page.getByRole('combobox', { name: 'Who can DM Pocket' })
  await access.press('ArrowDown')
  await expect.poll(() => access.inputValue()).toBe('pairing')
  // The same box must hold the focus once its value has changed.
  await access.and(focused).waitFor()

  await press('Schedules')
  await press('Message and history')
  await press('Delete this schedule')
  await page.getByText('No schedules yet.').waitFor()
  // With its button deleted, the focus must move to something within the main region, not drop to
  // the body.
  await page.getByRole('main').locator(focused).waitFor()
}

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
  // The buttons that the caller uses next lie behind this dialog, so it has to be gone first.
  await page.getByRole('dialog').waitFor({ state: 'detached' })
}
