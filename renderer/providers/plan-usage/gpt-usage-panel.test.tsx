/*
 * Drives the usage panel through replaced bridge replies and checks both the words on screen and
 * the calls made. The first test spends one reset and follows its result through a failed refresh;
 * the second lets usage and resets fail in turn.
 */
import { fireEvent, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { GptResetOutcome } from '../../../bridge/records/plan-usage.ts'
import { after, button, failure, openScreen, press } from '../../ui/fixture/screen.tsx'
import { GptUsagePanel } from './gpt-usage-panel.tsx'
import { inHours, sampleReset, sampleView } from './sample-plan.fixture.ts'

const problem = (message: string) => ({ code: 'failed', message, retryAfterMs: null })

test('a reset is spent only after its question, once, and what came of it stays', async () => {
  // Three of the five can be spent: 'gone' ran out an hour ago and 'used' is redeemed. 'soon'
  // stands third here, yet its row is expected first.
  const credits = [
    sampleReset('later', inHours(48)),
    sampleReset('ever'),
    sampleReset('soon', inHours(1)),
    sampleReset('gone', inHours(-1)),
    sampleReset('used', null, 'redeemed'),
  ]
  // Held open so that the test can act while the reset is still being spent.
  const spent = Promise.withResolvers<GptResetOutcome>()
  const { calls, replies } = await openScreen(<GptUsagePanel />, {
    getGptUsage: () => sampleView({}, credits),
    useGptReset: () => spent.promise,
  })
  screen.getByText('3 resets available · next expires in 1 hour')
  screen.getByText('20% left · resets in 3 hours')
  expect(screen.getByRole('img', { name: 'Weekly: 20% left' }).querySelector('div')!.style.width).toBe('20%')
  await press('View')
  await after(() => fireEvent.click(screen.getAllByRole('button', { name: 'Use this reset' })[0]!))
  expect(document.activeElement).toBe(button('Cancel'))
  await press('Yes, use this reset')
  // Pressed again while the first request is pending; only one call may come of it.
  await press('Yes, use this reset')
  expect(calls('useGptReset')).toEqual([
    [{ providerName: 'openai-codex', resetId: 'soon', token: 'a'.repeat(32), confirm: 'use-one-reset' }],
  ])
  expect(button('Refresh: Read usage again').disabled).toBe(true)
  // The slice leaves 'gone' and 'used': a list that isn't empty but has nothing to spend, which
  // has its own wording.
  await after(() =>
    spent.resolve({ outcome: 'reset', tone: 'success', message: 'Done.', view: sampleView({}, credits.slice(3)) }),
  )
  screen.getByText(/^None of this plan's resets can be used now/)

  replies.getGptUsage = () => Promise.reject(new Error('Gone.'))
  await press('Refresh: Read usage again')
  // A failed refresh keeps the earlier view, so its error stands beside the notice of the spent
  // reset.
  expect([failure(), screen.getByRole('status').textContent]).toEqual(['Gone.', 'Done.'])
  // The reading on opening passes false, the one asked for by the button passes true.
  expect(calls('getGptUsage')).toEqual([[false], [true]])
})

test('each half fails by itself, and nothing is said of resets that were not read', async () => {
  const { replies } = await openScreen(<GptUsagePanel />, { getGptUsage: () => Promise.reject(new Error('Gone.')) })
  expect(failure()).toContain("Usage couldn't be readGone.")
  replies.getGptUsage = () => sampleView({ connected: false, usageError: problem('Changed.') })
  await press('Try again')
  // An exact match: without a connection there is no heading and no line on resets.
  expect(document.body.textContent).toBe('Changed.Try again')
  replies.getGptUsage = () => sampleView({ usage: null, usageError: problem('Busy.') })
  await press('Try again')
  screen.getByText('1 reset available')

  // The only reading belongs to 'week', so the 'primary' chart says there are none and the 'week'
  // chart says there is one.
  const readings = [{ at: inHours(0), label: 'week', usedPercent: 80 }]
  replies.getGptUsage = () => sampleView({ resets: null, resetsError: problem('Busy.'), readings })
  await press('Try again')
  await press('View')
  expect(document.body.textContent).toMatch(
    /60% left.*Resets couldn't be read: Busy\..*No readings kept.*One reading so/,
  )
  // A list that failed to load must not be reported as empty.
  expect(document.body.textContent).not.toContain("hasn't granted")
})
