/*
 * Renders TurnStatus with made-up props and checks the text of its status line and when a screen
 * reader is told of it. Time is faked, so a wait of a minute passes at once.
 */
import { act, fireEvent, render, screen } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import type { MoveState } from '../../bridge/records/execution.ts'
import { TurnStatus } from './turn-status.tsx'

beforeEach(() => void vi.useFakeTimers())

const status = () => screen.getByRole('status')
/**
 * Within act, so that what the timers set is rendered before the next check.
 */
const wait = (seconds: number) => act(() => vi.advanceTimersByTime(seconds * 1000))

test('the line tells what is new aloud, and how long it takes without a word', () => {
  const { rerender } = render(<TurnStatus running={false} activity={null} rows={[]} />)
  const line = status()
  expect(line.textContent).toBe('')
  // The line has to stay the same element through all renders: screen readers announce changes
  // within a live region they already know.
  rerender(<TurnStatus running activity="Thinking" phase="thinking" rows={[]} />)
  expect([status(), line.textContent, line.getAttribute('aria-live')]).toEqual([line, 'Thinking…', 'polite'])
  // 65 seconds read as "1m 05s", and a new phase drops that count.
  wait(65)
  expect(line.getAttribute('aria-live')).toBe('off')
  expect(screen.getByText('1m 05s')).toBeTruthy()
  rerender(<TurnStatus running activity="Responding" phase="writing" rows={[]} />)
  expect([line.textContent, line.getAttribute('aria-live')]).toEqual(['Writing…', 'polite'])
  expect(screen.queryByText('1m 05s')).toBeNull()
})

test('a move that ended badly is told until it is dismissed, and again when it changes', () => {
  const move: MoveState = {
    conversationId: 'c1',
    moveId: 'm',
    place: { id: 'p', name: 'Studio' },
    phase: 'failed',
    location: 'source',
    revision: 1,
  }
  const shown = (move: MoveState) => <TurnStatus running activity="Thinking" phase="thinking" rows={[]} move={move} />
  const { rerender } = render(shown(move))
  expect(status().textContent).toBe("Couldn't move to Studio")
  fireEvent.click(screen.getByRole('button', { name: 'Dismiss this notice' }))
  expect(status().textContent).toBe('Thinking…')
  // Dismissing held for revision 1; the same failure with revision 2 is told anew.
  rerender(shown({ ...move, revision: 2 }))
  expect(status().textContent).toBe("Couldn't move to Studio")
  rerender(shown({ ...move, phase: 'starting' }))
  expect(status().textContent).toBe('Moving to Studio — starting up there…')
})
