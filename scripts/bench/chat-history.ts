// How long the newest page of a chat takes to reach the window when it is opened for the first time, in a long chat
// beside a short one.
import { Application } from '../../e2e/fixture/application.ts'
import { plantChat, plantCompanion } from '../../e2e/fixture/planted-chat.ts'
import type { Measure } from '../bench.ts'
import { median } from './opening.ts'

/**
 * Nine pairs of chats are planted before the application starts, and each chat is opened a single
 * time, so no time comes from a chat that was loaded before. The medians of the long and the short
 * ones are compared, and the same 100 rows are asked of both.
 */
const LONG = 50_000
const SHORT = 500
const PAGE = 100
const CHATS = 9

export const measure: Measure = async () => {
  const application = new Application()
  const store = plantCompanion(application)
  const pairs = Array.from({ length: CHATS }, (_, number) => ({
    long: plantChat(store, `long-${number}`, LONG),
    short: plantChat(store, `short-${number}`, SHORT),
  }))
  try {
    await application.start()
    // One call goes over the bridge before any is timed, so that the first chat doesn't pay for
    // what happens only once.
    await application.page.evaluate(() => bridge.listAgents())
    const times = { long: [] as number[], short: [] as number[] }
    for (const pair of pairs) {
      // Short and long take turns, so a slow stretch of the computer falls on both.
      for (const length of ['short', 'long'] as const) times[length].push(await openChat(application, pair[length]))
    }
    return [
      {
        what: `the first page of a chat of ${LONG.toLocaleString('en')} messages`,
        ms: median(times.long),
        reference: { what: `of a chat of ${SHORT}`, ms: median(times.short) },
        goal: { timesReference: 1.5 },
      },
    ]
  } finally {
    await application.end()
  }
}

async function openChat({ page }: Application, chatId: string): Promise<number> {
  // The clock runs in the window and only two numbers come back, so handing the rows on to this
  // script costs nothing in the result.
  const { ms, rows } = await page.evaluate(
    async ([chatId, limit]) => {
      const began = performance.now()
      const { rows } = await bridge.loadHistory(chatId, limit)
      return { ms: performance.now() - began, rows: rows.length }
    },
    [chatId, PAGE] as const,
  )
  // A page with fewer rows would be quicker for the wrong reason.
  if (rows !== PAGE) throw new Error(`The page of ${chatId} has ${rows} rows.`)
  return ms
}
