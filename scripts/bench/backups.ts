// What a backup costs: in time beside only reading the chat, for the page that asks meanwhile, and in memory.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createAgentClient } from '#letta-client'
import { Application } from '../../e2e/fixture/application.ts'
import { plantChat, plantCompanion, plantMemory } from '../../e2e/fixture/planted-chat.ts'
import type { Figure, Measure } from '../bench.ts'
import { median } from './opening.ts'
import { startRuntime } from './runtime.ts'

const AGENT = 'agent-local-planted'
const LONG = 50_000
const ROUNDS = 3

/**
 * Each round needs this order. A new folder makes the first backup a full one, and planting the
 * chat again with ten messages more leaves exactly those ten for the second.
 */
export const measure: Measure = async () => {
  const reading: number[] = []
  const full: Backup[] = []
  const incremental: Backup[] = []
  await withCompanion(async (application, store) => {
    for (let round = 0; round < ROUNDS; round++) {
      reading.push(await onlyRead())
      await chooseNewFolder(application)
      await plantLong(application, store, LONG)
      full.push(await backUp(application, LONG))
      await plantLong(application, store, LONG + 10)
      incremental.push(await backUp(application, 10))
    }
  })
  const timeOf = (backups: Backup[]) => median(backups.map(({ ms }) => ms))
  // For the slowest request the worse of a round's two backups counts: 30 ms in the full one and
  // 42 ms in the incremental one give 42, and the median of the rounds is shown.
  return [
    {
      what: `a full backup of ${LONG.toLocaleString('en')} messages`,
      ms: timeOf(full),
      reference: { what: 'only reading them in pages', ms: median(reading) },
      goal: { timesReference: 3 },
    },
    {
      what: 'an incremental backup after ten more',
      ms: timeOf(incremental),
      reference: { what: 'the full one', ms: timeOf(full) },
      goal: { timesReference: 0.7 },
    },
    {
      what: 'the slowest request of the page during a backup',
      ms: median(full.map(({ slowest }, round) => Math.max(slowest, incremental[round]!.slowest))),
      reference: { what: 'a usual one then', ms: median(full.map(({ usual }) => usual)) },
      goal: { ms: 50 },
    },
    await memory(),
  ]
}

/** The runtime knows its chats by heart, and a backup reads none whose record lists no further message. */
async function plantLong(application: Application, store: string, messages: number): Promise<void> {
  // The runtime is stopped before the files change, so that the next one started reads the new
  // state.
  await application.disturbRuntime('SIGKILL')
  // The record has to list every message: three of them give ui-msg-0, ui-msg-1 and ui-msg-2.
  const in_context_message_ids = Array.from({ length: messages }, (_, index) => `ui-msg-${index}`)
  plantChat(store, 'long', messages, undefined, { in_context_message_ids })
}

/**
 * Plants the companion before the start, and ends the application even when the use of it fails.
 */
async function withCompanion<Result>(use: (application: Application, store: string) => Promise<Result>) {
  const application = new Application()
  const store = plantCompanion(application)
  plantMemory(store)
  try {
    await application.start()
    return await use(application, store)
  } finally {
    await application.end()
  }
}

async function chooseNewFolder({ controls, page, folder }: Application): Promise<void> {
  // The answer to the folder dialog is sent ahead, so that it is there when the page asks for a
  // folder.
  await controls.send({ command: 'answer', paths: [mkdtempSync(join(folder, 'backups-'))] })
  await page.evaluate(() => bridge.chooseBackupFolder())
}

type Backup = Awaited<ReturnType<typeof backUp>>

