// What follow-ups cost a message on its way, and a chat that is opened.
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as wait } from 'node:timers/promises'
import { DEFAULT_FOLLOWUP_POLICY } from '../../bridge/records/followups.ts'
import { Application } from '../../e2e/fixture/application.ts'
import { AGENT, plantChat, plantCompanion } from '../../e2e/fixture/planted-chat.ts'
import { scopeKey } from '../../main/intentions/store/keys.ts'
import { jsonDigest } from '../../main/system/sha256.ts'
import type { Figure, Measure } from '../bench.ts'
import { askInWindow } from './answer.ts'
import { median } from './opening.ts'

/**
 * All chats are planted before the application starts. Sending is measured first, in two chats
 * that differ in whether follow-ups are enabled, with messages that name a plan. Then come the
 * openings, in pairs of equally long chats, one of which has check-ins written straight into the
 * application's database. Both parts check afterwards that follow-ups really were at work, since a
 * time without them would prove nothing.
 */
const ROUNDS = 25
const ADDED_MS = 25
const CHECK_INS = 1000
const PAGE = 100
/** The check of one message ends before the next is sent, as it does for a person. */
const BETWEEN_MS = 300

export const measure: Measure = async () => {
  const application = new Application({ env: { BUILT_IN_SCRIPTS: '1' } })
  const store = plantCompanion(application)
  const sending = { on: plantChat(store, 'on', 2), off: plantChat(store, 'off', 2) }
  // Every second message is one to the companion, so 1,000 check-ins need 2,000 messages. Each
  // round has a pair of its own, because a chat can be opened for the first time only once.
  const pairs = Array.from({ length: ROUNDS }, (_, number) => ({
    many: plantChat(store, `many-${number}`, 2 * CHECK_INS),
    none: plantChat(store, `none-${number}`, 2 * CHECK_INS),
  }))
  try {
    await application.start()
    await application.page.evaluate(agentId => bridge.listConversations(agentId), AGENT)
    return [await sendings(application, sending), await openings(application, pairs)]
  } finally {
    await application.end()
  }
}

async function sendings(application: Application, chats: { on: string; off: string }): Promise<Figure> {
  const { page } = application
  const policy = { ...DEFAULT_FOLLOWUP_POLICY, enabled: true, semanticModel: 'built-in/companion' }
  // The policy is saved for one of the two chats. The other is left as it was planted.
  await page.evaluate(asked => bridge.saveFollowupPolicy(...asked), [AGENT, chats.on, policy] as const)
  const times = { on: [] as number[], off: [] as number[] }
  // Round 0 is sent but not counted, so 26 messages go into each chat and 25 times remain.
  for (let round = 0; round <= ROUNDS; round++) {
    for (const state of ['off', 'on'] as const) {
      const text = `I have meeting ${round} tomorrow at 3pm\n!say Good.`
      const { ms } = await askInWindow(application, AGENT, chats[state], text)
      // The first message of a chat opens it.
      if (round > 0) times[state].push(ms)
      await wait(BETWEEN_MS)
    }
  }
  const { items } = await page.evaluate(asked => bridge.getFollowups(...asked), [AGENT, chats.on] as const)
  // One of the 26 plans may be missing. With fewer than 25 the time would be of messages that
  // follow-ups passed over.
  if (items.length < ROUNDS) throw new Error(`Only ${items.length} plans were noticed.`)
  const off = median(times.off)
  // The goal is a fixed surcharge and not a multiple: 40 ms without follow-ups would allow 65 with
  // them.
  return {
    what: 'from sending a message to its first row, with follow-ups',
    ms: median(times.on),
    reference: { what: 'without', ms: off },
    goal: { ms: off + ADDED_MS },
  }
}

async function openings(application: Application, pairs: { many: string; none: string }[]): Promise<Figure> {
  // All check-ins are in the database before the first opening is timed, so that no writing falls
  // into a measurement.
  for (const { many } of pairs) await plantCheckIns(application, many)
  const times = { many: [] as number[], none: [] as number[] }
  for (const [round, pair] of pairs.entries()) {
    // The order changes every round, so whatever the second opening gains from the first is shared
    // out: the chat with check-ins goes first 13 times, the other 12 times.
    for (const kind of round % 2 ? (['none', 'many'] as const) : (['many', 'none'] as const)) {
      const { ms, marked } = await application.page.evaluate(
        async ([chatId, limit]) => {
          const began = performance.now()
          const { rows } = await bridge.loadHistory(chatId, limit)
          // The clock stops before the rows are counted, so the check costs the result nothing.
          const ms = performance.now() - began
          return { ms, marked: rows.filter(row => row.kind === 'user' && row.source === 'controller').length }
        },
        [pair[kind], PAGE] as const,
      )
      // Half of a page's 100 rows are messages to the companion, so exactly 50 must be marked in
      // one chat and none in the other. This also shows that the planted hashes match the
      // messages.
      if (marked !== (kind === 'many' ? PAGE / 2 : 0)) throw new Error(`${pair[kind]} has ${marked} marked rows.`)
      times[kind].push(ms)
    }
  }
  return {
    what: `the first page of a chat with ${CHECK_INS.toLocaleString('en')} past check-ins`,
    ms: median(times.many),
    reference: { what: 'with none', ms: median(times.none) },
    goal: { timesReference: 1.2 },
  }
}

/** Every message to the companion in a planted chat becomes a check-in of long ago, as the database keeps them. */
async function plantCheckIns({ page, userData }: Application, chatId: string): Promise<void> {
  // The scope comes from the running application, so the rows are stored under the key that it
  // will look for.
  const { scope } = await page.evaluate(asked => bridge.getFollowups(...asked), [AGENT, chatId] as const)
  // The application is running on this database meanwhile, so a lock of its own is waited out for
  // up to three seconds.
  const database = new DatabaseSync(join(userData, 'intentions', 'intentions.sqlite'), { timeout: 3000 })
  const insert = database.prepare('INSERT INTO intention_input_provenance (scope, otid_hash) VALUES (?, ?)')
  // The write lock is taken at once and not at the first insert, and the 1,000 rows are committed
  // in one go instead of one by one.
  database.exec('BEGIN IMMEDIATE')
  // Messages to the companion have the even numbers, so the hashes are of sent-0, sent-2 and on to
  // sent-1998.
  for (let number = 0; number < CHECK_INS; number++) insert.run(scopeKey(scope), jsonDigest(`sent-${2 * number}`))
  database.exec('COMMIT')
  database.close()
}
