// What a long chat costs the page: opening it, going from one to another, and a reply that streams into it while the
// person types.
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { Application } from '../../e2e/fixture/application.ts'
import { tasksOf } from '../../e2e/fixture/page-trace.ts'
import { plantChat, plantCompanion } from '../../e2e/fixture/planted-chat.ts'
import type { Measure } from '../bench.ts'
import { median } from './opening.ts'

const ROWS = 2000
const PIECES = 1400
const PAUSE_MS = 5
const ROUNDS = 7
const TYPED = 'Meanwhile the person writes the next message.'

const CODE = '```ts\nexport function area(width: number, height: number): number {\n  return width * height\n}\n```'
const answer = (index: number) =>
  `Answer **${index}** with a list:\n\n- one\n- two, see \`area\`\n\n${CODE}\n\nThat is all.`
const textOf = (index: number) => (index % 2 === 0 ? `Question ${index}?` : answer(index))

export const measure: Measure = async () => {
  const application = new Application({ env: { BUILT_IN_SCRIPTS: '1' } })
  const store = plantCompanion(application)
  for (const [name, rows] of Object.entries({ Long: ROWS, Left: 500, Right: 500, Short: 6 })) {
    plantChat(store, name, rows, textOf)
  }
  try {
    await application.start()
    const { page } = application
    for (const name of ['Left', 'Right', 'Short', 'Long']) await openWhole(page, name)
    const times = { Long: [] as number[], Left: [] as number[], Right: [] as number[], Short: [] as number[] }
    for (let round = 0; round < ROUNDS; round++) {
      for (const name of ['Short', 'Long', 'Left', 'Right'] as const) times[name].push(await openChat(page, name))
    }
    const short = { what: 'a chat of 6 messages', ms: median(times.Short) }
    await openChat(page, 'Short')
    const alone = await writeWhileStreaming(page)
    await openChat(page, 'Long')
    const long = await writeWhileStreaming(page)
    return [
      { what: `opening a transcript of ${ROWS} rows`, ms: median(times.Long), reference: short, goal: { ms: 150 } },
      { what: 'from one chat of 500 to another', ms: median(times.Right), reference: short, goal: { ms: 100 } },
      {
        what: `the longest task while a reply streams into ${ROWS} rows`,
        ms: long.task,
        reference: { what: 'into 6 rows', ms: alone.task },
        goal: { ms: 50 },
      },
      {
        what: 'a key typed meanwhile',
        ms: long.key,
        reference: { what: 'beside 6 rows', ms: alone.key },
        goal: { ms: 16 },
      },
    ]
  } finally {
    await application.end()
  }
}

const chat = (page: Page, name: string) => page.getByRole('button', { name: new RegExp(`^${name}`) })

async function openWhole(page: Page, name: string): Promise<void> {
  await chat(page, name).first().click()
  await page.locator('[data-transcript] [data-row]').first().waitFor()
  const earlier = page.getByRole('button', { name: 'Load earlier messages' })
  while (await earlier.isVisible()) {
    await earlier.click()
    await page.waitForFunction(() => !document.querySelector('[aria-busy]'))
  }
  await page.getByText('Question 0?').waitFor({ state: 'attached' })
  // What is out of sight is drawn while nothing else happens.
  await sleep(3000)
}

/** From the click until the window has drawn the chat. */
async function openChat(page: Page, name: string): Promise<number> {
  const button = await chat(page, name).first().elementHandle()
  const ms = await page.evaluate(async button => {
    const frame = () => new Promise(requestAnimationFrame)
    const began = performance.now()
    ;(button as HTMLElement).click()
    await frame()
    await new Promise(resolve => setTimeout(resolve, 0))
    return performance.now() - began
  }, button)
  await sleep(1500)
  return ms
}

/** The page's own work, in processor time: what other programs do at the same moment isn't counted. */
async function writeWhileStreaming(page: Page): Promise<{ task: number; key: number }> {
  const field = page.getByRole('textbox', { name: /^Message/ })
  await field.fill(`!stream ${PIECES} ${PAUSE_MS}`)
  await field.press('Enter')
  await page.getByText('word1 word2').last().waitFor()
  const tasks = await tasksOf(page, async () => {
    // Without looking for the field, which would be work for the page too.
    await page.keyboard.type(TYPED, { delay: 60 })
    await sleep(2000)
  })
  await field.fill('')
  await page.getByText(`word${PIECES}`).last().waitFor()
  await sleep(1000)
  const keys = tasks.filter(({ typing }) => typing).map(({ ms }) => ms)
  if (keys.length < TYPED.length) throw new Error(`Of ${TYPED.length} keys, ${keys.length} were seen.`)
  return {
    task: Math.max(...tasks.map(({ ms }) => ms)),
    // Of the keys that it holds up, the ninth in ten still counts.
    key: keys.toSorted((a, b) => a - b)[Math.floor(keys.length * 0.9)]!,
  }
}
