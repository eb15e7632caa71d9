/*
 * Checks that the button takes its name from the active conversation and leaves the actual move to
 * `onNavigate`.
 */
import { expect, test } from 'vitest'
import { after, button, openScreen, press } from '../fixture/screen.tsx'
import { BackToChat } from './back-to-chat.tsx'

test('it names the open chat, and goes there only when the screen lets it', async () => {
  const held: (() => void)[] = []
  const { store } = await openScreen(<BackToChat onNavigate={navigate => held.push(navigate)} />)
  await after(() => store.setState({ view: 'memory', activeId: store.getState().conversations[0]!.id }))
  await press('Back to Main chat')
  expect(store.getState().view).toBe('memory')
  // The press only stored the navigation in `held`; running it changes the view.
  await after(held[0]!)
  expect(store.getState().view).toBe('chat')
  // Without an active chat there is no title to find.
  await after(() => store.setState({ activeId: null }))
  expect(button('Back to chat').title).toBe('Back to chat')
})
