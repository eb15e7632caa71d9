/*
 * Sends keys to `arrowList` on a small tree and checks after each that the focused row is also the
 * only stop of the Tab key.
 */
import { act, fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { expect, test } from 'vitest'
import { arrowList } from './arrow-list.ts'

function Tree() {
  const [open, setOpen] = useState(false)
  return (
    <nav ref={arrowList}>
      <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
        folder
      </button>
      {open && <button type="button">inside</button>}
      <button type="button" aria-current>
        chosen
      </button>
    </nav>
  )
}

test('a list is one stop of the Tab key, also while rows come and go, and the arrows go through it', async () => {
  render(<Tree />)
  const stops = () => screen.getAllByRole('button').flatMap(row => (row.tabIndex === 0 ? row.textContent : []))
  expect(stops()).toEqual(['chosen'])
  screen.getByText('chosen').focus()
  // Every step starts where the last one ended. Right opens the fold without moving, so Down finds
  // the row inside; the second Left closes it, so Down then reaches the chosen row.
  const keys = [
    ['Home', 'folder'],
    ['ArrowUp', 'folder'],
    ['ArrowRight', 'folder'],
    ['ArrowDown', 'inside'],
    ['ArrowLeft', 'folder'],
    ['ArrowLeft', 'folder'],
    ['ArrowDown', 'chosen'],
  ]
  for (const [key, row] of keys) {
    // Awaiting lets the list's MutationObserver mark rows that have just appeared.
    await act(async () => fireEvent.keyDown(document.activeElement!, { key }))
    expect([key, document.activeElement!.textContent, stops()]).toEqual([key, row, [row]])
  }
})
