// The kills, the full disk, and the person who starts the application again.

import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { listProcesses } from '../../ground/programs/process-tree.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import type { Disk } from './disk.ts'
import { type Chance, firstLine, type Household } from './household.ts'

const VICTIMS = ['application', 'runtime', 'gateway'] as const
type Victim = (typeof VICTIMS)[number]

/** The application looks for check-ins a minute after its start: now and then it must live longer than that. */
const LONG_LIFE_MS = 70_000
/** The window keeps what is written a little later. */
const LAST_MOMENT_MS = 3000
/** So long after a full disk it has kept everything again. */
const ROOM_AGAIN_MS = 8000

/** Whatever names the folder in its command line or has it in its environment, as every descendant does. */
async function processesOf(folder: string) {
  const all = await listProcesses()
  const environments = await Promise.all(all.map(({ pid }) => readFile(`/proc/${pid}/environ`, 'utf8').catch(() => '')))
  return all.filter(({ command }, index) => command.includes(folder) || environments[index]!.includes(folder))
}

/** Ends the application in the given way; what it had started must then end by itself. */
export async function endApplication({ profile, ledger }: Household, end: () => Promise<unknown>) {
  const { folder } = profile.application
  const before = await processesOf(folder)
  await end()
  const owned = new Map([...before, ...(await processesOf(folder))].map(({ pid, command }) => [pid, command]))
  for (const pid of owned.keys()) ledger.count('processes watched', { pid })
  const allGone = eventually(async () => {
    const left = (await processesOf(folder)).filter(({ pid }) => owned.has(pid))
    if (left.length > 0) throw new Error(left.map(({ command }) => command.slice(0, 200)).join('; '))
  }).catch(failure => ledger.fault(`Left running: ${firstLine(failure)}`))
  return { allGone }
}

export class Mishaps {
  readonly #household: Household
  readonly #disk: Disk
  readonly #watches: Promise<void>[] = []
  #isFull = false
  #fullSince = 0
  #lastFullAt = 0
  #sparedUntil = 0
  #starts = 0

  constructor(household: Household, disk: Disk) {
    this.#household = household
    this.#disk = disk
  }

  /** Until the time is up; the application runs when it completes. */
  async keepKilling(seconds: number): Promise<void> {
    const household = this.#household
    const chance = household.chance('kills')
    let round: Victim[] = []
    this.#sparedUntil = Date.now() + LONG_LIFE_MS
    for (
      await this.#liveFor(seconds * 1000);
      !household.isOver;
      await this.#liveFor(chance.between(300, 1700) * seconds)
    ) {
      if (round.length === 0) round = [...VICTIMS]
      const open = round.filter(victim => victim !== 'application' || Date.now() > this.#sparedUntil)
      const victim = chance.oneOf(open.length > 0 ? open : (['runtime', 'gateway'] as const))
      await this.#aim(chance)
      if (await this.#kill(victim)) round = round.filter(other => other !== victim)
    }
    await Promise.all(this.#watches)
  }

  /** Whatever is freed meanwhile is taken again. */
  async fillDisk(afterMs: number, forMs: number): Promise<void> {
    const household = this.#household
    await household.pause(afterMs)
    if (household.isOver || this.#disk.refusal !== null) return
    this.#isFull = true
    this.#fullSince = Date.now()
    household.diskWasFull = true
    household.ledger.count('full disks')
    for (const until = Date.now() + forMs; Date.now() < until && !household.isOver; await wait(100)) {
      this.#disk.fill()
      this.#lastFullAt = Date.now()
    }
    this.#disk.makeRoom()
    this.#isFull = false
    household.ledger.write('room on the disk')
  }

  /** A moment picked blindly mostly meets an application that has nothing to do. */
  async #aim(chance: Chance): Promise<void> {
    if (chance.oneOf([true, false, false])) return
    await once(this.#household.activity, 'work', { signal: AbortSignal.timeout(10_000) }).catch(() => {})
    await wait(chance.between(0, 1) ** 2 * 500)
  }

  /** Gives whether there was one to kill. */
  async #kill(victim: Victim): Promise<boolean> {
    const { profile, ledger } = this.#household
    const { application } = profile
    if (victim === 'application') {
      await this.#restart(() => ledger.count('kills of the application'))
      return true
    }
    const found = (await listProcesses()).find(
      ({ parent, command }) =>
        parent === application.process.pid && command.includes(victim === 'gateway' ? 'channel-gateway' : '--listen'),
    )
    try {
      if (!found || !process.kill(found.pid, 'SIGKILL')) return false
    } catch {
      return false
    }
    ledger.count(`kills of the ${victim}`)
    return true
  }

  /** Meanwhile the application must not end by itself. A window that crashed comes back as a new page. */
  async #liveFor(ms: number): Promise<void> {
    const household = this.#household
    const { application } = household.profile
    for (const until = Date.now() + ms; Date.now() < until && !household.isOver; await household.pause(500)) {
      const answers = await application.page.evaluate(() => true).catch(() => false)
      if (answers) continue
      const what = `The ${this.#hasEnded() ? 'application ended' : 'window crashed'} by itself`
      // Without room the browser under the window may give up.
      if (this.#isFull) household.ledger.count(`${what} on the full disk`)
      else household.ledger.fault(`${what}.`)
      await this.#restart()
    }
  }

  #hasEnded(): boolean {
    const { exitCode, signalCode } = this.#household.profile.application.process
    return exitCode !== null || signalCode !== null
  }

  /** At once, while what the last one started may still be ending. */
  async #restart(onKill = () => {}): Promise<void> {
    const household = this.#household
    const { profile, ledger } = household
    const { application } = profile
    const killedAt = Date.now()
    const { allGone } = await endApplication(household, async () => {
      await household.collectNotifications().catch(() => {})
      household.isOpen = false
      onKill()
      if (!this.#hasEnded()) await application.kill()
    })
    this.#watches.push(allGone)
    ledger.excuse('written in the last moment before a kill', ledger.madeBetween(killedAt - LAST_MOMENT_MS, Date.now()))
    if (killedAt - this.#lastFullAt < ROOM_AGAIN_MS)
      ledger.excuse('written on a full disk before a kill', ledger.madeBetween(this.#fullSince, Date.now()))
    for (;;) {
      const wasFull = this.#isFull
      try {
        await application.start()
        await household.watchWindow()
        break
      } catch (failure) {
        if (!wasFull && !this.#isFull) throw failure
        ledger.count('starts that failed on the full disk', { failure: String(failure) })
        if (!this.#hasEnded()) await application.kill()
        while (this.#isFull) await wait(200)
      }
    }
    household.isOpen = true
    ledger.write('open again')
    if (++this.#starts % 2 === 0) this.#sparedUntil = Date.now() + LONG_LIFE_MS
  }
}
