/*
 * Draws notices, late-loaded parts and sidebar pieces against a started store with a scripted
 * bridge, and checks what a person would read or click. Each test scripts the bridge's replies
 * first, then draws with `show`, and changes state through the store or a click inside `act`, so
 * that React has drawn the result before the next expectation. Replies can be replaced midway,
 * which lets one test go through failure, delay and success.
 */
import { act, fireEvent, render, screen } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test, vi } from 'vitest'
import { sampleAgent, sampleChat } from '../store/fixture/bridge.ts'
import { settled, startedStore } from '../store/fixture/store.ts'
import { StoreProvider } from '../store/use-app-store.tsx'
import { later, laterScreen } from './later.tsx'
import { FinishedNotice, Notice } from './notices.tsx'
import { ArchiveSelection } from './sidebar/archive-selection.tsx'
import { ArchivedChatsDialog } from './sidebar/archived-chats.tsx'
import { ChatList } from './sidebar/chat-list.tsx'

type Scripted = Awaited<ReturnType<typeof startedStore>>

const show = ({ bridge, store }: Scripted, screen: ReactNode) =>
  render(
    <StoreProvider bridge={bridge} store={store}>
      {screen}
    </StoreProvider>,
  )
/**
 * Works only where a single button has that name, since `getByRole` throws on several.
 */
const click = (name: string) =>
  act(async () => {
    fireEvent.click(screen.getByRole('button', { name }))
    await settled()
  })

test('a notice goes after 8 s, counted from the newest', async () => {
  const scripted = await startedStore()
  // The clock must be faked before the notice is drawn, or its timeout would run on the real one.
  vi.useFakeTimers()
  show(scripted, <Notice />)
  const { setNotice } = scripted.get()
  act(() => setNotice('First.'))
  act(() => vi.advanceTimersByTime(7000))
  act(() => setNotice('Second.'))
  // 14 s after the first notice but 7 s after the second: a timer that hadn't begun anew would
  // have ended it by now.
  act(() => vi.advanceTimersByTime(7000))
  expect(screen.getByRole('alert').textContent).toContain('Second.')
  act(() => vi.advanceTimersByTime(1000))
  expect(screen.queryByRole('alert')).toBeNull()
  // A notice that is an object with `done` is a success, hence the role `status` and not `alert`.
  act(() => scripted.store.setState({ notice: { done: 'Saved to /a.md' } }))
  expect(screen.getByRole('status').textContent).toContain('Saved to /a.md')
})

test('what cannot be loaded any more says so: a screen in its place, a dialog in passing', async () => {
  const scripted = await startedStore()
  const gone = () => Promise.reject(new TypeError('Failed to fetch dynamically imported module'))
  // The screen turns the rejection into a component that is drawn in its place; the plain part
  // draws nothing and leaves its message in the store.
  const [Screen, Dialog] = [laterScreen(gone), later(gone)]
  show(scripted, <Screen />)
  show(scripted, <Dialog />)
  await act(settled)
  expect(screen.getByRole('heading').textContent).toBe("This screen couldn't be loaded")
  expect(scripted.get().notice).toContain('quit it, and start it again')
})

test('a finished chat is named and opened', async () => {
  const scripted = await startedStore({ listConversations: () => [sampleChat('c1', { title: 'Plans' })] })
  show(scripted, <FinishedNotice />)
  // No chat in the list has the id `c9`, so there is no title and the words fall back to "another
  // chat".
  act(() => scripted.store.setState({ finished: { conversationId: 'c9', kind: 'waiting' } }))
  expect(screen.getByRole('status').textContent).toContain('Your agent is waiting for you in another chat.')
  const settings = scripted.get().settings!
  // During the tour the news is only held back: `finished` stays in the store while nothing is
  // drawn.
  act(() => scripted.store.setState({ settings: { ...settings, toured: false } }))
  expect(screen.queryByRole('status')).toBeNull()
  act(() => scripted.store.setState({ finished: { conversationId: 'c1', kind: 'replied' }, settings }))
  expect(screen.getByRole('status').textContent).toContain('Your agent finished in "Plans".')
  await click('Open')
  expect(scripted.get()).toMatchObject({ activeId: 'c1', finished: null })
})

