/*
 * Runs the caret's rest against a fake clock, with one text field and the attribute on it as the
 * only sign.
 */
import { expect, test, vi } from 'vitest'
import { letCaretRest } from './resting-caret.ts'

test('the caret stands still ten seconds after the last key, and blinks again with the next', () => {
  vi.useFakeTimers()
  const field = document.body.appendChild(document.createElement('textarea'))
  const restsAfter = (ms: number) => {
    vi.advanceTimersByTime(ms)
    return field.hasAttribute('data-caret-rests')
  }
  const type = () => field.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }))
  letCaretRest()
  field.focus()
  expect(restsAfter(9000)).toBe(false)
  type()
  // The key at nine seconds starts the ten anew: at eighteen the caret blinks, at nineteen it
  // rests.
  expect([restsAfter(9000), restsAfter(1000)]).toEqual([false, true])
  type()
  expect(restsAfter(0)).toBe(false)
})
