/*
 * Checks that ChatLoop loses no message its sender was told is taken, using OpenTurns on a
 * temporary folder. Both tests replace runTurn with promises kept in a list, so the test decides
 * when a turn ends. The first compares a set standing for the transcript with the notes on disk as
 * messages move between them; the second fills the disk and frees it again.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { fillDisk } from '../../full-disk.fixture.ts'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import { Audience } from '../audience.ts'
import type { UserMessage } from '../store/store.ts'
import { ChatLoop } from './chat-loop.ts'
import type { Outcome } from './input.ts'
import { OpenTurns } from './open-turns.ts'

// With spy the real functions keep running, yet single ones can be made to fail.
vi.mock('node:fs', { spy: true })

test('what was promised to a sender has a place on disk until the transcript has it', async () => {
  const folder = temporaryFolder()
  const stored = new Set<string>()
  const turns: { store(): void; end(outcome: Outcome): void }[] = []
  const loop = new ChatLoop(
    { agent_id: 'a', conversation_id: 'default' },
    {
      audience: new Audience(),
      openTurns: new OpenTurns(folder, 'here'),
      runTurn: (_loop, { input, stop }, taken) => {
        const { promise, resolve } = Promise.withResolvers<Outcome>()
        // A stop ends the turn without storing its message, which leaves that to the loop.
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
  const send = (id: string) =>
    loop.take({ message: { id, role: 'user', content: id, timestamp: 0 }, from: null, client: '' })
  const safe = () => {
    const notes = readdirSync(folder).map(name => JSON.parse(readFileSync(join(folder, name), 'utf8')))
    return [...stored, ...notes.flatMap(({ queued }) => queued.map(({ id }: UserMessage) => id))]
  }

  // Not awaited: an idle chat settles this promise only when the turn calls taken, which store()
  // does on the next line.
  void send('one')
  turns[0]!.store()
  // Resolves while "one" still runs, because the running turn's note now lists "two".
  await send('two')
  turns[0]!.end({ stopReason: 'end_turn' })
  await expect.poll(() => turns.length).toBe(2)
  // The turn of "two" has begun and hasn't stored it yet.
  await send('three')
  expect(safe()).toEqual(expect.arrayContaining(['two', 'three']))
  await loop.abort()
  // The stop stores "two" and "three" as notices. "four" came while the turn was still set, so it
  // went into that note and then began a turn of its own.
  expect(safe()).toEqual(expect.arrayContaining(['two', 'three', 'four']))
})

test('on a full disk a new message is refused for good, and a promised one is answered once there is room', async () => {
  const folder = temporaryFolder()
  const turns: { id: string; end(outcome: Outcome): void }[] = []
  const loop = new ChatLoop(
    { agent_id: 'a', conversation_id: 'default' },
    {
      audience: new Audience(),
      openTurns: new OpenTurns(folder, 'here'),
      runTurn: (_loop, { input }, taken) =>
        new Promise(end => {
          taken()
          turns.push({ id: input.message.id, end })
        }),
      storeNotice: async () => {},
      newMessageId: () => 'new',
      report: () => {},
    },
  )
  const send = (id: string) =>
    loop.take({ message: { id, otid: id, role: 'user', content: id, timestamp: 0 }, from: null, client: '' })
  const notes = () => readdirSync(folder).map(name => readFileSync(join(folder, name), 'utf8'))
  /** A sender who asks again mustn't be told that it is here already. */
  async function expectRefusal(id: string) {
    await expect(send(id)).rejects.toThrow('The disk is full.')
    // holds compares the otid, which is why send sets one here.
    expect(loop.holds(id)).toBe(false)
  }

  const makeRoom = fillDisk()
  await expectRefusal('while idle')
  makeRoom()
  await send('first')
  await send('promised')
  fillDisk()
  await expectRefusal('while working')
  turns[0]!.end({ stopReason: 'end_turn' })
  // Polls working and not busy, since "promised" still waits in the queue and keeps busy true.
  await expect.poll(() => loop.working).toBe(false)
  await expectRefusal('while waiting for room')
  // Exactly one note remains, that of the ended first turn, and it stays open because its queue
  // isn't empty.
  expect(notes()).toEqual([expect.stringContaining('promised')])

  makeRoom()
  // Nothing is sent here; the loop's own timer tries again 2000 ms after the last failed attempt.
  await expect.poll(() => turns.map(({ id }) => id)).toEqual(['first', 'promised'])
  turns[1]!.end({ stopReason: 'end_turn' })
  await expect.poll(() => [loop.busy, notes()]).toEqual([false, []])
})
