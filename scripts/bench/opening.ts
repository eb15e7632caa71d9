// How long a person waits for the window and for its end, in a profile with everything on: beside Chromium alone with a
// window of the same size.

import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'
import { type Application, debuggerAddress } from '../../e2e/fixture/application.ts'
import { LivedInProfile } from '../../e2e/fixture/lived-in-profile.ts'
import { processesOf, stillRuns } from '../../e2e/fixture/running-processes.ts'
import { endProcessTree } from '../../ground/programs/process-tree.ts'
import { findChromium } from '../../platform/electron/programs.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import type { Measure } from '../bench.ts'

const ROUNDS = 9
/** Looking earlier would slow down what is measured. */
const SETTLED_MS = 2000

export const measure: Measure = async () => {
  const profile = new LivedInProfile()
  const times = { bare: [] as number[], frame: [] as number[], words: [] as number[], quit: [] as number[] }
  try {
    await profile.make()
    await profile.application.quit()
    // The first start makes the bare window's profile; then they take turns, so that a busy moment meets both.
    await openBareWindow(profile.application.folder)
    for (let round = 0; round < ROUNDS; round++) {
      times.bare.push(await openBareWindow(profile.application.folder))
      const { frame, words } = await open(profile.application)
      times.frame.push(frame)
      times.words.push(words)
      await everythingRuns(profile)
      times.quit.push(await quit(profile.application))
    }
  } finally {
    await profile.end()
  }
  const reference = { what: 'a bare Chromium window', ms: median(times.bare) }
  return [
    {
      what: "the page's first frame after the start",
      ms: median(times.frame),
      reference,
      goal: { timesReference: 1.3 },
    },
    { what: "the home's first words", ms: median(times.words), reference, goal: { timesReference: 2 } },
    {
      what: 'quitting, until the last process has gone',
      ms: median(times.quit),
      reference: { what: 'its slowest round', ms: Math.max(...times.quit) },
      goal: { ms: 1000 },
    },
  ]
}

/** Milliseconds from the start of the program until the page had painted, as the page itself noted it. */
async function open(application: Application): Promise<{ frame: number; words: number }> {
  const began = Date.now()
  await application.startUnwatched()
  await sleep(SETTLED_MS)
  await application.attach()
  const { page } = application
  return { frame: (await firstNoted(page, 'paint')) - began, words: (await firstNoted(page, 'element')) - began }
}

async function openBareWindow(folder: string): Promise<number> {
  const switches = [
    '--app=data:text/html,<title>Bare</title><p>Bare',
    '--window-size=1200,800',
    '--headless=new',
    '--no-first-run',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    `--user-data-dir=${join(folder, 'bare')}`,
    '--remote-debugging-port=0',
  ]
  const began = Date.now()
  // In a session of its own like the application's Chromium: a busy Linux shares out its time by sessions.
  const child = spawn(findChromium()!, switches, {
    env: { ...process.env, HOME: folder },
    stdio: ['ignore', 'ignore', 'pipe'],
    detached: true,
  })
  try {
    const address = await debuggerAddress(child)
    await sleep(SETTLED_MS)
    const browser = await chromium.connectOverCDP(address, { noDefaults: true })
    const page = browser.contexts()[0]!.pages()[0]!
    // On a busy computer the window may still be on its way to the page.
    await page.getByText('Bare').waitFor()
    const painted = await firstNoted(page, 'paint')
    await browser.close()
    return painted - began
  } finally {
    await endProcessTree(child)
  }
}

/** When the page's first frame was on screen, or the element that it has timed: the home's heading. */
function firstNoted(page: Page, type: 'paint' | 'element'): Promise<number> {
  return page.evaluate(
    type =>
      new Promise<number>((resolve, reject) => {
        const observer = new PerformanceObserver(noted =>
          resolve(performance.timeOrigin + noted.getEntries()[0]!.startTime),
        )
        observer.observe({ type, buffered: true })
        setTimeout(() => reject(new Error(`The page has noted no ${type}.`)), 30_000)
      }),
    type,
  )
}

/** The gateway starts by itself; a connector's program with the first message that may use it. */
export async function everythingRuns(profile: LivedInProfile): Promise<void> {
  const { id, ownChat } = profile.companions.ada
  await profile.say(id, ownChat, 'Good morning')
  await eventually(async () => {
    const { state } = await profile.ask.getChannelServiceStatus()
    if (state !== 'running') throw new Error(`The channel service is ${state}.`)
  })
}

async function quit(application: Application): Promise<number> {
  const processes = await processesOf(application)
  const began = performance.now()
  const gone = async () => {
    while (processes.some(stillRuns) && performance.now() - began < 30_000) await sleep(10)
    return performance.now() - began
  }
  const [ms] = await Promise.all([gone(), application.quit()])
  return ms
}

export const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
