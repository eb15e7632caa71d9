// How long a companion's home takes until all of its readings stand, at the first visit: with a long main chat beside a
// short one.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { Application } from '../../e2e/fixture/application.ts'
import { plantCompanion, plantMainChat } from '../../e2e/fixture/planted-chat.ts'
import type { Measure } from '../bench.ts'
import { median } from './opening.ts'

const LENGTHS = { short: 500, long: 50_000 }
const PAIRS = 7

export const measure: Measure = async () => {
  const application = new Application()
  const visits = Array.from({ length: PAIRS }, (_, pair) =>
    (['short', 'long'] as const).map(length => ({ length, name: `${length}-${pair}` })),
  ).flat()
  for (const { length, name } of visits) {
    const id = `agent-local-${name}`
    plantMainChat(plantCompanion(application, name, id), id, LENGTHS[length])
  }
  // The window opens on this one, so that no other is read before it is measured.
  plantCompanion(application, 'First', 'agent-local-first')
  writeFileSync(
    join(application.userData, 'settings.json'),
    JSON.stringify({ agentIds: { local: 'agent-local-first' } }),
  )
  try {
    await application.start()
    const { page } = application
    await page.getByRole('heading', { name: 'First' }).waitFor()
    await page.getByText('No active schedules.').waitFor()
    const times = { short: [] as number[], long: [] as number[] }
    for (const { length, name } of visits) times[length].push(await visit(page, name, LENGTHS[length]))
    return [
      {
        what: `the home with all its readings, for a main chat of ${LENGTHS.long.toLocaleString('en')} messages`,
        ms: median(times.long),
        reference: { what: `for one of ${LENGTHS.short}`, ms: median(times.short) },
        goal: { timesReference: 1.5 },
      },
    ]
  } finally {
    await application.end()
  }
}

/** From choosing the companion until its last line shows and nothing is being read any more. */
async function visit(page: Page, name: string, messages: number): Promise<number> {
  await page.locator('[data-tour=agents] button').first().click()
  const row = page.getByRole('group', { name: 'Companions' }).getByRole('button', { name: new RegExp(`^${name}`) })
  return row.evaluate(
    async (row: HTMLElement, lastLine) => {
      const screen = document.querySelector('main')!
      const began = performance.now()
      row.click()
      await new Promise<void>(resolve => {
        const watch = new MutationObserver(() => {
          if (!screen.textContent.includes(lastLine) || /(Reading|Checking) .*…/.test(screen.textContent)) return
          watch.disconnect()
          resolve()
        })
        watch.observe(screen, { subtree: true, childList: true, characterData: true })
      })
      if (screen.textContent.includes('unavailable')) throw new Error(`A reading failed: ${screen.textContent}`)
      return performance.now() - began
    },
    `${name}: Message ${messages - 1}:`,
  )
}
