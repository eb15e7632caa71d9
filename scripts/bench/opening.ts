// How long a person waits for the window, beside Chromium alone with a window of the same size.
import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import { endProcessTree } from '../../main/system/programs/process-tree.ts'
import { findChromium } from '../../platform/electron/programs.ts'
import type { Measure } from '../bench.ts'
import { withoutElectron } from '../steps.ts'

const ROUNDS = 9
const SETTLED_MS = 700

export const measure: Measure = async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const bare = [
    '--app=data:text/html,<title>Bare</title><p>Bare',
    '--window-size=1200,800',
    '--headless=new',
    '--no-first-run',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ]
  const starts = {
    ours: () => spawnWith(process.execPath, [...withoutElectron, `--user-data-dir=${join(folder, 'ours')}`], folder),
    bare: () => spawnWith(findChromium()!, [...bare, `--user-data-dir=${join(folder, 'bare')}`], folder),
  }
  const times = { ours: [] as Painted[], bare: [] as Painted[] }
  try {
    // The first start makes the profiles; then they take turns, so that a busy moment meets both.
    for (let round = 0; round <= ROUNDS; round++) {
      for (const who of ['bare', 'ours'] as const) {
        const painted = await paintedAfter(starts[who])
        if (round > 0) times[who].push(painted)
      }
    }
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
  const of = (who: keyof typeof times, what: keyof Painted) => median(times[who].map(painted => painted[what]))
  return [
    {
      what: "the page's first frame after the start",
      ms: of('ours', 'frame'),
      reference: { what: 'a bare Chromium window', ms: of('bare', 'frame') },
      goal: { timesReference: 1.3 },
    },
    {
      what: 'its first words',
      ms: of('ours', 'words'),
      reference: { what: 'a bare Chromium window', ms: of('bare', 'words') },
    },
  ]
}

/** Milliseconds from the start of the program until the page had painted, as the page itself noted it. */
interface Painted {
  frame: number
  words: number
}

const spawnWith = (program: string, args: string[], folder: string) =>
  spawn(program, [...args, '--remote-debugging-port=0'], {
    env: { ...process.env, HOME: folder, ELECTRON_STANDIN_CONTROL: join(folder, 'control.sock') },
    stdio: ['ignore', 'ignore', 'pipe'],
  })

async function paintedAfter(start: () => ChildProcess): Promise<Painted> {
  const began = Date.now()
  const child = start()
  try {
    let address = ''
    for await (const line of createInterface(child.stderr!)) {
      address = /^DevTools listening on (ws:\S+)/.exec(line)?.[1] ?? ''
      if (address) break
    }
    if (!address) throw new Error(`${child.spawnfile} ended before its window stood.`)
    // Looking earlier would slow down what is measured.
    await sleep(SETTLED_MS)
    const browser = await chromium.connectOverCDP(address, { noDefaults: true })
    const page = browser.contexts()[0]!.pages()[0]!
    // On a busy computer the window may still be on its way to the page.
    await page.waitForFunction(() => performance.getEntriesByType('paint').length >= 2)
    const painted = await page.evaluate(async () => {
      const noted = () => performance.getEntriesByType('paint')
      while (noted().length < 2) await new Promise(requestAnimationFrame)
      return noted().map(({ startTime }) => performance.timeOrigin + startTime)
    })
    await browser.close()
    return { frame: painted[0]! - began, words: painted[1]! - began }
  } finally {
    await endProcessTree(child)
  }
}

export const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
