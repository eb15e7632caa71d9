/*
 * Runs the tour in a mock window and checks its order, its keys, its restarts and the place of its
 * card. The first two tests go through `startTour`, which opens the screen, holds the tour back
 * with open settings and then lets it begin on a fake clock. From there `key` and `pass` move it
 * on, and `stop` reads from the card where it is. The last test needs no screen: it feeds plain
 * numbers through `spotlight` and `cardPlace`.
 */
import { act, fireEvent, screen } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { sampleSettings } from '../store/fixture/bridge.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { openScreen } from '../ui/fixture/screen.tsx'
import { GuidedTour } from './guided-tour.tsx'
import { cardPlace, spotlight } from './tour-card-place.ts'

const SIDEBAR = ['agents', 'new-chat', 'memory', 'tools', 'more', 'settings']

/** The window as far as the tour sees it: `tools` is there, but has nothing in it. */
function Window() {
  // The composer exists only in the chat view, so a tour begun elsewhere has to open a chat before
  // it can point at it.
  const view = useAppStore(state => state.view)
  return (
    <>
      {SIDEBAR.map(name => (
        <div key={name} data-tour={name} />
      ))}
      {view === 'chat' && <div data-tour="composer" />}
      <GuidedTour />
    </>
  )
}

beforeEach(() => {
  // The test DOM lays nothing out, so sizes must be made up. Everything is 100 by 30 except
  // `tools`, whose height of 0 takes it out of the tour: five sidebar stops are left, six with the
  // composer.
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(function (this: Element) {
    return new DOMRect(10, 10, 100, this.getAttribute('data-tour') === 'tools' ? 0 : 30)
  })
})

async function startTour(view: 'chat' | 'presence' | 'memory') {
  const scripted = await openScreen(<Window />)
  act(() => scripted.store.setState({ view, settingsOpen: true, settings: sampleSettings({ toured: false }) }))
  // The clock is replaced after the screen has opened but before the settings close, because
  // closing them starts the 600 ms timer that `pass` has to control.
  vi.useFakeTimers()
  act(() => scripted.get().setSettingsOpen(false))
  pass(600)
  return scripted
}
const pass = (ms: number) => act(() => void vi.advanceTimersByTime(ms))
const key = (name: string) => act(() => void fireEvent.keyDown(document.body, { key: name }))
/** Where the tour is: "2 of 6 Chats". */
const stop = () => {
  const card = screen.queryByRole('dialog')
  return card && `${card.querySelector('p')?.textContent} ${card.querySelector('h2')?.textContent}`
}

test('the tour shows what is there, opens a chat for the message box, and ends where it began', async () => {
  const { get, calls } = await startTour('presence')
  expect(stop()).toBe('1 of 6 Your companions')
  // At the first stop going back stays put, so the three steps that follow end at stop 4.
  key('ArrowLeft')
  for (const name of ['ArrowRight', 'Enter', 'ArrowRight']) key(name)
  expect([stop(), get().view, get().activeId]).toEqual(['4 of 6 Talking', 'chat', 'main:anna'])
  key('ArrowLeft')
  expect([stop(), get().view]).toEqual(['3 of 6 Memory', 'chat'])
  const openPresence = vi.spyOn(get(), 'openPresence')
  // From stop 3, three presses reach stop 6 and the fourth finishes the tour.
  for (let presses = 0; presses < 4; presses++) key('Enter')
  expect(stop()).toBeNull()
  expect(openPresence).toHaveBeenCalledOnce()
  expect(calls('updateSettings').at(-1)).toEqual([{ toured: true }])
})

test('a dialog hides the tour, which then begins again; Escape ends it for good', async () => {
  // Begun in the memory view, the tour may not open a chat, so the composer is left out and five
  // stops remain.
  const { get, calls } = await startTour('memory')
  key('Enter')
  expect(stop()).toBe('2 of 5 Chats')
  act(() => get().setNewAgentOpen(true))
  expect(stop()).toBeNull()
  act(() => get().setNewAgentOpen(false))
  // The whole delay runs again after the dialog: nothing at 599 ms, the first stop at 600.
  pass(599)
  expect(stop()).toBeNull()
  pass(1)
  expect(stop()).toBe('1 of 5 Your companions')
  expect(calls('updateSettings')).not.toContainEqual([{ toured: true }])
  key('Escape')
  expect(stop()).toBeNull()
  expect(calls('updateSettings').at(-1)).toEqual([{ toured: true }])
})

test('the card stands beside what it explains, and else above or below it, always inside the window', () => {
  const place = (left: number, top: number, width: number, height: number, window = { width: 1200, height: 800 }) =>
    cardPlace(spotlight({ left, top, right: left + width, bottom: top + height }, window), window)
  // The spotlight spans 4 to 266 across, so the card starts at 266 + 16 = 282.
  expect(place(10, 100, 250, 34)).toEqual({ left: 282, top: 94, lowest: 784 })
  expect(place(230, 760, 30, 30)).toMatchObject({ left: 282, top: 540 })
  // Beside it, 1106 + 16 + 320 would pass the window's edge, so the card goes above: 694 - 230 =
  // 464.
  expect(place(300, 700, 800, 90)).toEqual({ left: 294, top: 464, lowest: 678 })
  expect(place(10, 100, 300, 34, { width: 500, height: 800 })).toMatchObject({ left: 16, top: 156 })
  // The left edge of 394 is pulled back to 500 - 320 - 16 = 164.
  expect(place(400, 100, 90, 34, { width: 500, height: 800 })).toMatchObject({ left: 164, top: 156 })
})
