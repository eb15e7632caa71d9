// What streamed rows cost the window's store, beside carrying the same rows from one process to the other.
import type { AppEvent } from '../../bridge/events.ts'
import type { ChatRow } from '../../bridge/records/chat.ts'
import { startedStore } from '../../renderer/store/fixture/store.ts'
import type { Measure } from '../bench.ts'
import { median } from './opening.ts'

/**
 * Measures how long the window's store takes to apply many small pushes to a chat that is already
 * long. Every round starts a new store, fills it with the held rows, and then sends the same
 * prepared events through it one at a time. Cloning those events afterwards gives the reference.
 */
const HELD = 2000
const PUSHED = 10_000
const ROUNDS = 9

/**
 * The key depends on the number alone, so pushes 0 to 4 all carry row 2000, each with a longer
 * text, and push 5 opens row 2001.
 */
const row = (number: number, text: string): ChatRow => ({
  kind: 'assistant',
  key: `row ${number}`,
  otid: `${number}`,
  text,
})

/** Every fifth row is new; the others are further pieces of it. */
const pushed = Array.from({ length: PUSHED }, (_, piece) =>
  row(HELD + Math.floor(piece / 5), 'A few words more. '.repeat((piece % 5) + 1)),
)

export const measure: Measure = async () => {
  const times: number[] = []
  const carried: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const { get, emit } = await startedStore()
    const push = (rows: ChatRow[]) => emit({ type: 'turn.rows', conversationId: 'main:anna', rows })
    push(Array.from({ length: HELD }, (_, number) => row(number, 'Earlier')))
    // Built before the clock starts, so that only the store's work is timed.
    const events = pushed.map((one): AppEvent => ({ type: 'turn.rows', conversationId: 'main:anna', rows: [one] }))

    const began = performance.now()
    for (const event of events) emit(event)
    times.push(performance.now() - began)
    const rows = get().chats['main:anna']?.rows.length
    // 10,000 pushes hold 2,000 new keys, so the chat must end with 4,000 rows. Any other count
    // means that rows were lost or not merged.
    if (rows !== HELD + PUSHED / 5) throw new Error(`The chat has ${rows} rows.`)

    const cloned = performance.now()
    for (const event of events) structuredClone(event)
    carried.push(performance.now() - cloned)
  }
  return [
    {
      what: '10,000 pushed rows into a chat of 2,000',
      ms: median(times),
      reference: { what: 'copying the same events', ms: median(carried) },
      goal: { timesReference: 5 },
    },
  ]
}
