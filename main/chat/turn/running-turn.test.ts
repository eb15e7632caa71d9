/*
 * Checks a reply's timing and the context window noted for its chat, mostly through the events
 * that the application emits. The first two tests build a turn by hand with a stub session and
 * move a manual clock, so batching and closing can be checked to the millisecond. The later ones
 * send messages through the fixture and compare the usage kept for each chat with what was
 * emitted.
 */
import { expect, test, vi } from 'vitest'
import type { Session } from '#letta-client'
import { ManualClock } from '../../../bridge/manual-clock.fixture.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { startModelServer } from '../../../platform/model-server.fixture.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import { textResult } from '../../tools/agent-tool.ts'
import { setConversationContextWindow } from '../context-window.ts'
import { withRoad } from '../road.fixture.ts'
import { addToTranscript } from './live-transcript.ts'
import { RunningTurn } from './running-turn.ts'

/**
 * Nothing is sent here, so the turn is entered among the live ones by hand. Its session can only
 * close: a path that calls anything else on it would fail.
 */
async function startedTurn() {
  const clock = new ManualClock()
  const fixture = withRoad(await liveFixture({ clock }))
  const turn = new RunningTurn(fixture.road, 'chat', 'sent', async () => {})
  const close = vi.fn(async () => {})
  turn.session = { close } as unknown as Session
  fixture.live.turns.set('chat', turn)
  return { ...fixture, clock, turn, close }
}

test('changes of a moment go out together, and only what changed', async () => {
  const { turn, clock, live, eventsOf } = await startedTurn()
  const say = (id: string, text: string) => addToTranscript(live, turn, { type: 'assistant', id, text })
  say('a', 'One')
  clock.advance(10)
  say('b', 'Two')
  // The clock stands at 39 ms after the first piece. The batch leaves at 40, counted from that
  // piece; the second piece at 10 doesn't put it off to 50.
  clock.advance(29)
  expect(eventsOf('turn.rows')).toEqual([])
  clock.advance(1)
  say('b', ' and more')
  clock.advance(40)
  // A row carries its whole text so far, not the added piece, and the unchanged "One" is absent
  // from the second batch.
  expect(eventsOf('turn.rows').map(({ rows }) => rows.map(row => 'text' in row && row.text))).toEqual([
    ['One', 'Two'],
    ['Two and more'],
  ])
})

test('a tool may end after its reply: its session stays open for the result, but not for ever', async () => {
  const { turn, clock, close, eventsOf } = await startedTurn()
  const calls = [1, 2].map(() => Promise.withResolvers<ReturnType<typeof textResult>>())
  const tool = (index: number) =>
    turn.trackTool({
      name: 'slow',
      label: 'Slow',
      description: '',
      parameters: {},
      execute: () => calls[index]!.promise,
    })
  const running = [tool(0).execute('a'), tool(1).execute('b')]
  turn.finish()
  expect(close).not.toHaveBeenCalled()
  // A tool that fails counts as ended too, so the number falls from 2 to 1 while the session stays
  // open for the other.
  calls[0]!.reject(new Error('Broken.'))
  await expect(running[0]).rejects.toThrow('Broken.')
  clock.advance(60_000)
  calls[1]!.resolve(textResult('Done.'))
  await running[1]
  expect(eventsOf('turn.background').map(({ tools }) => tools)).toEqual([2, 1, 0])
  // The last tool's end replaces the six-minute limit with a grace of 5000 ms, so the session is
  // still open at 4999.
  clock.advance(4999)
  expect(close).not.toHaveBeenCalled()
  clock.advance(1)
  expect(close).toHaveBeenCalledOnce()

  const other = await startedTurn()
  // The new execute replaces the one tracked by the first turn, so only this turn counts the call.
  // It never settles, which leaves the six-minute limit alone to close the session.
  void other.turn.trackTool({ ...tool(0), execute: () => new Promise(() => {}) }).execute('c')
  other.turn.finish()
  other.clock.advance(6 * 60_000)
  expect(other.close).toHaveBeenCalledOnce()
})

test('a chat with another model than its companion’s has the context window of that model', async () => {
  const { newCompanion, say, live, road, eventsOf } = withRoad(await liveFixture())
  const agentId = await newCompanion()
  const { url: baseUrl } = await startModelServer(async () => 'Hello.')
  await live.connection.ensureClient()
  await live.control.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl } })
  const model = 'openai-compatible/small'
  // The list says 9001 and the reply 9000, so the check below can tell which of them was used.
  road.listModels = async () => [
    { id: model, handle: model, label: 'small', contextWindow: 9001, reasoning: [] } as never,
  ]
  const { chat } = await say(agentId, 'Hello', { conversationId: null, model })
  // What the reply tells counts, not the list.
  expect(live.usageByConversation.get(chat.id)?.contextWindow).toBe(9000)
  await say(agentId, 'And?', { conversationId: chat.id })
  // Clearing the chat's own limit must not bring in the 32,000 seen below with the other model.
  await setConversationContextWindow(live, chat.id, null)
  expect(eventsOf('turn.usage').map(({ usage }) => usage.contextWindow)).not.toContain(32_000)
  await say(agentId, '!say Back.', { conversationId: chat.id, model: 'built-in/companion' })
  expect(live.usageByConversation.get(chat.id)?.contextWindow).toBe(32_000)
})

test("a chat's context window is its own, or its companion's again", async () => {
  const { newCompanion, say, live, eventsOf } = withRoad(await liveFixture())
  const agentId = await newCompanion()
  const { chat } = await say(agentId, '!say Hello.', { conversationId: null })
  await eventually(() => expect(live.usageByConversation.get(chat.id)?.contextWindow).toBe(32_000))
  expect((await setConversationContextWindow(live, chat.id, 8000)).contextWindowLimit).toBe(8000)
  await setConversationContextWindow(live, chat.id, null)
  expect(eventsOf('turn.usage').at(-1)?.usage.contextWindow).toBe(32_000)
  // The main conversation takes no limit of its own; the call is refused before 8000 can apply.
  await expect(setConversationContextWindow(live, `main:${agentId}`, 8000)).rejects.toThrow("agent's context window")
})
