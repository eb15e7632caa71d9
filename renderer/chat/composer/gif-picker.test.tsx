/*
 * Checks the picker's timing with a fake clock and a search whose answer is held back, then checks
 * separately how frames are sampled from a GIF. The picker gets its results from a stubbed bridge
 * that knows three queries and rejects the rest.
 */
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { GifItem } from '../../../bridge/requests/media.ts'
import { spread } from '../media/gif-frames.ts'
import { press, showInChat } from '../shown-chat.fixture.tsx'
import { GifPicker } from './gif-picker.tsx'

const gif = (title: string): GifItem => ({
  id: title,
  title,
  url: '',
  preview: 'data:,',
  width: 0,
  height: 0,
  page: '',
})

test('a search waits for a pause in typing, and never shows what an older one found', async () => {
  const slow = Promise.withResolvers<GifItem[]>()
  // "cat" stays unanswered until the test lets it go, and "dog" finds nothing. A query that isn't
  // here fails, which the last step uses.
  const found: Record<string, Promise<GifItem[]> | GifItem[]> = { '': [gif('Popular')], cat: slow.promise, dog: [] }
  const onPick = vi.fn()
  const { calls } = await showInChat(<GifPicker anchor={{ current: null }} onPick={onPick} onClose={vi.fn()} />, {
    listGifs: query => found[query] ?? Promise.reject(new Error('KLIPY answered 500.')),
  })
  // Runs on the real clock, since the popular GIFs are loaded without a pause. The fake clock
  // starts only after they are in.
  await press('Send GIF: Popular')
  expect(onPick).toHaveBeenCalledWith(gif('Popular'))

  vi.useFakeTimers()
  const type = async (value: string, ms: number) => {
    fireEvent.change(screen.getByLabelText('Search GIFs'), { target: { value } })
    await act(() => vi.advanceTimersByTimeAsync(ms))
  }
  // 300 ms falls short of the 350 ms pause, so "c" is never asked for. The next two wait it out,
  // and "cat" is answered only after "dog".
  await type('c', 300)
  await type('cat', 350)
  await type('dog', 350)
  slow.resolve([gif('Cat')])
  await act(() => vi.advanceTimersByTimeAsync(0))
  expect(calls('listGifs')).toEqual([[''], ['cat'], ['dog']])
  expect(screen.getByText('No GIFs for that. Try other words.')).toBeTruthy()
  await type('bird', 350)
  expect(screen.getByRole('alert').textContent).toBe('KLIPY answered 500.')
})

test('the frames for the companion reach from the first to the last', () => {
  expect(spread(1)).toEqual([0])
  expect(spread(3)).toEqual([0, 1, 2])
  // At most nine frames, evenly spaced and rounded: steps of 29 / 8 = 3.625 give 0, 3.625, 7.25
  // and so on up to 29. Shorter GIFs keep every frame.
  expect(spread(30)).toEqual([0, 4, 7, 11, 15, 18, 22, 25, 29])
})
