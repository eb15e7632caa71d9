/*
 * Drives one observation logger with a clock set by hand and collects its parsed lines, to check
 * that repeats are dropped, the limit per minute holds and ids stay out. The steps build on each
 * other, since every line written uses up part of the same limit.
 */
import { expect, test } from 'vitest'
import { newExecutionState } from '../execution-states.ts'
import { createExecutionObservationDiagnostics } from './observation-log.ts'

test('what is seen of a chat is logged when it changes, at most twelve times a minute', () => {
  const lines: Record<string, unknown>[] = []
  let now = 1_000_000
  const log = createExecutionObservationDiagnostics(
    line => lines.push(JSON.parse(line)),
    () => now,
  )
  const scope = { connectionRevision: 'one', agentId: 'wren', conversationId: 'chat' }
  const state = newExecutionState('chat', 1)
  const see = (runs: number) => {
    const statuses = [{ conversation_id: 'chat', state: 'RUNNING', active_run_ids: Array(runs), last_activity_at: now }]
    log({ agent_id: 'wren', statuses }, scope, state, true)
  }
  see(1)
  see(1)
  expect(lines).toHaveLength(1)
  expect(lines[0]).toMatchObject({ scope: 1, response: 'received', sourceState: 'RUNNING', runCount: 1, suppressed: 0 })
  expect(JSON.stringify(lines)).not.toMatch(/wren|chat/)
  // Fourteen changes follow the first line: 2 to 12 fill the limit, while 13, 14 and 15 are
  // suppressed.
  for (let runs = 2; runs < 16; runs++) see(runs)
  expect(lines).toHaveLength(12)
  // Exactly one window later the limit starts anew. The count 15 was never written, so it still
  // differs from the last line.
  now += 60_000
  see(15)
  expect(lines.at(-1)).toMatchObject({ runCount: 15, suppressed: 3 })
  expect(() => log(undefined, scope, null as never, true)).not.toThrow()
})
