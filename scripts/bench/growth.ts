// What years of use cost a person: the same profile in three sizes, each figure of the whole one beside that of a tenth.
// Everything is planted as the application itself keeps it.
import { spawnSync } from 'node:child_process'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Application } from '../../e2e/fixture/application.ts'
import { AGENT, plantChat, plantCompanion, plantMainChat } from '../../e2e/fixture/planted-chat.ts'
import { manyNotes, plantMemory } from '../../e2e/fixture/planted-memory.ts'
import { BackupStore } from '../../main/backup/store/backup-store.ts'
import type { Figure, Measure } from '../bench.ts'
import { askInWindow } from './answer.ts'
import { median } from './opening.ts'

const WHOLE = {
  companions: 10,
  chats: 2000,
  mainChat: 200_000,
  notes: 5000,
  commits: 20_000,
  events: 3000,
  backups: 400,
}
const SHARES = { 'a hundredth': 0.01, 'a tenth': 0.1, 'the whole': 1 }
const DAY_MS = 86_400_000
const ROUNDS = 5

type Size = typeof WHOLE
type Times = Record<keyof typeof WAITS, number>

/** Nobody should wait more than twice as long in the whole profile as in a tenth of it; the rest may grow a little. */
const WAITS = {
  words: { what: "the home's first words after the start", times: 2 },
  list: { what: 'the list of chats', times: 2 },
  answer: { what: 'from sending a message to its first row', times: 2 },
  tab: { what: 'what the tab of the backups reads before it shows', times: 2 },
  request: { what: 'the slowest request of the page during a backup', times: 2 },
  backup: { what: 'a backup with one new message', times: 10 },
}

export const measure: Measure = async () => {
  const measured: Partial<Record<keyof typeof SHARES, Times>> = {}
  for (const [name, share] of Object.entries(SHARES)) {
    const size = Object.fromEntries(
      Object.entries(WHOLE).map(([what, count]) => [what, Math.max(1, count * share)]),
    ) as Size
    const times = await measuredAt(size)
    measured[name as keyof typeof SHARES] = times
    console.log(
      `${name}: ${JSON.stringify(Object.fromEntries(Object.entries(times).map(([k, v]) => [k, Math.round(v)])))}`,
    )
  }
  return Object.entries(WAITS).map(([key, { what, times }]): Figure => {
    const of = (share: keyof typeof SHARES) => measured[share]![key as keyof Times]
    return {
      what,
      ms: of('the whole'),
      reference: { what: 'in a tenth of the profile', ms: of('a tenth') },
      goal: { timesReference: times },
    }
  })
}

async function measuredAt(size: Size): Promise<Times> {
  const application = new Application()
  try {
    plantLife(application, size)
    await application.start()
    const { page } = application
    await page.getByRole('heading', { name: 'Wren' }).waitFor()
    await plantBackups(application, size)
    await application.quit()

    const began = Date.now()
    await application.startUnwatched()
    await application.attach()
    await application.page
      .getByText(`Message ${size.mainChat - 1}:`)
      .first()
      .waitFor()
    const words = Date.now() - began
    const list = await application.page.evaluate(async agentId => {
      const began = performance.now()
      await bridge.listConversations(agentId)
      return performance.now() - began
    }, AGENT)
    const tab = await application.page.evaluate(async agentId => {
      const began = performance.now()
      await Promise.all([bridge.getBackupSettings(), bridge.listBackupCompanions(), bridge.listBackups(agentId)])
      return performance.now() - began
    }, AGENT)
    const answers: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      answers.push((await askInWindow(application, AGENT, `main:${AGENT}`, '!say Hello.')).ms)
    }
    const { ms, slowest } = await backUp(application)
    return { words, list, tab, answer: median(answers), request: slowest, backup: ms }
  } finally {
    await application.end()
  }
}

