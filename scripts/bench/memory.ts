// What a large memory costs the page: its first picture, a key in its editor, and a frame while its globe is turned.
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { Application } from '../../e2e/fixture/application.ts'
import { framesOf, tasksOf } from '../../e2e/fixture/page-trace.ts'
import { AGENT, plantCompanion } from '../../e2e/fixture/planted-chat.ts'
import { drawn, manyNotes, NO_WEBGL, plantMemory, WEBGL } from '../../e2e/fixture/planted-memory.ts'
import type { Figure, Measure } from '../bench.ts'
import { median } from './opening.ts'

const WAYS = [
  { name: 'with WebGL', drawing: WEBGL, frameGoal: 16 },
  { name: 'in software', drawing: NO_WEBGL, frameGoal: 33 },
]
const TURNS = 30
const TYPED = 'The person adds a sentence to a note.'

/** Of all, the ninth in ten still counts. */
const ninthInTen = (times: number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.9)]!

export const measure: Measure = async () => {
  const figures: Figure[] = []
  for (const { name, drawing, frameGoal } of WAYS) {
    await withMemory(drawing, manyNotes(5000, { links: 7500, bytes: 4096 }), async page => {
      const reference = { what: 'listMemory alone', ms: await listing(page) }
      const ms = await firstPicture(page)
      figures.push({
        what: `the first picture of 5000 files of 4 KB, ${name}`,
        ms,
        reference,
        goal: { timesReference: 2 },
      })
      if (drawing === WEBGL) figures.push(await typing(page))
    })
    await withMemory(drawing, manyNotes(1000, { links: 1500 }), async page => {
      await firstPicture(page)
      await page.getByText(`1000 files · 1500 real links`).waitFor()
      if ((await page.getByText('Software 3D').isVisible()) !== (drawing === NO_WEBGL))
        throw new Error(`Not drawn ${name}.`)
      const ms = await turning(page)
      // With a file selected little but the atmosphere is left to draw.
      await page.getByRole('button', { name: 'Browse files' }).click()
      await page
        .getByRole('button', { name: /^Note \d/ })
        .first()
        .click()
      await page.getByRole('button', { name: 'Hide file list' }).click()
      const reference = { what: 'with only one file in focus', ms: await turning(page) }
      figures.push({
        what: `a frame while 1000 files and 1500 links turn, ${name}`,
        ms,
        reference,
        goal: { ms: frameGoal },
      })
    })
  }
  return figures
}

async function withMemory(drawing: string, files: Record<string, string>, use: (page: Page) => Promise<void>) {
  const application = new Application({ args: [drawing] })
  try {
    plantMemory(plantCompanion(application)).commit('Take notes', files)
    await application.start()
    await application.page.getByRole('button', { name: 'Open main chat' }).waitFor()
    await use(application.page)
  } finally {
    await application.end()
  }
}

async function listing(page: Page): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < 5; round++) {
    const time = page.evaluate(async agentId => {
      const began = performance.now()
      await bridge.listMemory(agentId)
      return performance.now() - began
    }, AGENT)
    times.push(await time)
  }
  return median(times)
}

/** From the first click on "Memory", with the screen's code still to be loaded, until the globe has been drawn. */
async function firstPicture(page: Page): Promise<number> {
  const ms = await page.getByRole('button', { name: 'Memory', exact: true }).evaluate(async (button: HTMLElement) => {
    const began = performance.now()
    button.click()
    while (!document.querySelector('.memory-cosmos-labels[aria-busy=false]')) await new Promise(requestAnimationFrame)
    return performance.now() - began
  })
  await drawn(page)
  return ms
}

async function turning(page: Page): Promise<number> {
  await sleep(1500)
  const stage = page.locator('.memory-cosmos-stage')
  await stage.focus()
  const frames = await framesOf(page, async () => {
    for (let turn = 0; turn < TURNS; turn++) {
      await page.keyboard.press('ArrowRight')
      await page.evaluate(() => new Promise(requestAnimationFrame))
    }
  })
  if (frames.length < 2 * TURNS) throw new Error(`Of ${TURNS} turns, too few were drawn.`)
  // The others are those that waited for them.
  return ninthInTen(frames.sort((a, b) => b - a).slice(0, TURNS))
}

async function typing(page: Page): Promise<Figure> {
  async function keys(): Promise<number> {
    await sleep(1000)
    const tasks = await tasksOf(page, () => page.keyboard.type(TYPED, { delay: 60 }))
    const times = tasks.filter(({ typing }) => typing).map(({ ms }) => ms)
    if (times.length < TYPED.length) throw new Error(`Of ${TYPED.length} keys, ${times.length} were seen.`)
    return ninthInTen(times)
  }
  await page.getByRole('tab', { name: 'Files' }).click()
  // Found by their text: asking for a role among thousands of rows takes seconds.
  await page.getByText('note-0.md', { exact: true }).click()
  await page.getByText('Edit', { exact: true }).click()
  const editor = page.locator('textarea')
  await editor.focus()
  const ms = await keys()
  await page.getByText('Collapse all').click()
  await editor.focus()
  const reference = { what: 'with the other folders collapsed', ms: await keys() }
  return { what: 'a key in the editor, beside 5000 files', ms, reference, goal: { ms: 16 } }
}
