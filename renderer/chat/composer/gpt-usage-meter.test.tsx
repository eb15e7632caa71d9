/*
 * Follows the plan meter through opening, closing and a change of connection, and counts how often
 * the plan is read. The counts are the point: one reading serves until the connection changes or a
 * failed spend puts it in doubt.
 */
import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { planProvider, sampleView } from '../../providers/plan-usage/sample-plan.fixture.ts'
import { sampleSettings } from '../../store/fixture/bridge.ts'
import { after, openScreen, press } from '../../ui/fixture/screen.tsx'
import { GptUsageMeter } from './gpt-usage-meter.tsx'

test("the plan is read at the first look, shows its tightest limit, and isn't kept for another connection", async () => {
  const { store, calls } = await openScreen(<GptUsageMeter />, { getGptUsage: () => sampleView() })
  expect(screen.queryByRole('button')).toBeNull()
  await after(() => store.setState({ providers: [planProvider] }))
  // The chip is there as soon as a provider has a plan, but its presence alone asks for nothing.
  expect(calls('getGptUsage')).toEqual([])

  await press('ChatGPT plan usage')
  const chip = 'ChatGPT plan usage: Weekly 20% left'
  expect(screen.getByRole('button', { name: chip }).querySelector('.text-warn')).not.toBeNull()
  // Opens the details, hides them, opens them again, then closes and reopens the popover. The
  // summary is back after that, and still only one read has been made.
  await press('View resets and readings')
  await press('Hide')
  await press('View resets and readings')
  await press(chip)
  await press(chip)
  screen.getByText('20% left · in 3 hours')
  expect(calls('getGptUsage')).toEqual([[false]])

  // A new connection revision discards the meter with its figures, so the chip is found under its
  // plain name again and the next look reads afresh.
  await after(() => store.setState({ settings: sampleSettings({ connectionRevision: 'r2' }) }))
  await press('ChatGPT plan usage')
  expect(calls('getGptUsage')).toHaveLength(2)
})

test('after a spend that failed, reopening reads again, as the failure advises', async () => {
  const { store, calls } = await openScreen(<GptUsageMeter />, {
    getGptUsage: () => sampleView(),
    useGptReset: () => Promise.reject(new Error('Reopen usage and try again.')),
  })
  await after(() => store.setState({ providers: [planProvider] }))
  for (const name of ['ChatGPT plan usage', 'View resets and readings', 'Use this reset', 'Yes, use this reset'])
    await press(name)
  screen.getByText('Reopen usage and try again.')
  // The popover is open after the failure, so the presses close, open, close and open it. The
  // first reopening reads with true; the second doesn't read, as the doubt is settled by then.
  for (let presses = 0; presses < 4; presses++) await press('ChatGPT plan usage: Weekly 20% left')
  expect(calls('getGptUsage')).toEqual([[false], [true]])
  expect(screen.queryByText('Reopen usage and try again.')).toBeNull()
})
