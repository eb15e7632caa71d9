/*
 * Checks that a focus event alone brings the time up to date, on a faked clock.
 */
import { act, fireEvent, render } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { useMinutes } from './use-minutes.ts'

const Day = () => new Date(useMinutes()).getDate()

test('whoever comes back to the window after a sleep sees the day that it is', () => {
  // Months count from 0, so this is 28 December, 22:00.
  vi.useFakeTimers({ now: new Date(2026, 11, 28, 22) })
  const { container } = render(<Day />)
  // No timer runs while the computer sleeps.
  vi.setSystemTime(new Date(2026, 11, 29, 7))
  act(() => void fireEvent.focus(window))
  expect(container.textContent).toBe('29')
})
