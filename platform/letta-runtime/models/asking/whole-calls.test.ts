/*
 * Feeds `WholeCalls` short runs of stream events and reads `areWhole` at the end, which holds only
 * if each call was closed, no block began twice and no second answer started.
 */
import { expect, test } from 'vitest'
import { WholeCalls } from './whole-calls.ts'

const START = { type: 'content_block_start', index: 0, content_block: { type: 'tool_use' } }
const STOP = { type: 'content_block_stop', index: 0 }

test.each([
  ['a whole call', [START, STOP], true],
  ['a call without its end', [START], false],
  ['a second answer', [{ type: 'message_start' }, START, STOP, { type: 'message_start' }], false],
  ['a call that begins anew in its own place', [START, START, STOP], false],
])('%s', (_, events, whole) => {
  const calls = new WholeCalls()
  for (const event of events) calls.read(event)
  expect(calls.areWhole).toBe(whole)
})
