// A soak from the making of its profile to the findings.

import { cpSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { LivedInProfile } from '../../e2e/fixture/lived-in-profile.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import {
  backUpDuringReply,
  marksInMemory,
  marksSent,
  restoreElsewhere,
  rowsOf,
  searchForSecrets,
  settle,
} from './aftermath.ts'
import { Disk } from './disk.ts'
import { greatChanges } from './great-changes.ts'
import { backUp, checkLastSetting, EVERY_MINUTE, habits } from './habits.ts'
import { firstLine, Household } from './household.ts'
import { Ledger, marksIn } from './ledger.ts'
import { endApplication, Mishaps } from './mishaps.ts'
import { answerForResting, visitChat } from './person.ts'
import { type Account, startAccount } from './sign-in.ts'
import type { Findings } from './verdict.ts'

/**
 * What one run is given: soak hands the seed to the household, while live turns the two times into
 * the length of the run and the pace of the kills.
 */
export interface Plan {
  /** For the ledger, the disk, and afterwards the log. */
  folder: string
  minutes: number
  seed: number
  /** Seconds. */
  killEvery: number
}

/**
 * Upper limit for the second time given to fillDisk, which is a fifth of the run until that
 * exceeds 45 seconds: a run of 2 minutes gives 24,000 ms, and from 3.75 minutes on it stays at
 * 45,000 ms.
 */
const FULL_MS = 45_000

/**
 * Sets the stage, lets the household live, then looks back. The order of the setup matters: the
 * account must listen before the profile takes its addresses from `account.env`, and TMPDIR must
 * point to the disk before the profile is constructed.
 */
export async function soak(plan: Plan): Promise<Findings> {
  const account = await startAccount()
  const disk = new Disk(join(plan.folder, 'disk'))
  if (disk.refusal !== null) console.log(`No disk could be mounted, so none will fill: ${disk.refusal}`)
  // The profile, its backups and the application's temporary files all lie on that disk.
  process.env.TMPDIR = disk.folder
  const profile = new LivedInProfile(account.env)
  const household = new Household(profile, new Ledger(join(plan.folder, 'ledger.jsonl')), plan.seed)

  // The logs are copied out before the profile ends and the disk is removed last, because the
  // profile's folder lies on it. After this, only what stands in `plan.folder` outside the disk is
  // left to read.
  async function tidyUp(): Promise<void> {
    household.end()
    cpSync(join(profile.application.userData, 'logs'), plan.folder, { recursive: true })
    await profile.end()
    await account.close()
    disk.remove()
  }
  // An interrupted run gives no findings, but it still tidies up. Because of `finally`, the
  // process ends with 130 even when the tidying fails.
  for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => tidyUp().finally(() => process.exit(130)))

  try {
    await profile.make()
    await live(household, account, disk, plan)
    // The `await` is needed: with a bare `return`, the `finally` block would end the profile and
    // remove the disk while lookBack is still reading from them.
    return await lookBack(household, disk, account.tokens, plan)
  } finally {
    await tidyUp()
  }
}

/**
 * Prepares two companions for the run, then starts everything that happens during it side by side.
 * It resolves once each of those activities has come to its end, so lookBack doesn't begin while
 * one of them is still at work.
 */
async function live(household: Household, account: Account, disk: Disk, { minutes, killEvery }: Plan): Promise<void> {
  const { ask, companions } = household.profile
  const everyMinute = { name: 'Clock', cron: '* * * * *', recurring: true, prompt: EVERY_MINUTE }
  // The prompt has to stay exactly EVERY_MINUTE, since lookBack recognises these messages by
  // comparing their whole text with it.
  await eventually(() => ask.addSchedule({ ...everyMinute, agentId: companions.rowan.id }))
  // So that a chat is summarised in a short soak too.
  await ask.updateAgent(companions.wren.id, { contextWindowLimit: 22_000 })
  await household.watchWindow()
  const ms = minutes * 60_000
  const mishaps = new Mishaps(household, disk)
  // The first entry is the clock: after `ms` it ends the household. If an entry rejects, live
  // rejects at once without waiting for the others, and soak goes straight to tidyUp without
  // findings. For a run of 10 minutes, fillDisk gets a first time between 180,000 and 360,000 ms
  // and a second of 45,000 ms.
  await Promise.all([
    household.pause(ms).then(household.end),
    beAtTheWindow(household),
    ...habits(household),
    ...greatChanges(household, account),
    mishaps.keepKilling(killEvery),
    mishaps.fillDisk(household.chance('disk').between(0.3, 0.6) * ms, Math.min(FULL_MS, ms / 5)),
  ])
}

