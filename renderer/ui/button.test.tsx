/*
 * Checks that a busy `Button` with the focus refuses clicks without being disabled, and is
 * disabled once the focus has gone.
 */
import { act, fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { Button } from './button.tsx'

test('a button at work keeps the keyboard and takes no second press', () => {
  const pressed = vi.fn()
  const sent = vi.fn(event => event.preventDefault())
  const form = (busy: boolean) => (
    <form onSubmit={sent}>
      <Button type="submit" busy={busy} onClick={pressed}>
        Save
      </Button>
    </form>
  )
  const { rerender } = render(form(false))
  const button = screen.getByRole<HTMLButtonElement>('button')
  act(() => button.focus())
  fireEvent.click(button)
  // Rerendering keeps the same element and its focus. The next click is prevented by the button's
  // own handler, so the form isn't submitted again either.
  rerender(form(true))
  fireEvent.click(button)
  expect([pressed, sent].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
  expect(document.activeElement).toBe(button)
  expect([button.getAttribute('aria-disabled'), button.disabled]).toEqual(['true', false])
  act(() => button.blur())
  expect(button.disabled).toBe(true)
})
