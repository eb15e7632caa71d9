// What a profile with everything on costs: while nothing happens, and with each message.
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { Application } from '../../e2e/fixture/application.ts'
import { LivedInProfile } from '../../e2e/fixture/lived-in-profile.ts'
import { drawnFramesOf } from '../../e2e/fixture/page-trace.ts'
import { processesOf, processorMs } from '../../e2e/fixture/running-processes.ts'
import type { Figure, Measure } from '../bench.ts'
import { askInWindow } from './answer.ts'
import { everythingRuns, median } from './opening.ts'

const MINUTE_MS = 60_000
/** What the last click began has ended by then. */
const SETTLED_MS = 15_000
const ROUNDS = 21
const ADDED_MS = 30

export const measure: Measure = async () => {
  const profile = new LivedInProfile()
  const { application } = profile
  try {
    await profile.make()
    await application.quit()
    await application.start()
    await everythingRuns(profile)
    const firstRow = await compareFirstRows(profile)
    const onHome = await doNothing(application, 'on the home')
    await application.openMainChat()
    return [firstRow, ...onHome, ...(await doNothing(application, 'in a chat, ready to write'))]
  } finally {
    await profile.end()
  }
}

/** With the companion who has the most: a bot, both connectors, the calendar and follow-ups. */
async function compareFirstRows(profile: LivedInProfile): Promise<Figure> {
  const { ada } = profile.companions
  const empty = new Application({ env: { BUILT_IN_SCRIPTS: '1' } })
  try {
    await empty.start()
    const { id } = await empty.page.evaluate(() => bridge.createAgent({ name: 'Ada', model: 'built-in/companion' }))
    const times = { full: [] as number[], empty: [] as number[] }
    for (let round = 0; round <= ROUNDS; round++) {
      const inEmpty = await askInWindow(empty, id, `main:${id}`, '!say Hello.')
      await sleep(300)
      const inFull = await askInWindow(profile.application, ada.id, ada.ownChat, '!say Hello.')
      await sleep(300)
      // The first message of a chat opens it.
      if (round === 0) continue
      times.empty.push(inEmpty.ms)
      times.full.push(inFull.ms)
    }
    return {
      what: 'from sending a message to its first row, with everything on',
      ms: median(times.full),
      reference: { what: 'in an empty profile', ms: median(times.empty) },
      goal: { ms: median(times.empty) + ADDED_MS },
    }
  } finally {
    await empty.end()
  }
}

/** Frames and time each get a minute of their own, since counting frames is work too. */
async function doNothing(application: Application, where: string): Promise<Figure[]> {
  const { page } = application
  async function spentIn(minute: () => Promise<unknown>): Promise<number> {
    const used = async () => (await processesOf(application)).reduce((sum, entry) => sum + processorMs(entry), 0)
    const before = await used()
    await minute()
    return (await used()) - before
  }
  await sleep(SETTLED_MS)
  let frames = 0
  let agings = 0
  const first = await spentIn(async () => {
    frames = await drawnFramesOf(page, async () => {
      agings = await agingsIn(page, MINUTE_MS)
    })
  })
  return [
    {
      what: `frames drawn in a minute of doing nothing, ${where}`,
      ms: frames,
      unit: 'frames',
      reference: { what: "for the chats' ages", ms: agings },
      goal: { ms: 0 },
    },
    {
      what: 'processor time of all processes in the next minute',
      ms: await spentIn(() => sleep(MINUTE_MS)),
      reference: { what: 'in the first, while frames were counted', ms: first },
      goal: { ms: MINUTE_MS / 100 },
    },
  ]
}

/** How often the ages beside the chats went on, from "2m" to "3m": the profile is new, and that has to be drawn. */
function agingsIn(page: Page, ms: number): Promise<number> {
  return page.evaluate(async ms => {
    let agings = 0
    const watch = new MutationObserver(changes => {
      if (changes.every(({ target }) => /^\d+m$/.test(target.textContent ?? ''))) agings += 1
    })
    watch.observe(document.body, { subtree: true, childList: true, characterData: true })
    await new Promise(resolve => setTimeout(resolve, ms))
    watch.disconnect()
    return agings
  }, ms)
}