test('an archived chat is restored and opened, but never under another companion', async () => {
  const scripted = await startedStore({
    listAgents: () => [sampleAgent('anna'), sampleAgent('bert')],
    listArchivedConversations: () => [sampleChat('a1', { title: '' }), sampleChat('a2')],
    restoreConversation: () => Promise.reject(new Error('Still busy.')),
  })
  const onClose = vi.fn()
  show(scripted, <ArchivedChatsDialog agentId="anna" onClose={onClose} />)
  await act(settled)
  // Each archived chat has its own button of the same name, so the first one is taken.
  const clickFirst = (name: string) =>
    act(async () => {
      fireEvent.click(screen.getAllByRole('button', { name })[0]!)
      await settled()
    })
  await clickFirst('Restore')
  expect(screen.getByRole('alert').textContent).toBe('Still busy.')
  // A failed restore leaves both chats in the list.
  expect(screen.getAllByRole('listitem')).toHaveLength(2)

  // Held open by hand, so that the companion can change while the restore is still under way.
  const slow = Promise.withResolvers<ReturnType<typeof sampleChat>>()
  scripted.replies.restoreConversation = () => slow.promise
  await clickFirst('Restore & open')
  await act(async () => {
    await scripted.get().selectAgent('bert')
    slow.resolve(sampleChat('a1'))
    await settled()
  })
  expect(scripted.get().activeId).toBeNull()
  // The chat `a1` was restored and has left the list, yet it isn't opened, because `bert` is
  // selected by then.
  expect(screen.getAllByRole('listitem')).toHaveLength(1)

  scripted.replies.restoreConversation = id => sampleChat(id)
  await act(() => scripted.get().selectAgent('anna'))
  await clickFirst('Restore & open')
  expect(scripted.get().activeId).toBe('a2')
  expect(onClose).toHaveBeenCalled()
})

test('of very many chats the newest are drawn, and the open one; the others on request', async () => {
  const chats = Array.from({ length: 310 }, (_, index) => sampleChat(`c${index}`, { title: `Chat ${index}` }))
  const scripted = await startedStore({ listConversations: () => chats })
  // The open chat is the last of the 310, outside the first 300, so 300 + 1 are drawn.
  act(() => scripted.store.setState({ activeId: 'c309' }))
  show(scripted, <ChatList agentId="a" />)
  await act(settled)
  const drawn = () => screen.getAllByText(/^Chat \d+$/).length
  expect(drawn()).toBe(301)
  await click('Show more chats')
  expect([drawn(), screen.queryByText('Show more chats')]).toEqual([310, null])
})

test('all shown chats but the main one can be chosen and archived', async () => {
  const scripted = await startedStore({ archiveConversation: () => {} })
  const chats = [sampleChat('main:anna', { main: true }), sampleChat('c1'), sampleChat('c2')]
  const onSelect = vi.fn()
  const onDone = vi.fn()
  // Drawn empty first, to get a `rerender` that updates one and the same tree with each new
  // selection.
  const { rerender } = show(scripted, null)
  const choose = (selected: Set<string>) =>
    rerender(
      <StoreProvider bridge={scripted.bridge} store={scripted.store}>
        <ArchiveSelection chats={chats} selected={selected} onSelect={onSelect} onDone={onDone} />
      </StoreProvider>,
    )
  choose(new Set())
  expect(document.activeElement).toBe(screen.getByRole('checkbox', { name: 'Select all' }))
  fireEvent.click(screen.getByRole('checkbox', { name: 'Select all' }))
  // The selection belongs to the caller: the component reports the new set, without the main chat,
  // and shows it once it is passed back.
  expect(onSelect).toHaveBeenCalledWith(new Set(['c1', 'c2']))
  // An id that isn't among the shown chats still counts as chosen, and is archived with the rest.
  choose(new Set(['c1', 'hidden']))
  expect(screen.getByText('2 chosen')).toBeTruthy()
  await click('Archive 2')
  // One call for each chat, in the order of the set.
  expect(scripted.calls('archiveConversation')).toEqual([['c1'], ['hidden']])
  expect(onDone).toHaveBeenCalled()
})