/** On a runtime that has just started, and so finds what was planted. The page asks something every few milliseconds. */
async function backUp({ page }: Application, newMessages: number, before = () => {}) {
  // Reconnecting and listing come before the clock starts, so the start of the runtime isn't
  // counted as part of the backup.
  await page.evaluate(async agentId => {
    await bridge.reconnect()
    await bridge.listConversations(agentId)
  }, AGENT)
  // The last moment before the backup, with the runtime already up; `memory` takes its starting
  // value here.
  before()
  const { backup, ms, waits } = await page.evaluate(async agentId => {
    const began = performance.now()
    const waits: number[] = []
    // 0 also means that the backup is still running. `finally` sets it after a failure too, so the
    // loop ends either way and `await running` passes the error on.
    let ms = 0
    const running = bridge.backUpNow(agentId).finally(() => (ms = performance.now() - began))
    while (ms === 0) {
      const asked = performance.now()
      await bridge.getAppVersion()
      waits.push(performance.now() - asked)
      await new Promise(resolve => setTimeout(resolve, 10))
    }
    return { backup: await running, ms, waits }
  }, AGENT)
  // A backup that left something out would look fast. The count has to be exact, and an omission
  // that begins with "native-state" or contains "be read" fails the run, while other omissions are
  // let through.
  if (
    backup.counts.newMessages !== newMessages ||
    backup.omissions.some(({ text }) => /^native-state|be read/.test(text))
  ) {
    throw new Error(`The backup isn't whole: ${JSON.stringify(backup)}`)
  }
  return { ms, slowest: Math.max(...waits), usual: median(waits) }
}

/**
 * Reads the same chat from a runtime of its own without the application, as the reference for a
 * full backup. Retrieving the chat first keeps its opening out of the time.
 */
async function onlyRead(): Promise<number> {
  const userData = mkdtempSync(join(tmpdir(), 'bench-'))
  const chat = plantChat(plantCompanion({ userData }), 'long', LONG)
  const runtime = await startRuntime(join(userData, 'sandbox-home'))
  const client = createAgentClient({ backend: 'remote', url: runtime.url, authToken: runtime.authToken })
  await client.conversations.retrieve(chat)
  const began = performance.now()
  // Pages of 100 make 500 requests for 50,000 messages, each starting after the last id of the one
  // before. Should the chat run out early, the empty page has no last message and the run fails
  // instead of looping on.
  for (let read = 0, after: string | undefined; read < LONG; ) {
    const { messages } = await client.conversations.listMessages(chat, {
      limit: 100,
      order: 'asc',
      ...(after && { after }),
    })
    read += messages.length
    after = messages.at(-1)!.id
  }
  const ms = performance.now() - began
  await client.close()
  await runtime.end()
  rmSync(userData, { recursive: true, force: true })
  return ms
}

/**
 * Compares how far memory rises for ten chats and for one, each in a fresh application. At most
 * twice the rise for ten times the messages shows that a backup doesn't hold all chats at once. It
 * reads `/proc`, so it needs Linux.
 */
async function memory(): Promise<Figure> {
  const riseWith = (chats: number) =>
    withCompanion(async (application, store) => {
      for (let chat = 0; chat < chats; chat++) {
        plantChat(
          store,
          `chat-${chat}`,
          20_000,
          index => `Message ${index} of chat ${chat}: a few words about the garden.`,
        )
      }
      await chooseNewFolder(application)
      const status = `/proc/${application.process.pid}`
      // The highest resident memory so far, which the system gives in kB: 204,800 becomes 200 MB.
      const peak = () => Number(/^VmHWM:\s*(\d+)/m.exec(readFileSync(`${status}/status`, 'utf8'))![1]) / 1024
      let before = 0
      // The peak is reset and read just before the backup, so what the application needed to start
      // isn't counted. From 180 MB before to 230 MB after is a rise of 50.
      await backUp(application, chats * 20_000, () => {
        // Has the system forget the peak so far.
        writeFileSync(`${status}/clear_refs`, '5')
        before = peak()
      })
      return peak() - before
    })
  return {
    what: "the rise of the main process's memory in a backup of ten chats of 20,000 messages",
    ms: await riseWith(10),
    unit: 'MB',
    reference: { what: 'of one such chat', ms: await riseWith(1) },
    goal: { timesReference: 2 },
  }
}
