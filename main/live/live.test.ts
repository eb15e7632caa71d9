/*
 * Checks the bookkeeping of a `Live`: usage readings, the companion behind a chat, who is at work,
 * context revisions and connection lifetimes. The tests write straight into its public maps and
 * never ask for a client, so no runtime has to start.
 */
import { expect, test } from 'vitest'
import { liveFixture } from './live.fixture.ts'
import { applyUsage } from './live.ts'
import type { Turn } from './turn.ts'

const reading = { contextTokens: 10, contextWindow: 100, promptTokens: 1, completionTokens: 2 }

test('a reading is corrected, and none is made up', async () => {
  const { live, events } = await liveFixture()
  // With no reading stored for the chat, the patch is dropped before anything is stored or
  // emitted.
  live.publishUsage('chat', { contextTokens: 5 })
  expect([events, live.usageByConversation.size]).toEqual([[], 0])

  live.usageByConversation.set('chat', reading)
  live.publishUsage('chat', { contextTokens: null })
  const usage = { ...reading, contextTokens: null }
  expect(live.usageByConversation.get('chat')).toEqual(usage)
  expect(events).toEqual([{ type: 'turn.usage', conversationId: 'chat', usage }])
})

// Token counts add up (1 + 3 = 4, 2 + 4 = 6), while context figures replace the old ones. Zero
// counts as a context size but not as a window; negative, NaN and string figures change nothing.
test.each([
  [
    { context_tokens: 0, prompt_tokens: 3, completion_tokens: 4 },
    { contextTokens: 0, promptTokens: 4, completionTokens: 6 },
  ],
  [{ context_window: 50 }, { contextWindow: 50 }],
  [{ context_tokens: -1, context_window: 0, prompt_tokens: Number.NaN, completion_tokens: '9' }, {}],
  [{}, {}],
])('a step that reports %o', (event, change) => {
  expect(applyUsage(reading, event)).toEqual({ ...reading, ...change })
})

test('what a chat belongs to, and whether its companion works', async () => {
  const { live } = await liveFixture()
  live.conversations.set('chat', { id: 'chat', agentId: 'wren' } as never)
  live.agentNames.set('wren', 'Wren')
  // `main:wren` carries its agent id itself, so it needs no summary.
  expect(['chat', 'main:wren', 'other'].map(chatId => live.agentNameFor(chatId))).toEqual(['Wren', 'Wren', null])

  const busy = () => Promise.all(['wren', 'ana', undefined].map(id => live.running.isAtWork(id)))
  expect(await busy()).toEqual([false, false, false])
  // Asked without an id, `isAtWork` answers for any companion.
  live.turns.set('chat', {} as Turn)
  expect(await busy()).toEqual([true, false, true])
  live.turns.clear()
  // Until it has its chat, a preparation may be anybody's.
  live.preparingTurns.set('new:1', new AbortController())
  expect(await busy()).toEqual([true, true, true])
})

test('a revision never comes back, and a lifetime that ended is followed by a new one', async () => {
  const { live } = await liveFixture()
  live.reviseContext('chat')
  const noted = live.contextRevision('chat')
  live.forgetReadings('chat')
  // The counter is shared by all chats: this gives 2, where a count per chat would give 1 again
  // and let a stale read pass as current.
  live.reviseContext('chat')
  expect(live.contextRevision('chat')).not.toBe(noted)

  const lifetime = live.connectionLifetime(1)
  expect(live.connectionLifetime(1)).toBe(lifetime)
  live.endConnectionLifetimes()
  expect([lifetime.signal.aborted, live.connectionLifetime(1).signal.aborted]).toEqual([true, false])
})