function plantLife(application: Application, size: Size): void {
  const store = plantCompanion(application)
  for (let other = 1; other < size.companions; other++) {
    plantCompanion(application, `Companion ${other}`, `agent-local-${other}`)
  }
  plantMainChat(store, AGENT, size.mainChat)
  for (let chat = 1; chat < size.chats; chat++) plantChat(store, crypto.randomUUID(), 10)
  const memory = plantMemory(store)
  memory.commit('Take notes', manyNotes(size.notes, { links: size.notes, bytes: 500 }))
  plantCommits(memory.folder, size.commits)
  const events = Array.from({ length: size.events }, (_, index) => {
    const start = new Date(Date.now() + (index - size.events / 2) * (DAY_MS / 2)).toISOString()
    return { id: crypto.randomUUID(), title: `Tea ${index}`, start, end: start, allDay: false }
  })
  const calendar = { version: 1, events, subscriptions: [], delivered: {}, agentAccess: [] }
  writeFileSync(join(application.userData, 'calendar.json'), JSON.stringify(calendar))
  writeFileSync(join(application.userData, 'settings.json'), JSON.stringify({ agentIds: { local: AGENT } }))
}

/** One after another they would take minutes. */
function plantCommits(cwd: string, count: number): void {
  const began = Date.parse('2025-02-01T00:00:00Z') / 1000
  const data = (text: string) => `data ${Buffer.byteLength(text)}\n${text}\n`
  const commits = Array.from(
    { length: count },
    (_, index) =>
      `commit refs/heads/main\ncommitter Wren <wren@localhost> ${began + index * 60} +0000\n${data(`Note ${index}`)}${
        index === 0 ? 'from refs/heads/main^0\n' : ''
      }M 100644 inline counter.md\n${data(`Counted to ${index}.`)}`,
  )
  const git = (args: string[], input = '') => {
    const { status, stderr } = spawnSync('git', args, { cwd, input, maxBuffer: 2 ** 30 })
    if (status !== 0) throw new Error(`git ${args[0]}: ${stderr}`)
  }
  git(['fast-import', '--quiet', '--force'], commits.join(''))
  git(['reset', '-q', '--hard'])
}

/** The first is made by the application; the earlier ones hold the same under other days. */
async function plantBackups(application: Application, { backups }: Size): Promise<void> {
  const { controls, page, folder } = application
  const root = mkdtempSync(join(folder, 'backups-'))
  await controls.send({ command: 'answer', paths: [root] })
  const code = await page.evaluate(async () => {
    const chosen = await bridge.chooseBackupFolder()
    await bridge.updateBackupSettings({ keepDays: 3650, daily: false })
    return chosen!.recoveryCode!
  })
  const { id } = await page.evaluate(agentId => bridge.backUpNow(agentId), AGENT)
  const { store } = BackupStore.openWithRecoveryCode(root, code)
  const { entries, authenticatedHeader, ...header } = store.readSnapshot(AGENT, id)
  for (let day = 1; day < backups; day++) {
    await store.writeSnapshot({ ...header, at: new Date(Date.now() - day * DAY_MS).toISOString() }, entries)
  }
  // The next one counts what was planted, which happens once in a profile's life.
  await page.evaluate(agentId => bridge.backUpNow(agentId), AGENT)
}

/** The page asks something every few milliseconds. */
const backUp = ({ page }: Application) =>
  page.evaluate(async agentId => {
    // What the page still draws of the answers isn't the backup's doing.
    await new Promise(resolve => setTimeout(resolve, 5000))
    const began = performance.now()
    let ms = 0
    let slowest = 0
    const running = bridge.backUpNow(agentId).finally(() => (ms = performance.now() - began))
    while (ms === 0) {
      const asked = performance.now()
      await bridge.getAppVersion()
      slowest = Math.max(slowest, performance.now() - asked)
      await new Promise(resolve => setTimeout(resolve, 10))
    }
    await running
    return { ms, slowest }
  }, AGENT)
