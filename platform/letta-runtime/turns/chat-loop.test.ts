import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { Audience } from '../audience.ts'
import { temporaryHome } from '../server.fixture.ts'
import type { UserMessage } from '../store/store.ts'
import { ChatLoop, type Outcome } from './chat-loop.ts'
import { OpenTurns } from './open-turns.ts'

test('what was promised to a sender has a place on disk until the transcript has it', async () => {
  const folder = temporaryHome()
  const stored = new Set<string>()
  const turns: { store(): void; end(outcome: Outcome): void }[] = []
  const loop = new ChatLoop(
    { agent_id: 'a', conversation_id: 'default' },
    {
      audience: new Audience(),
      openTurns: new OpenTurns(folder, 'here'),
      runTurn: (_loop, { input, stop }, taken) => {
        const { promise, resolve } = Promise.withResolvers<Outcome>()
        stop.signal.addEventListener('abort', () => resolve({ stopReason: 'cancelled' }))
        const store = () => {
          stored.add(input.message.id)
          taken()
        }
        turns.push({ store, end: resolve })
        return promise
      },
      storeNotice: async (_loop, { id }) => {
        expect(safe()).toContain(id)
        // Somebody writes while the stopped turn ends.
        if (id === 'three') void send('four')
        await new Promise(setImmediate)
        stored.add(id)
      },
      newMessageId: () => 'new',
      report: () => {},
    },
  )
  const send = (id: string) => loop.take({ message: { id, role: 'user', content: id, timestamp: 0 }, from: null })
  const safe = () => {
    const notes = readdirSync(folder).map(name => JSON.parse(readFileSync(join(folder, name), 'utf8')))
    return [...stored, ...notes.flatMap(({ queued }) => queued.map(({ id }: UserMessage) => id))]
  }

  void send('one')
  turns[0]!.store()
  await send('two')
  turns[0]!.end({ stopReason: 'end_turn' })
  await expect.poll(() => turns.length).toBe(2)
  // The turn of "two" has begun and hasn't stored it yet.
  await send('three')
  expect(safe()).toEqual(expect.arrayContaining(['two', 'three']))
  await loop.abort()
  expect(safe()).toEqual(expect.arrayContaining(['two', 'three', 'four']))
})
