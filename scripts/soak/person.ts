// The person at the window: goes from chat to chat, writes, allows tools, and does what the window offers after trouble.
import type { Locator, Page } from 'playwright-core'
import type { Companion } from '../../e2e/fixture/lived-in-steps.ts'
import type { Chance, Household } from './household.ts'
import { answerTo, marksIn } from './ledger.ts'

/** What a companion that plays scripts does before it answers. */
const WORK = [
  '!think Let me see.',
  '!stream 40 25',
  '!pause 1200',
  '!call mcp__almanac__sunrise {}',
  '!call Bash {"command":"sleep 0.3; date"}',
  '!call Memory {"query":"roses"}',
  '!call mcp__everything__get-sum {"a":2,"b":3}',
]

const fieldOf = (page: Page) => page.getByRole('textbox', { name: /^Message / })
const queueOf = (page: Page) => page.getByRole('region', { name: 'Queued messages' })

async function pressIfThere(within: Page | Locator, name: string): Promise<boolean> {
  const button = within.getByRole('button', { name, exact: true }).first()
  if (!(await button.isVisible())) return false
  // It may go away by itself.
  return button.click({ timeout: 2000 }).then(
    () => true,
    () => false,
  )
}

export async function openChat({ profile, ledger }: Household, companion: Companion, isMain: boolean): Promise<void> {
  const { page } = profile.application
  const sidebar = page.getByRole('complementary')
  if (await pressIfThere(sidebar, 'Reconnect')) ledger.count('presses of Reconnect')
  const switcher = page.locator('[data-tour=agents] button').first()
  const name = new RegExp(`${companion.name.replaceAll(/[()]/g, '\\$&')}(?! \\()`)
  if (!name.test(await switcher.innerText())) {
    const companions = page.getByRole('group', { name: 'Companions' })
    if (!(await companions.isVisible())) await switcher.click()
    await companions.getByRole('button', { name }).first().click()
  }
  if (isMain) await profile.application.openMainChat()
  else await sidebar.getByText(companion.ownChatTitle).first().click()
  await page.getByRole('textbox', { name: `Message ${companion.name}`, exact: true }).waitFor()
}

/** Does what the open chat asks for; gives whether anything still waits in it. */
export async function tendChat({ profile, ledger, diskWasFull }: Household): Promise<boolean> {
  const { page } = profile.application
  const queue = queueOf(page)
  if (await pressIfThere(page, 'Allow')) ledger.count('tool calls allowed')
  const unconfirmed = await queue.getByRole('listitem').filter({ hasText: 'Delivery unconfirmed' }).allInnerTexts()
  if (unconfirmed.length > 0) {
    ledger.excuse('dismissed as unconfirmed', marksIn(unconfirmed[0]!))
    await pressIfThere(queue, 'Dismiss unconfirmed delivery record')
  }
  if (await pressIfThere(queue, 'Send now')) ledger.count('presses of Send now')
  // Words that came back, or a draft that outlived a kill.
  const left = await fieldOf(page).inputValue()
  const marks = marksIn(left)
  const isSent = (mark: string) => ledger.entries.get(mark.replace(answerTo(''), ''))?.confirmedAt
  if (diskWasFull && marks.length > 0 && marks.every(isSent)) {
    // It stands in the chat already, as the person sees.
    await fieldOf(page).fill('')
    ledger.count('sent texts found in the field after a full disk', { marks })
  } else if (left !== '') {
    await fieldOf(page).press('Enter')
    ledger.count('texts sent that stood in the field', { marks })
  }
  return left !== '' || (await queue.isVisible()) || page.getByRole('button', { name: 'Stop' }).isVisible()
}

/** Writes behind whatever stands in the field, and sends it. */
export async function write({ profile, ledger }: Household, companion: Companion, work: string): Promise<string> {
  const { page } = profile.application
  const mark = ledger.add('window', companion.id)
  try {
    await fieldOf(page).press('Control+End')
    await page.keyboard.insertText(`\nThis is ${mark}.\n${work}\n!say Here is ${answerTo(mark)}.`)
    // While the account changes, the field takes nothing.
    if (!(await fieldOf(page).inputValue()).includes(mark)) throw new Error('The field took nothing.')
  } catch (failure) {
    ledger.excuse('never typed', [mark])
    throw failure
  }
  await page.keyboard.press('Enter')
  return mark
}

/** Nobody writes to the resting companion, but a question that is open there would hold up its copy for ever. */
export async function answerForResting(household: Household): Promise<void> {
  const { resting, profile, ledger } = household
  if (!resting) return
  for (const isMain of [true, false]) {
    await openChat(household, resting, isMain)
    if (await pressIfThere(profile.application.page, 'Allow')) ledger.count('tool calls allowed')
  }
}

export async function visitChat(household: Household, chance: Chance): Promise<void> {
  const { profile, ledger } = household
  if (!household.isOpen) return
  await answerForResting(household)
  const companion = chance.oneOf(household.reachable)
  await openChat(household, companion, chance.oneOf([true, true, false]))
  await tendChat(household)
  for (let left = chance.oneOf([1, 1, 2, 3]); left > 0; left--) {
    const mark = await write(household, companion, chance.oneOf(WORK))
    const queued = queueOf(profile.application.page).getByText(mark)
    if (await queued.isVisible()) ledger.count('messages queued')
  }
  for (let looks = 0; looks < 12 && (await tendChat(household)); looks++) await household.pause(300)
}
