/*
 * Tests the wording of a helper's status and duration, and then the panel as a whole. The small
 * builders make complete records from the few fields a case cares about. The panel test plays out
 * one sequence: a failed load, a retry left pending, pushed events and at last the older reply, so
 * its steps depend on their order.
 */
import { act, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { ChatHelper, HelperStep } from '../../../bridge/records/chat.ts'
import { press, showInChat } from '../shown-chat.fixture.tsx'
import { helperDuration, helperStatus } from './helper-row.tsx'
import { HelpersPanel } from './helpers-panel.tsx'

/**
 * The id is made of kind and name, so the steps in one list need different names or kinds to keep
 * their row keys apart.
 */
const step = (kind: HelperStep['kind'], change: Partial<HelperStep> = {}): HelperStep => ({
  kind,
  id: `${kind} ${change.name ?? ''}`,
  name: '',
  detail: '',
  at: 1,
  ...change,
})

/**
 * Runs by default, so a case that names no status tests a helper at work.
 */
const helper = (change: Partial<ChatHelper>): ChatHelper => ({
  id: 'h',
  type: 'general-purpose',
  description: '',
  prompt: '',
  status: 'running',
  model: null,
  background: false,
  startedAt: 0,
  durationMs: null,
  toolCalls: 0,
  totalTokens: null,
  error: null,
  conversationId: null,
  steps: [],
  updatedAt: 0,
  ...change,
})

// The pairs of status and error fix the order of the checks: an error doesn't end a running
// helper, does overrule 'completed', and leaves 'unobserved' unknown.
test.each([
  [{ error: 'Slow.', steps: [step('tool')] }, 'working · 1 step'],
  [{ status: 'failed', toolCalls: 3 }, "didn't finish"],
  [{ status: 'completed', toolCalls: 3 }, 'done · 3 steps'],
  [{ status: 'completed', error: 'Broke.' }, "didn't finish"],
  [{ status: 'ended' }, 'ended'],
  [{ status: 'canceled' }, 'cancelled'],
  [{ status: 'unobserved', error: 'May still run.' }, 'status unknown'],
])('a helper that is %o reads "%s"', (change, words) => {
  expect(helperStatus(helper(change)).words).toBe(words)
})

test('a duration is rounded before it is split', () => {
  expect([400, 59_600, 125_000].map(helperDuration)).toEqual(['0s', '1m 00s', '2m 05s'])
})

test('a failed load can be tried again, and what is pushed is never undone by an older reply', async () => {
  // Settled by hand further down, so that events can arrive while the second request is still
  // open.
  const late = Promise.withResolvers<ChatHelper[]>()
  // One reply for each expected load: the first fails, the second waits. A third load would find
  // the list empty and throw.
  const replies = [() => Promise.reject(new Error('No runtime.')), () => late.promise]
  const { emit } = await showInChat(<HelpersPanel conversationId="c1" onClose={vi.fn()} />, {
    listChatHelpers: () => replies.shift()!(),
  })
  expect(screen.getByRole('alert').textContent).toBe("Couldn't load the helpers: No runtime.")
  await press('Try again')
  // The thought is one character over the shown limit, and the last tool's arguments break off in
  // the middle of the JSON.
  const steps = [
    step('thought', { detail: 'x'.repeat(401) }),
    step('tool', { name: 'Read', detail: '{"file_path":"/a/b.md"}' }),
    step('tool', { name: 'Bash', detail: '{"command":"ls', failed: true }),
  ]
  // One helper at work and one ended, so that both groups get a heading.
  const told = [helper({ description: 'Look it up', steps }), helper({ id: 'i', status: 'ended' })]
  // Meant for another chat than the one shown.
  act(() => emit({ type: 'helpers.changed', conversationId: 'c2', helpers: [] }))
  act(() => emit({ type: 'helpers.changed', conversationId: 'c1', helpers: told }))
  // The late reply is an empty list: if it replaced the pushed one, the headings "Working" and
  // "Previous" would be gone.
  await act(async () => late.resolve([]))
  expect(screen.getAllByRole('heading').map(({ textContent }) => textContent)).toEqual([
    'Helpers',
    'Working',
    'Previous',
  ])
  await press(/^Look it up/)
  await press(`${'x'.repeat(400)}…`)
  expect(screen.getByText('x'.repeat(401))).toBeTruthy()
  expect(screen.getByText('/a/b.md')).toBeTruthy()
  // The label comes from the tool's name alone, since its cut arguments can't be parsed.
  await press('Tried to run a command')
  expect(screen.getByText('{"command":"ls')).toBeTruthy()
})