/** As long as a copy is being made, questions are answered, also when the time is up. */
async function beAtTheWindow(household: Household): Promise<void> {
  await household.keepDoing('person', 1, chance => visitChat(household, chance))
  // A failed attempt is dropped and made again a second later, so a window that is briefly
  // unusable doesn't end the loop. Only `resting` becoming empty does.
  while (household.resting) {
    await answerForResting(household).catch(() => {})
    await wait(1000)
  }
}

/**
 * Gathers the evidence in an order that matters: let things settle, make and restore backups,
 * restart, read chats and memories, quit, and only then search the files.
 */
async function lookBack(household: Household, disk: Disk, signIn: string[], { folder }: Plan): Promise<Findings> {
  const { profile, ledger } = household
  const { application, ask, servers, recoveryCode } = profile
  const ids = Object.values(profile.companions).map(({ id }) => id)
  console.log('Looking at what is left …')
  ledger.write('over')
  await settle(household)
  await backUpDuringReply(household)
  // The backups that were made amid the trouble, before a calm one follows them.
  const backups = [...ledger.backups]
  const restored = await restoreElsewhere(household)
  // One companion after the other. A failure becomes a fault in the ledger instead of an
  // exception, so the next companion is still tried and the findings are still returned.
  for (const id of ids) {
    await backUp(household, id).catch(failure => ledger.fault(`No backup can be made any more: ${firstLine(failure)}`))
  }

  // Read by a new start, so that nothing counts that only a process had in mind.
  const quit = async () => {
    // Comes first, while the application still runs.
    await household.collectNotifications()
    const { allGone } = await endApplication(household, async () => {
      // A rejected quit is turned into the first line of its message. That is not 0 either, so
      // it's recorded as a fault just like a bad exit status.
      const status = await application.quit().catch(firstLine)
      if (status !== 0) ledger.fault(`The quit ended with ${status}.`)
    })
    await allGone
  }
  await quit()
  await application.start()
  const found = await Promise.all(
    ids.map(async id => ({ rows: await rowsOf(application, id), inMemory: await marksInMemory(ask, id) })),
  )
  const rows = found.flatMap(({ rows }) => rows)
  // Needs the running application, so it stands before the second quit.
  await checkLastSetting(household)
  await quit()
  // No check judges this count; it appears only in the list of counts at the end of the report.
  for (const { kind } of rows) if (kind === 'compaction') ledger.count('summarised chats')
  writeFileSync(join(folder, 'rows.json'), JSON.stringify(rows, null, 1))

  // The keys name a secret in the report, the values are what is searched for. The recovery code
  // is looked for with and without its hyphens, and each noted token gets a key of its own, such
  // as `signInToken0`.
  const secrets = {
    ...servers.secrets,
    recoveryCode,
    bareRecoveryCode: recoveryCode.replaceAll('-', ''),
    ...Object.fromEntries(signIn.map((token, index) => [`signInToken${index}`, token])),
  }
  // Lists keep their repetitions, because checksOf finds duplicates by counting. Titles that start
  // with "Missed" are left out, so a mark in one doesn't count as an arrival. Dates are cut to 16
  // characters, which drops the seconds from an ISO date: two messages of the clock within one
  // minute become equal strings and show up as a duplicate.
  return {
    entries: [...ledger.entries.values()],
    counts: ledger.counts,
    faults: ledger.faults,
    diskRefusal: disk.refusal,
    inChats: marksSent(rows),
    inMemory: found.flatMap(({ inMemory }) => inMemory),
    sentByBots: [...servers.telegram.sent, ...servers.discord.sent].flatMap(({ text }) => marksIn(text)),
    notified: ledger.notified.filter(title => !title.startsWith('Missed')).flatMap(marksIn),
    minutes: rows.flatMap(row => (row.kind === 'user' && row.text === EVERY_MINUTE ? row.date!.slice(0, 16) : [])),
    backups,
    restored,
    search: searchForSecrets(disk.folder, secrets),
  }
}
